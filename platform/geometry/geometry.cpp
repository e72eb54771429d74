/*
 * Implements the geometry objects with one class, which wraps a Shape and, for a bag, a list of
 * member objects. The type of the shape steers it: which interfaces are answered, which class id
 * is reported, and whether streams and XML carry stored bytes or members. Saving and loading must
 * keep the same order of values. The methods that return HRESULT run work that may throw inside
 * Guarded, while Put and AddMember throw to their caller.
 */
#include "geometry/geometry.h"

#include <algorithm>

#include "com/persist.h"
#include "geometry/detail/creation.h"
#include "geometry/projection.h"
#include "geometry/stored.h"
#include "xml/serialize.h"

namespace kelvo {
namespace {

struct TypeGuid {
  GeometryType type;
  Guid id;
};

// A type without a row here cannot be made by MakeGeometry or read from XML, as both test for the
// null id from ClassIdOf.
constexpr TypeGuid kClassIds[] = {
    {GeometryType::Point, kPointClassId},           {GeometryType::Multipoint, kMultipointClassId},
    {GeometryType::Polyline, kPolylineClassId},     {GeometryType::Polygon, kPolygonClassId},
    {GeometryType::MultiPatch, kMultiPatchClassId}, {GeometryType::Bag, kGeometryBagClassId},
    {GeometryType::Envelope, kEnvelopeClassId},
};

// Interface ids tied to one type, with several for some types. A row is a promise that IGeometry
// is what the asker gets.
constexpr TypeGuid kTypeIids[] = {
    {GeometryType::Point, kPointIid},
    {GeometryType::Point, "EAF5D48C-C666-11D0-8307-0000F8034032"_guid},
    {GeometryType::Multipoint, kMultipointIid},
    {GeometryType::Polyline, kPolylineIid},
    {GeometryType::Polyline, "FEA4C71C-C5AE-11D0-8307-0000F8034032"_guid},
    {GeometryType::Polyline, "650CFDC0-D947-11D0-830D-0000F8034032"_guid},
    {GeometryType::Polygon, kPolygonIid},
    {GeometryType::Polygon, "0EB12C6E-18F6-11D1-8337-0000F8775BE9"_guid},
    {GeometryType::Polygon, "6ABA2E62-630E-4D93-86CA-3D397C28CF44"_guid},
    {GeometryType::Polygon, "CC1F0567-2846-49E1-B4E2-74156B4D8BB8"_guid},
    {GeometryType::Polygon, "5AF81EB6-5616-49A0-B0A6-E265803E4BD2"_guid},
    {GeometryType::Polygon, "592121AE-4CC8-11D1-834E-0000F8775BE9"_guid},
    {GeometryType::Polygon, "F4737332-F6B7-11D3-9F6A-00C04F6BDD7F"_guid},
    {GeometryType::Bag, kGeometryBagIid},
};

Guid ClassIdOf(GeometryType type) {
  for (const TypeGuid& row : kClassIds) {
    if (row.type == type) return row.id;
  }
  return kNullGuid;
}

[[noreturn]] void RefuseType() { Fail(E_INVALIDARG, "The geometry is not of the expected type."); }

// Derives from IEnvelope for all types, so that one class serves them; Answers keeps that
// interface from showing on the others.
class Geometry : public Object<IEnvelope, IClone, IPersistStream, IXMLSerialize> {
 public:
  explicit Geometry(Shape shape) : m_shape(std::move(shape)) {}

  // An object that has no type yet reports a class id of its own, and Deserialize gives it its
  // type later.
  Guid ClassId() override { return Type() == GeometryType::None ? geo::kAnyGeometryClassId : ClassIdOf(Type()); }
  bool Answers(const Guid& iid) override {
    return Type() == GeometryType::Envelope || (iid != IEnvelope::kIids[0] && iid != IEnvelope::kIids[1]);
  }
  // An id that belongs to the object's type is exchanged for that of IGeometry. A polygon asked
  // for kPolygonIid thus answers as IGeometry, while kPolylineIid goes on unchanged.
  HRESULT QueryInterface(const Guid& iid, void** object) noexcept override {
    const bool ofType = std::any_of(std::begin(kTypeIids), std::end(kTypeIids),
                                    [&](const TypeGuid& row) { return row.type == m_shape.type && row.id == iid; });
    return Object::QueryInterface(ofType ? IidOf<IGeometry>() : iid, object);
  }

