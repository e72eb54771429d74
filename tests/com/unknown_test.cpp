/*
 * Tests the interface lookup, identity and reference counting that Object gives a class. Small
 * interfaces and two classes, one extending the other, are asked for interfaces with query, and
 * LiveObjects shows when the last reference is gone.
 */
#include "com/unknown.h"

#include <gtest/gtest.h>

namespace kelvo {
namespace {

constexpr Guid kOnlyWhenLoud = "9C1B7A52-0F43-4E0A-8D55-3A6B1C2D4E02"_guid;

struct IAnimal : IUnknown {
  static constexpr Guid kIids[] = {"9C1B7A52-0F43-4E0A-8D55-3A6B1C2D4E00"_guid};
};
struct IDog : Extends<IAnimal> {
  // The second id is a further name for the same interface, which Dog gives out only when loud.
  static constexpr Guid kIids[] = {"9C1B7A52-0F43-4E0A-8D55-3A6B1C2D4E01"_guid, kOnlyWhenLoud};
};
struct IPet : IUnknown {
  static constexpr Guid kIids[] = {"9C1B7A52-0F43-4E0A-8D55-3A6B1C2D4E03"_guid};
};
struct IGuard : IUnknown {
  static constexpr Guid kIids[] = {"9C1B7A52-0F43-4E0A-8D55-3A6B1C2D4E04"_guid};
};

class Dog : public Object<IDog, IPet> {
 public:
  explicit Dog(bool loud) : m_loud(loud) {}
  // Can turn down an id that the class would otherwise answer.
  bool Answers(const Guid& iid) override { return m_loud || iid != kOnlyWhenLoud; }

 private:
  bool m_loud;
};

class GuardDog : public Object<Dog, IGuard> {
 public:
  // Object passes the argument on to the constructor of Dog, its base.
  GuardDog() : Object(true) {}
};

TEST(Object, AnswersItsInterfacesTheirBasesAndWhatItChooses) {
  const auto dog = Make<Dog>(false);
  EXPECT_TRUE(query<IAnimal>(dog));
  EXPECT_TRUE(query<IPet>(query<IDog>(dog)));
  EXPECT_FALSE(query<IGuard>(dog));
  EXPECT_FALSE(query<IDog>(dog, kOnlyWhenLoud));
  EXPECT_TRUE(query<IDog>(Make<Dog>(true), kOnlyWhenLoud));
  // Asking a null pointer gives null.
  EXPECT_FALSE(query<IDog>(ComPtr<IPet>()));
}

TEST(Object, AnExtendedClassHasOneIdentityAndOneCount) {
  const int64_t before = LiveObjects();
  ComPtr<IGuard> guard = Make<GuardDog>();
  ComPtr<IPet> pet = query<IPet>(guard);
  EXPECT_TRUE(SameObject(guard, pet));
  EXPECT_TRUE(query<IGuard>(pet));
  EXPECT_FALSE(SameObject(guard, ComPtr<IUnknown>(Make<GuardDog>())));
  guard = nullptr;
  // The pointer to IPet alone keeps the whole object alive, since its interfaces share one count.
  EXPECT_EQ(LiveObjects(), before + 1);
  pet = nullptr;
  EXPECT_EQ(LiveObjects(), before);
}

}  // namespace
}  // namespace kelvo
