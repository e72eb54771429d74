// Rows and their collections in streams and XML.

#include "faces/value_faces.h"
#include "module/log.h"

namespace orvane {

namespace {

// The state decides the object's class, so no other number may get in.
struct AsObjectState : AsEnumerationCode {
  // The cast itself takes whatever number the stream held, so the check stands between it and the
  // assignment. After a refusal *state still has its earlier value.
  static HRESULT Unpack(int32_t stored, ObjectState* state) {
    const auto loaded = static_cast<ObjectState>(stored);
    if (loaded != ObjectState::DataObject && loaded != ObjectState::Feature) {
      return Refuse(E_FAIL, "The stream holds neither a data object nor a feature.");
    }
    *state = loaded;
    return S_OK;
  }
};

// Tells the operator which part of a client's rows was unreadable.
class LoggedWhenUnreadable final : public RowCodec {
 public:
  using RowCodec::RowCodec;

  // The result of RowCodec::Read goes back unchanged, so logging never alters the outcome. Only
  // Read is overridden here: a failure while loading from a stream adds no line to the log.
  HRESULT Read(void* value, const ValueMember& member, IXMLSerializeData* owner, int32_t index) const override {
    const HRESULT result = RowCodec::Read(value, member, owner, index);
    if (Failed(result)) LogError("DataObjects::Deserialize", "%s Deserialization failed.", member.name);
    return result;
  }
};

// IsFeature() decides, not the pointer: a feature whose geometry is null still counts as one with
// a Geometry row, and a plain data object does not, even if a geometry is set.
constexpr WrittenWhen<DataObject> kGeometry(
    [](const DataObject& object) { return object.IsFeature(); },
    MemberOf<&DataObject::geometry>("Geometry").Of("Geometry").WithoutSpatialReference());

// The state has no element in XML. It stands first because the stream follows the order of the
// rows, and the geometry row further down depends on the kind of object.
constexpr ValueMember kDataObjectMembers[] = {
    MemberOf<&DataObject::state, AsObjectState>("State").StreamOnly(),
    MemberOf<&DataObject::properties>("Properties").Of("PropertySet"),
    kGeometry.Row(),
    UnclonedMember<&DataObject::assetMappings>(),
};

constexpr LoggedWhenUnreadable kObjects(ObjectMember<&DataObjects::objects>("DataObjectArray"));
constexpr LoggedWhenUnreadable kSpatialReference(
    MemberOf<&DataObjects::spatialReference>("SpatialReference").Of("SpatialReference"));
constexpr LoggedWhenUnreadable kTimeReference(
    MemberOf<&DataObjects::timeReference>("TimeReference").Of("TimeReference"));
// These three rows are the ones that log. The groups below use plain rows, so their failures are
// not reported under the name of DataObjects.
constexpr ValueMember kDataObjectsMembers[] = {kObjects.Row(), kSpatialReference.Row(), kTimeReference.Row()};

constexpr ValueMember kDataObjectGroupMembers[] = {
    ObjectMember<&DataObjectGroup::objects>("DataObjectArray"),
    MemberOf<&DataObjectGroup::groupId, AsInt32>("GroupID"),
};

constexpr ValueMember kDataObjectGroupsMembers[] = {
    ObjectMember<&DataObjectGroups::groups>("DataObjectGroupArray"),
    MemberOf<&DataObjectGroups::spatialReference>("SpatialReference").Of("SpatialReference"),
    MemberOf<&DataObjectGroups::timeReference>("TimeReference").Of("TimeReference"),
};

}  // namespace

}  // namespace orvane

using namespace orvane;

// With constinit these descriptions are ready before any dynamic initialisation runs, so the
// initialiser of another static object can already use them.
constinit const ValueType ValueTraits<DataObjects>::kType = ValueTypeOf<DataObjects>(kDataObjectsMembers);
constinit const ValueType ValueTraits<DataObjectGroup>::kType = ValueTypeOf<DataObjectGroup>(kDataObjectGroupMembers);
constinit const ValueType ValueTraits<DataObjectGroups>::kType =
    ValueTypeOf<DataObjectGroups>(kDataObjectGroupsMembers);
constinit const ValueType ValueTraits<DataObject>::kType = {kDataObjectClass.id, kDataObjectClass.xmlType,
                                                            kDataObjectMembers};