  GeometryType Type() noexcept override { return m_shape.type; }
  const Shape& Get() noexcept override { return m_shape; }
  void Put(Shape shape) override {
    if (shape.type != Type()) RefuseType();
    m_shape = std::move(shape);
  }
  void AddMember(IGeometry* member) override {
    if (!member || Type() == GeometryType::Point || Type() == GeometryType::Envelope) RefuseType();
    if (Type() != GeometryType::Bag) return m_shape.AddPart(member->Get());
    // Looks through the whole tree below the new member: if A holds B, adding A to B is refused. A
    // cycle would keep its objects alive through their counts and send Copy, Equals and Holds
    // round without end. The same member may be added twice.
    if (Of(member)->Holds(this)) Fail(E_INVALIDARG, "A bag of geometries cannot hold itself.");
    m_members.emplace_back(Of(member));
  }

  // Worked out anew on each call and kept in m_box, so that a reference can be returned; the next
  // call overwrites what an earlier one handed out.
  const Envelope& Box() noexcept override { return m_box = m_shape.Bounds(); }
  void PutBox(const Envelope& box) noexcept override { m_shape = EnvelopeShape(box); }

  HRESULT Clone(IClone** copy) noexcept override {
    return Guarded([&] { return Copy().CopyTo(copy); });
  }
  HRESULT Assign(IClone* source) noexcept override {
    const auto other = query<IGeometry>(source);
    if (!other || other->Type() != Type()) return E_FAIL;
    return Guarded([&] {
      // The full copy is made before anything is replaced, so a failure while copying leaves this
      // object unchanged.
      const auto copy = Of(other)->Copy();
      m_shape = std::move(copy->m_shape);
      m_members = std::move(copy->m_members);
      return S_OK;
    });
  }
  // An object that is no geometry counts as unequal and is not an error.
  HRESULT IsEqual(IClone* other, bool* equal) noexcept override {
    if (!equal) return E_POINTER;
    const auto geometry = query<IGeometry>(other);
    *equal = geometry && Equals(*Of(geometry));
    return S_OK;
  }

  HRESULT GetClassID(Guid* classId) noexcept override {
    if (!classId) return E_POINTER;
    *classId = ClassId();
    return S_OK;
  }
  // A bag writes its count and then its members, other types write their stored bytes, and the
  // reference follows in both cases. Load reads in just this order.
  HRESULT Save(IStream* stream, bool clearDirty) noexcept override {
    return Guarded([&] {
      if (Type() == GeometryType::Bag) {
        RETURN_IF_FAILED(WriteValue(stream, static_cast<int32_t>(m_members.size())));
        for (const auto& member : m_members) RETURN_IF_FAILED(SaveObject(AsUnknown(member), stream, clearDirty));
      } else {
        String bytes;
        WriteStored(m_shape, 0, &bytes);
        RETURN_IF_FAILED(WriteValue(stream, bytes));
      }
      return SaveObject(m_shape.reference, stream, clearDirty);
    });
  }
  // The object must have its type beforehand, since the stream does not say which of the two
  // layouts follows.
  HRESULT Load(IStream* stream) noexcept override {
    return Guarded([&] {
      if (Type() == GeometryType::Bag) {
        RETURN_IF_FAILED(LoadMembers(stream));
      } else {
        String bytes;
        RETURN_IF_FAILED(ReadValue(stream, &bytes));
        TakeStored(bytes);
      }
      return LoadObject(stream, m_shape.reference.Out());
    });
  }

  HRESULT Serialize(IXMLSerializeData* data) noexcept override {
    if (!data) return E_POINTER;
    return Guarded([&] {
      RETURN_IF_FAILED(SetXMLType(data, "Geometry"));
      RETURN_IF_FAILED(data->Add("Type", static_cast<int32_t>(Type())));
      Variant leaveOut;
      // The reference is left out only if the option is set to something other than false; an
      // option that is missing or false keeps it.
      const bool withReference = data->GetOption(kNoSpatialReference, &leaveOut) != S_OK || leaveOut == Variant(false);
      if (withReference) RETURN_IF_FAILED(data->Add("SpatialReference", m_shape.reference));
      if (Type() == GeometryType::Bag) return SerializeMembers(data);
      String bytes;
      WriteStored(m_shape, 0, &bytes);
      return data->Add("Shape", SafeArray::FromBytes(std::move(bytes)));
    });
  }
  HRESULT Deserialize(IXMLSerializeData* data) noexcept override {
    if (!data) return E_POINTER;
    return Guarded([&] {
      int32_t code = 0;
      RETURN_IF_FAILED(GetXMLMember(data, "Type", &code));
      const auto type = static_cast<GeometryType>(code);
      // An object without a type takes the one in the XML, and an object with a type accepts no
      // other.
      if (ClassIdOf(type) == kNullGuid || (Type() != GeometryType::None && Type() != type)) RefuseType();
      // Must come before TakeStored, because Put compares the new shape with this type.
      m_shape.type = type;
      ComPtr<IUnknown> reference;
      // Read before the shape, since TakeStored passes the reference on to ReadStored. An object
      // that is there but is no spatial reference ends in E_NOINTERFACE.
      RETURN_IF_FAILED(GetXMLObject(data, "SpatialReference", "SpatialReference", reference.Out()));
      m_shape.reference = query<ISpatialReference>(reference);
      if (reference && !m_shape.reference) return E_NOINTERFACE;
      if (type == GeometryType::Bag) return DeserializeMembers(data);
      SafeArray bytes;
      RETURN_IF_FAILED(GetXMLMember(data, "Shape", &bytes));
      TakeStored(bytes.Bytes());
      return S_OK;
    });
  }

