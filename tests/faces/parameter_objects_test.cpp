/*
 * Creates COM parameter objects by class id, writes properties with Put and reads them back with
 * Get; the first test covers plain values and refused interfaces, the second an object-valued
 * property.
 */
#include "faces/parameter_objects.h"

#include <gmock/gmock.h>

#include "base/text.h"
#include "module/com_object.h"
#include "support/geodatabase.h"

namespace kelvo::test {
namespace {

using namespace orvane::versions;

template <class Interface>
ComPtr<Interface> Create() {
  ComPtr<Interface> object;
  Must(CreateObject(Interface::kClass.id, object.Out()));
  return object;
}

TEST(ParameterObjects, KeepEachPropertyApartFromItsFirstValueOn) {
  const auto alter = Create<IVMServerAlterParams>();
  int32_t access = 0;
  // owner starts with text, so the empty middle field of "plan||-1" proves that Get overwrites its
  // output for a property that was not set.
  String name, owner = "left over";
  EXPECT_OK(alter->Put(property::VersionName(), "plan"));
  EXPECT_OK(alter->Get(property::VersionName(), &name));
  EXPECT_OK(alter->Get(property::OwnerName(), &owner));
  EXPECT_OK(alter->Get(property::NewAccessPermission(), &access));
  EXPECT_EQ(Format("%s|%s|%d", name, owner, access), "plan||-1");
  EXPECT_EQ(alter->Get(property::Description(), nullptr), E_POINTER);
  EXPECT_FALSE(query<IVMServerCreateParams>(alter));
  EXPECT_FALSE(query<ISupportErrorInfo>(alter));

  bool inspected = false;
  EXPECT_OK(Create<IVMServerInspectConflictsParams>()->Get(property::SetInspected(), &inspected));
  EXPECT_TRUE(inspected);
}

TEST(ParameterObjects, ShareTheirObjects) {
  const auto differences = Create<IVMServerDifferencesParams>();
  // held starts non-null, so the first Get must succeed and still leave null; the second must
  // return the very object that was put.
  ComPtr<ISpatialReference> given = Reference(4326), held = given;
  EXPECT_OK(differences->Get(property::OutSR(), held.Out()));
  EXPECT_FALSE(held);
  EXPECT_OK(differences->Put(property::OutSR(), given));
  EXPECT_OK(differences->Get(property::OutSR(), held.Out()));
  EXPECT_TRUE(SameObject(held, given));
}

}  // namespace
}  // namespace kelvo::test
