/*
 * Implements the one class behind ISpatialReference: a shared coordinate system with completed
 * tolerances and datum transformations. The geo functions at the end build such objects and reach
 * into them by a static cast, so every reference handed to them must be of this class. Streams and
 * XML both carry the same JSON text, written by Text and taken in by Read. An object created by
 * class id starts blank and is filled once through Become, by Assign, Load or Deserialize; after
 * that it does not change.
 */
#include <cmath>

#include "com/error_info.h"
#include "com/persist.h"
#include "geometry/detail/coordinate_system.h"
#include "geometry/detail/creation.h"
#include "geometry/detail/transformation.h"
#include "geometry/encoding.h"
#include "xml/serialize.h"

namespace kelvo {
namespace {

// Part of the stored form: XML written under one member name is not found under another. The
// member holds the JSON from Text, not bare WKT.
constexpr std::string_view kDefinitionMember = "Definition";

// Replaces what is 0, negative, infinite or NaN. The tolerance comes first because the resolution
// may be taken from it: with a default of 0.001, two zeros become 0.001 and 0.0001. Testing the
// tenth of the tolerance ensures that the derived resolution is a normal number too.
void Complete(double defaultTolerance, double* tolerance, double* resolution) {
  if (!std::isnormal(*tolerance / 10) || *tolerance < 0) *tolerance = defaultTolerance;
  if (!std::isnormal(*resolution) || *resolution < 0) *resolution = *tolerance / 10;
}

class SpatialReference : public Object<ISpatialReference, IClone, IPersistStream, IXMLSerialize> {
 public:
  SpatialReference(geo::SystemPtr system, const Tolerances& tolerances, geo::Transformations transformations = {})
      : m_system(std::move(system)), m_tolerances(tolerances), m_transformations(std::move(transformations)) {
    // Read from the member, since the parameter has been moved from by now.
    const Tolerances defaults = m_system->DefaultTolerances();
    Complete(defaults.xy, &m_tolerances.xy, &m_tolerances.xyResolution);
    Complete(defaults.z, &m_tolerances.z, &m_tolerances.zResolution);
    Complete(defaults.m, &m_tolerances.m, &m_tolerances.mResolution);
  }
  // The only constructor that leaves the object open to Become.
  SpatialReference() : SpatialReference(geo::SystemOf(nullptr), {}) { m_isBlank = true; }

  const geo::SystemPtr& System() const { return m_system; }
  const geo::Transformations& Transformations() const { return m_transformations; }

  Guid ClassId() override { return kSpatialReferenceClassId; }
  // All ids stand in kIids, but some depend on the kind: a projected system answers to the
  // projected and the usable id, not to the geographic or unknown one. A blank object is of the
  // unknown kind, so its answers can change once it is filled.
  bool Answers(const Guid& iid) override {
    if (iid == kGeographicReferenceIid) return Kind() == ReferenceKind::Geographic;
    if (iid == kProjectedReferenceIid) return Kind() == ReferenceKind::Projected;
    if (iid == kUnknownReferenceIid) return Kind() == ReferenceKind::Unknown;
    return iid != kUsableReferenceIid || Kind() != ReferenceKind::Unknown;
  }

  ReferenceKind Kind() noexcept override { return m_system->kind; }
  int32_t Code() noexcept override { return m_system->code; }
  int32_t CurrentCode() noexcept override { return m_system->CurrentCode(); }
  int32_t VerticalCode() noexcept override { return m_system->verticalCode; }
  const String& Name() noexcept override { return m_system->name; }
  const String& Authority() noexcept override {
    // Static because the caller receives a reference that must outlive the call.
    static const String epsg = "EPSG", none;
    return CurrentCode() != 0 ? epsg : none;
  }
  const String& Definition() noexcept override { return m_system->definition; }
  Unit LinearUnit() noexcept override { return m_system->linearUnit; }
  Unit VerticalUnit() noexcept override { return m_system->verticalUnit; }
  const Tolerances& Tolerance() noexcept override { return m_tolerances; }
  bool IsEqual(ISpatialReference* other) noexcept override {
    return other && m_system->IsEquivalent(*geo::SystemOf(other));
  }

