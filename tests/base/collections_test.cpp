/*
 * Checks the lists and property sets through their COM interfaces, with results as HRESULT codes.
 * NewList and NewSet give each test fresh objects, and test::Must wraps the calls that only
 * prepare a state, while the calls under test are compared with their exact code. S_FALSE matters
 * here, since it counts as success but says that nothing was added. The last tests look at typed
 * reading and at what a clone shares with its source.
 */
#include "base/collections.h"

#include <gtest/gtest.h>

#include "base/property_set.h"
#include "com/persist.h"
#include "support/geodatabase.h"

namespace kelvo {
namespace {

template <class List>
ComPtr<List> NewList() {
  // EXPECT and not ASSERT, because a fatal assertion returns without a value and so does not
  // compile in a function that has a result.
  ComPtr<List> list;
  EXPECT_EQ(CreateList(list.Out()), S_OK);
  return list;
}

template <class List>
auto ItemsOf(const ComPtr<List>& list) {
  // Items() is called twice, so both calls must give views of the same storage for the iterators
  // to form a range.
  return std::vector(list->Items().begin(), list->Items().end());
}

ComPtr<IPropertySet> NewSet() {
  ComPtr<IPropertySet> set;
  EXPECT_EQ(CreatePropertySet(set.Out()), S_OK);
  return set;
}

TEST(List, KeepsOrderAndFillsGaps) {
  const auto list = NewList<ILongArray>();
  test::Must(list->Add(1));
  test::Must(list->Insert(0, 2));
  test::Must(list->Insert(-1, 3));
  // The list grows from 2, 1, 3 to 2, 1, 3, 0, 0, 2: Put past the end fills the gap with zeros.
  // Its value is read from the very list that grows. Removing position 1 then gives the result
  // below.
  test::Must(list->Put(5, list->Items()[0]));
  test::Must(list->Remove(1));
  EXPECT_EQ(ItemsOf(list), (std::vector{2, 3, 0, 0, 2}));

  int32_t value;
  // With five items, 5 is the first position that Get and Remove refuse. Minus one means the end
  // for Insert alone; Get and Put reject it.
  for (const HRESULT result :
       {list->Get(5, &value), list->Get(-1, &value), list->Insert(6, 0), list->Put(-1, 0), list->Remove(5)}) {
    EXPECT_EQ(result, E_INVALIDARG);
  }
  EXPECT_FALSE(query<ILongLongArray>(list));
}

TEST(List, ASetHoldsEachObjectOnceWhateverItsInterface) {
  const auto set = NewList<IObjectSet>();
  const auto first = NewSet(), second = NewSet();
  EXPECT_EQ(set->Add(first), S_OK);
  // Another interface of the same object is still the same object, so identity must not rest on
  // the pointer that was passed.
  EXPECT_EQ(set->Add(query<IClone>(first)), S_FALSE);
  EXPECT_EQ(set->Put(0, second), S_OK);
  EXPECT_FALSE(set->Contains(first));
  EXPECT_EQ(set->Remove(0), S_OK);
  // S_OK and not S_FALSE shows that Remove also forgot the object. Likewise Put has to forget the
  // one it replaced, or Contains would still find `first`.
  EXPECT_EQ(set->Add(second), S_OK);
  EXPECT_FALSE(query<IObjectArray>(set));
  EXPECT_FALSE(query<IPersistStream>(set));
}

TEST(PropertySet, KeepsPlaceAndFirstSpelling) {
  const auto set = NewSet();
  test::Must(set->SetProperty("Größe", 1));
  test::Must(set->SetProperty("unset", {}));
  // Case is ignored beyond ASCII too, so this replaces the value at position 0 and keeps the
  // spelling that came first.
  test::Must(set->SetProperty("GRÖßE", 2));
  String name;
  Variant value;
  EXPECT_EQ(set->GetAt(0, &name, &value), S_OK);
  EXPECT_EQ(name, "Größe");
  EXPECT_EQ(value.Integer(), 2);
  EXPECT_EQ(set->GetProperty("absent", &value), E_FAIL);
  // `value` still held 2 before the failed call, which therefore has to clear it. A property set
  // to an empty value is different: it exists and is found.
  EXPECT_EQ(value.Type(), VT_EMPTY);
  EXPECT_EQ(set->GetProperty("UNSET", &value), S_OK);
  EXPECT_EQ(set->RemoveProperty("absent"), S_OK);
  EXPECT_EQ(set->Count(), 2);
}

TEST(PropertySet, ALargeSetStillFindsEverythingAfterRemovals) {
  const auto set = NewSet();
  for (int i = 0; i < 300; ++i) test::Must(set->SetProperty("name" + std::to_string(i), i));
  for (int i = 0; i < 300; i += 3) test::Must(set->RemoveProperty("Name" + std::to_string(i)));
  for (int i = 300; i < 400; ++i) test::Must(set->SetProperty("name" + std::to_string(i), i));
  for (int i = 0; i < 400; ++i) {
    // Of the first 300 names every third is gone, so 297 is missing, while 300 was added after the
    // removals and is there. Three spellings of the name make each lookup depend on ignoring case.
    EXPECT_EQ(Property<int>(set, "NAME" + std::to_string(i)), i < 300 && i % 3 == 0 ? std::nullopt : std::optional(i));
  }
}

TEST(PropertySet, PropertyGivesOnlyValuesOfItsKind) {
  const auto set = NewSet();
  test::Must(set->SetProperty("large", int64_t{1} << 40));
  test::Must(set->SetProperty("text", "12"));
  test::Must(set->SetProperty("list", NewList<IStringArray>()));
  // 2^40 is exact as a double but too large for int32_t, so the second reading gives nothing
  // instead of a cut value. Text is not parsed into a number either.
  EXPECT_EQ(Property<double>(set, "large"), 0x1p40);
  EXPECT_EQ(Property<String>(set, "text"), "12");
  EXPECT_TRUE(Property<ComPtr<IStringArray>>(set, "list"));
  EXPECT_FALSE(Property<int32_t>(set, "large"));
  EXPECT_FALSE(Property<int32_t>(set, "text"));
  EXPECT_FALSE(Property<ComPtr<IObjectArray>>(set, "list"));
  EXPECT_FALSE(Property<bool>(nullptr, "text"));
}

TEST(PropertySet, ACloneIsDeepButSharesWhatCannotBeCloned) {
  // Has no IClone, so a clone of the set can only refer to the same object.
  struct Plain : Object<INoPersistInMireloDocument> {};
  const auto set = NewSet();
  const auto outer = NewList<IObjectArray>();
  const auto inner = NewList<ILongArray>();
  test::Must(outer->Add(inner));
  test::Must(set->SetProperty("lists", outer));
  test::Must(set->SetProperty("plain", Make<Plain>()));

  ComPtr<IClone> copy;
  ASSERT_EQ(query<IClone>(set)->Clone(copy.Out()), S_OK);
  // A list cannot be assigned to a set. The comparison that follows also shows that the failed
  // call left the copy as it was.
  EXPECT_EQ(copy->Assign(query<IClone>(inner)), E_FAIL);
  EXPECT_TRUE(EqualObjects(copy, set));
  EXPECT_TRUE(SameObject(query<IPropertySet>(copy)->Find("plain")->Object(), set->Find("plain")->Object()));
  // Changes a list two levels down in the source. The copy must not follow, which a copy of only
  // the outer list would do.
  test::Must(inner->Add(1));
  EXPECT_FALSE(EqualObjects(copy, set));
}

}  // namespace
}  // namespace kelvo