 private:
  // The cast holds as long as no other class implements IGeometry; a second one would break
  // AddMember, Assign and IsEqual.
  static Geometry* Of(IGeometry* geometry) { return static_cast<Geometry*>(geometry); }

  // Members are copied in depth, so a change to a member of the copy does not reach the original.
  ComPtr<Geometry> Copy() const {
    auto copy = Make<Geometry>(m_shape);
    for (const auto& member : m_members) copy->m_members.push_back(member->Copy());
    return copy;
  }

  bool Holds(const Geometry* other) const {
    return this == other ||
           std::any_of(m_members.begin(), m_members.end(), [&](const auto& member) { return member->Holds(other); });
  }

  // Members are compared pairwise in order, so bags with the same members in another order differ,
  // as do bags of different size.
  bool Equals(const Geometry& other) const {
    return SameCoordinates(m_shape, other.m_shape) && SameReference(m_shape.reference, other.m_shape.reference) &&
           std::equal(m_members.begin(), m_members.end(), other.m_members.begin(), other.m_members.end(),
                      [](const auto& a, const auto& b) { return a->Equals(*b); });
  }

  // Reads into a local shape, so that bytes which cannot be read leave the object as it was. An
  // envelope takes the bounds of whatever shape the bytes hold; for other types Put refuses a
  // mismatch, such as a polyline read into a polygon.
  void TakeStored(std::string_view bytes) {
    Shape shape;
    ReadStored(bytes, m_shape.reference, &shape);
    Put(Type() == GeometryType::Envelope ? EnvelopeShape(shape.Bounds()) : std::move(shape));
  }

  HRESULT LoadMembers(IStream* stream) {
    int32_t count = 0;
    RETURN_IF_FAILED(ReadCount(stream, kObjectRecordBytes, &count));
    m_members.clear();
    for (ComPtr<IGeometry> member; count > 0; --count) {
      RETURN_IF_FAILED(LoadObject(stream, member.Out()));
      // Going through AddMember applies its checks here too: a null member is refused.
      AddMember(member);
    }
    return S_OK;
  }

  HRESULT SerializeMembers(IXMLSerializeData* data) {
    ComPtr<IXMLSerializeData> list;
    RETURN_IF_FAILED(data->AddElement("Members", list.Out()));
    for (const auto& member : m_members) RETURN_IF_FAILED(list->Add("Geometry", member));
    return S_OK;
  }

  HRESULT DeserializeMembers(IXMLSerializeData* data) {
    m_members.clear();
    int32_t index = -1;
    // A bag without this element is an empty bag, not an error.
    if (data->Find("Members", &index) != S_OK) return S_OK;
    ComPtr<IXMLSerializeData> list;
    RETURN_IF_FAILED(data->GetElement(index, list.Out()));
    for (int32_t i = 0, count = list ? list->Count() : 0; i < count; ++i) {
      ComPtr<IUnknown> member;
      RETURN_IF_FAILED(list->GetObject(i, {}, "Geometry", member.Out()));
      // An object that is no geometry becomes null in the query, and AddMember refuses it.
      AddMember(query<IGeometry>(member));
    }
    return S_OK;
  }

  // For a bag this carries the type and the reference, while the geometries added to it are in
  // m_members.
  Shape m_shape;
  // Filled for bags only; other types take the parts of a new member into m_shape.
  std::vector<ComPtr<Geometry>> m_members;
  Envelope m_box;
};

}  // namespace

// Takes any type, even None, for objects to be filled by Load or Deserialize. If the interface is
// not answered, the new object is released again.
HRESULT geo::CreateEmptyGeometry(GeometryType type, const Guid& iid, void** object) {
  return Guarded([&] { return Make<Geometry>(Shape{.type = type})->QueryInterface(iid, object); });
}

ComPtr<IGeometry> MakeGeometry(Shape shape) {
  if (ClassIdOf(shape.type) == kNullGuid) RefuseType();
  return Make<Geometry>(std::move(shape));
}

ComPtr<IEnvelope> MakeEnvelope(const Envelope& box) { return Make<Geometry>(EnvelopeShape(box)); }

}  // namespace kelvo