  // Hands out this same object with one more reference to it, which serves as a copy because a
  // filled reference stays as it is.
  HRESULT Clone(IClone** copy) noexcept override { return ComPtr<IClone>(this).CopyTo(copy); }
  HRESULT Assign(IClone* source) noexcept override { return Become(query<ISpatialReference>(source)); }
  // Stricter than the other IsEqual, since the tolerances must match exactly as well;
  // transformations play no part. That other test runs first and is false for null, which keeps
  // Tolerance() from being called on null.
  HRESULT IsEqual(IClone* other, bool* equal) noexcept override {
    if (!equal) return E_POINTER;
    const auto reference = query<ISpatialReference>(other);
    *equal = IsEqual(reference) && reference->Tolerance() == m_tolerances;
    return S_OK;
  }

  HRESULT GetClassID(Guid* classId) noexcept override {
    if (!classId) return E_POINTER;
    *classId = ClassId();
    return S_OK;
  }
  HRESULT Save(IStream* stream, bool) noexcept override {
    return Guarded([&] { return WriteValue(stream, Text()); });
  }
  // Succeeds only on a blank object, as Read ends in Become; a second Load on the same object
  // fails.
  HRESULT Load(IStream* stream) noexcept override {
    String text;
    RETURN_IF_FAILED(ReadValue(stream, &text));
    return Guarded([&] { return Read(text); });
  }

  HRESULT Serialize(IXMLSerializeData* data) noexcept override {
    if (!data) return E_POINTER;
    return Guarded([&] {
      RETURN_IF_FAILED(SetXMLType(data, "SpatialReference"));
      return data->Add(kDefinitionMember, Text());
    });
  }
  HRESULT Deserialize(IXMLSerializeData* data) noexcept override {
    if (!data) return E_POINTER;
    return Guarded([&] {
      String text;
      RETURN_IF_FAILED(GetXMLMember(data, kDefinitionMember, &text));
      return Read(text);
    });
  }

 private:
  // Save and Serialize share this, so that what one of them writes has the same form as the
  // other's.
  String Text() {
    String json;
    AppendReference(this, true, &json);
    return json;
  }

  // The reference that is read is temporary. Become takes a share in its system, which therefore
  // outlives it.
  HRESULT Read(const String& text) { return Become(ReadReference(Variant(text))); }

  // Only an object that was just created by its class id may be filled: all others are shared between threads.
  HRESULT Become(ISpatialReference* other) {
    if (!other) return Refuse(E_FAIL, "There is no spatial reference to take over.");
    if (!m_isBlank) return Refuse(E_FAIL, "A spatial reference cannot be changed.");
    // The system is shared, not copied. The tolerances need no completion, because the other
    // object did that when it was built. The transformations are const and stay as they were
    // constructed.
    m_system = geo::SystemOf(other);
    m_tolerances = other->Tolerance();
    m_isBlank = false;
    return S_OK;
  }

  geo::SystemPtr m_system;
  Tolerances m_tolerances;
  const geo::Transformations m_transformations;
  bool m_isBlank = false;
};

}  // namespace

// Gives a reference without datum transformations; tolerances of 0 become the defaults.
ComPtr<ISpatialReference> geo::MakeReference(SystemPtr system, const Tolerances& tolerances) {
  return Make<SpatialReference>(std::move(system), tolerances);
}

// Null stands for the unknown system, which is never freed. Otherwise the result refers to a
// member of the object, so copy the pointer to keep the system longer than the reference.
const geo::SystemPtr& geo::SystemOf(ISpatialReference* reference) {
  static const SystemPtr& unknown = *new SystemPtr(std::make_shared<CoordinateSystem>());
  return reference ? static_cast<SpatialReference*>(reference)->System() : unknown;
}

const geo::Transformations& geo::TransformationsOf(ISpatialReference* reference) {
  static const Transformations none;
  return reference ? static_cast<SpatialReference*>(reference)->Transformations() : none;
}

// The reference must not be null. The list replaces the one it carries and is not merged with it;
// system and tolerances stay.
ComPtr<ISpatialReference> geo::WithTransformations(ISpatialReference* reference, Transformations transformations) {
  return Make<SpatialReference>(SystemOf(reference), reference->Tolerance(), std::move(transformations));
}

HRESULT geo::CreateReferenceInstance(const Guid& iid, void** object) {
  // The temporary pointer lets go after the query: on success the caller's pointer keeps the
  // object alive, on failure the object is gone.
  return Guarded([&] { return Make<SpatialReference>()->QueryInterface(iid, object); });
}

}  // namespace kelvo
