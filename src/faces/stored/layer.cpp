/*
 * Saves and restores a map layer or table, in a binary stream and in XML, from one list of rows
 * that gives each member's name, its form in both media and the versions that have it. Before
 * writing, the extents are brought up to date; before reading, the layer is emptied, and its
 * fields are published once everything has been read. The stream uses the whole list for layers
 * and tables alike, while the XML of a table uses just its leading part. The order of the rows is
 * thus part of both formats, and a moved row makes stored layers unreadable or changes where table
 * XML ends.
 */
#include "faces/layer_object.h"
#include "faces/stored/nested_members.h"
#include "json/vocabulary.h"
#include "layer/fields.h"

namespace orvane {
namespace {

using Self = GraphicFeatureLayer;
using LayerRows = RowsOf<Self>;

// Model name and COGO flag came with document version 9.
constexpr int16_t kLayerSaveVersions[] = {-1, -1, -1, -1, 1, 4, 4, 4, 4, 6};

struct AsMode {
  using Stored = int32_t;
  static HRESULT Pack(OrvaneLayerType mode, int32_t* stored) { return AsEnumerationCode::Pack(mode, stored); }
  // The number is checked before it becomes an enumerator, so a stored 2 is refused with E_FAIL
  // and *mode is not touched.
  static HRESULT Unpack(int32_t stored, OrvaneLayerType* mode) {
    if (stored != 0 && stored != 1) return Refuse(E_FAIL, "The stream holds neither a layer nor a table.");
    return AsEnumerationCode::Unpack(stored, mode);
  }
};

// As AsObject, for a struct whose class is the platform's.
template <class T>
struct AsPlatformObject {
  using Stored = ComPtr<IValueObject<T>>;
  static HRESULT Pack(const T& value, Stored* stored) {
    *stored = MakeObject(value);
    return S_OK;
  }
  // A null object gives a default T, so the member never keeps what it held before the read.
  static HRESULT Unpack(const Stored& stored, T* value) {
    *value = stored ? stored->Value() : T{};
    return S_OK;
  }
};

// The type of the object is deduced from the member pointer, and the name serves both as element
// name and as type name. A new part of LayerTracking thus needs no form of its own.
template <auto member>
constexpr ValueMember TrackingRow(const char* name) {
  using Form = AsPlatformObject<typename MemberPointer<decltype(member)>::Type>;
  return LayerRows::As<Form, Form, &Self::tracking, member>(name).Of(name).Since(2, 5);
}

struct AsRelateInfos {
  using Stored = ComPtr<IRelateInfos>;
  // The layer holds its relations as plain values, but the stored form is a collection of objects,
  // so each value is wrapped. Without relations the collection is empty, not null.
  static HRESULT Pack(const std::vector<RelateInfo>& relations, Stored* stored) {
    *stored = MakeObject(RelateInfos());
    for (const RelateInfo& relation : relations) (*stored)->Value().push_back(MakeObject(relation));
    return S_OK;
  }
  static HRESULT Unpack(const Stored& stored, std::vector<RelateInfo>* relations) {
    relations->clear();
    // A missing collection becomes an empty temporary that lives as long as the loop. Null entries
    // are dropped: three entries of which one is null give two relations.
    for (IRelateInfo* relation : stored ? stored->Value() : RelateInfos()) {
      if (relation) relations->push_back(relation->Value());
    }
    return S_OK;
  }
};

// A place in the stream for an object that we do not store: a table lives in its database, and one map layer is all
// that the other places would repeat. What stands there is passed over.
template <class T>
struct AsVacancy {
  using Stored = ComPtr<IUnknown>;
  // The stored pointer is left as it came, so no object is put in this place.
  static HRESULT Pack(const T&, Stored*) { return S_OK; }
  // The member must stay untouched here. The vacant rows point at the layer's whole source, and
  // assigning to it would wipe the definition expression that an earlier row has just read.
  static HRESULT Unpack(const Stored&, T*) { return S_OK; }
};

struct AsGeometryTypeName : AsCodeText<geometryTypes, E_PARAMETER_VALUE> {
  static HRESULT Unpack(const String& text, GeometryType* type) {
    // A known name is written to *type before the next check, so after a refusal *type can hold
    // the very geometry type that was refused. The caller must go by the result.
    RETURN_IF_FAILED(AsCodeText::Unpack(text, type));
    // This relies on the order of the enumerators: everything up to Polygon is accepted, and
    // MultiPatch, which lies outside that range, is named separately.
    const bool isOfFeatures = *type <= GeometryType::Polygon || *type == GeometryType::MultiPatch;
    return isOfFeatures ? S_OK : Refuse(E_PARAMETER_VALUE, Format("A layer cannot be read as '%s'.", text));
  }
};

// A row needs some member to point at, and the source merely lends its address. The same row is
// repeated below, once for each vacant place.
constexpr ValueMember kVacancy =
    LayerRows::As<AsVacancy<LayerSource>, AsVacancy<LayerSource>, &Self::source>("").StreamOnly();

// Units mean nothing without an interval, so an interval of 0 leaves them out.
constexpr bool HasInterval(const GraphicFeatureLayer& layer) { return layer.time.timeInterval != 0; }
constexpr WrittenWhen<Self> kIntervalUnits(HasInterval,
                                           LayerRows::As<AsIs, AsCodeText<timeUnits, E_PARAMETER_VALUE>, &Self::time,
                                                         &LayerTimeInfo::timeIntervalUnits>("TimeIntervalUnits"));

// Rows that stand in the stream at one place and in XML at another.
constexpr ValueMember kRelations =
    LayerRows::As<AsRelateInfos, AsRelateInfos, &Self::relations>("Relations").Of("ArrayOfRelateInfo");
constexpr ValueMember kTracking = TrackingRow<&LayerTracking::editorTrackingInfo>("EditorTrackingInfo");
constexpr ValueMember kOwnership =
    TrackingRow<&LayerTracking::ownershipBasedAccessControl>("OwnershipBasedAccessControl");
// The version limits are set here once, so that the stream row and the XML row made from this
// constant cannot drift apart.
constexpr ValueMember kSyncChanges =
    LayerRows::Plain<&Self::versioning, &LayerVersioning::syncCanReturnChanges>("SyncCanReturnChanges").Since(2, 5);
constexpr ValueMember kVersioned =
    LayerRows::Plain<&Self::versioning, &LayerVersioning::isDataVersioned>("IsDataVersioned").Since(2, 5);

// Rows without a name are all StreamOnly, since an element needs one. The numbers in Since must
// agree with kLayerSaveVersions: for Since(2, 5), index 5 holds 4, which reaches 2, while index 4
// holds 1, which does not. Likewise Since(5, 9) fits the 6 at index 9, and the 4 at index 8 falls
// short.
constexpr ValueMember kLayerMembers[] = {
    LayerRows::As<AsMode, AsMode, &Self::type>("").StreamOnly(),
    LayerRows::Plain<&Self::description, &LayerDescription::copyrightText>("CopyrightText"),
    LayerRows::Plain<&Self::description, &LayerDescription::description>("Description"),
    LayerRows::Plain<&Self::description, &LayerDescription::displayPropName>("DisplayPropName"),
    LayerRows::Plain<&Self::fields, &LayerFields::globalIdPropName>("GlobalIDPropName"),
    LayerRows::Plain<&Self::attachments, &LayerAttachments::hasAttachments>("HasAttachments"),
    LayerRows::As<AsIs, AsCodeText<htmlPopupTypes, E_FAIL>, &Self::description, &LayerDescription::htmlPopupType>(
        "HTMLPopupType"),
    LayerRows::Plain<&Self::id>("ID"),
    LayerRows::Plain<&Self::name>("Name"),
    LayerRows::Plain<&Self::fields, &LayerFields::oidPropName>("OIDPropName"),
    LayerRows::Object<&Self::fields, &LayerFields::propertyInfos>("PropertyInfos"),
    kRelations.StreamOnly(),
    LayerRows::Object<&Self::types, &LayerTypes::templates>("Templates"),
    kRelations.XmlOnly(),
    LayerRows::Plain<&Self::types, &LayerTypes::typeIdPropName>("TypeIDPropName"),
    LayerRows::Object<&Self::types, &LayerTypes::types>("Types"),

    LayerRows::Plain<&Self::time, &LayerTimeInfo::supportsTime>("SupportsTime"),
    LayerRows::Plain<&Self::time, &LayerTimeInfo::startTimeFieldName>("StartTimeFieldName").UnlessEmpty(),
    LayerRows::Plain<&Self::time, &LayerTimeInfo::endTimeFieldName>("EndTimeFieldName").UnlessEmpty(),
    LayerRows::Plain<&Self::time, &LayerTimeInfo::timeValueFormat>("TimeValueFormat").UnlessEmpty(),
    LayerRows::Plain<&Self::time, &LayerTimeInfo::trackIdFieldName>("TrackIDFieldName").UnlessEmpty(),
    LayerRows::Plain<&Self::time, &LayerTimeInfo::timeReference>("TimeReference").Of("TimeReference"),
    LayerRows::Plain<&Self::time, &LayerTimeInfo::fullTimeExtent>("FullTimeExtent").Of("TimeExtent"),
    LayerRows::Plain<&Self::time, &LayerTimeInfo::timeInterval>("TimeInterval").UnlessEmpty(),
    kIntervalUnits.Row(),
    kTracking.XmlOnly(),
    kOwnership.XmlOnly(),
    kSyncChanges.XmlOnly(),
    kVersioned.XmlOnly(),

    // The XML of a table ends before this row.
    LayerRows::Plain<&Self::geometry, &LayerGeometry::geometryFieldName>("GeometryFieldName"),
    LayerRows::As<AsIs, AsGeometryTypeName, &Self::geometry, &LayerGeometry::geometryType>("GeometryType"),
    LayerRows::Plain<&Self::description, &LayerDescription::layerDrawingDescription>("LayerDrawingDescription")
        .Of("FeatureLayerDrawingDescription"),
    LayerRows::Plain<&Self::description, &LayerDescription::maxScale>("MaxScale"),
    LayerRows::Plain<&Self::description, &LayerDescription::minScale>("MinScale"),
    LayerRows::Plain<&Self::geometry, &LayerGeometry::spatialExtent>("SpatialExtent").Of("Envelope"),
    LayerRows::Plain<&Self::geometry, &LayerGeometry::spatialReference>("SpatialReference").Of("SpatialReference"),

    LayerRows::Plain<&Self::source, &LayerSource::definitionExpression>("").StreamOnly(),
    kVacancy,
    LayerRows::Plain<&Self::source, &LayerSource::featureLayer>("").StreamOnly(),
    LayerRows::Plain<&Self::source, &LayerSource::mapLayer>("").StreamOnly(),
    kVacancy,
    LayerRows::Plain<&Self::source, &LayerSource::mapServer>("").StreamOnly(),
    kVacancy,
    kVacancy,
    kVacancy,
    LayerRows::Plain<&Self::source, &LayerSource::mapName>("").StreamOnly(),
    LayerRows::Plain<&Self::fields, &LayerFields::subtypeFieldName>("").StreamOnly(),
    LayerRows::As<AsIs, AsIs, &Self::types, &LayerTypes::typesFromSubtypeField>("").StreamOnly(),
    LayerRows::As<AsIs, AsIs, &Self::types, &LayerTypes::usesUniqueValueRenderer>("").StreamOnly(),
    kTracking.StreamOnly(),
    kOwnership.StreamOnly(),
    kSyncChanges.StreamOnly(),
    kVersioned.StreamOnly(),

    LayerRows::Plain<&Self::geometry, &LayerGeometry::hasM>("HasM").Since(2, 5),
    LayerRows::Plain<&Self::geometry, &LayerGeometry::hasZ>("HasZ").Since(2, 5),
    LayerRows::Plain<&Self::description, &LayerDescription::visible>("Visible").Since(3, 5),
    LayerRows::Plain<&Self::versioning, &LayerVersioning::supportsRollbackOnFailureParameter>(
        "SupportsRollbackOnFailureParameter")
        .Since(4, 5),
    LayerRows::Plain<&Self::description, &LayerDescription::modelName>("ModelName").Since(5, 9),
    LayerRows::Plain<&Self::description, &LayerDescription::coGoEnabled>("CoGoEnabled").Since(5, 9),
};

// The name must be in the table. The result initialises a constexpr object, so if the row is
// renamed without changing the caller, the loop runs past the array and compilation fails.
constexpr std::span<const ValueMember> MembersBefore(std::string_view name) {
  size_t count = 0;
  while (kLayerMembers[count].name != name) ++count;
  return {kLayerMembers, count};
}

constexpr ValueType kLayerType = {kGraphicFeatureLayerClass.id, kGraphicFeatureLayerClass.xmlType, kLayerMembers,
                                  kLayerSaveVersions};
// The span refers to the rows of the layer itself. A row inserted before GeometryFieldName
// therefore appears in the XML of tables as well, while later ones such as HasM or Visible do not.
constexpr ValueType kTableXmlType = {kDataObjectTableClass.id, kDataObjectTableClass.xmlType,
                                     MembersBefore("GeometryFieldName")};

// Nothing of an earlier life stays but the service's settings: a stored layer only describes, it has no table.
template <class Reader>
HRESULT ReadAnew(GraphicFeatureLayer& layer, Reader read) noexcept {
  // Clearing must come first because a stream of an older version lacks some rows, and their
  // members would otherwise keep earlier values. The type is not cleared: the first stream row
  // replaces it, and XML has no row for it. If reading fails, the layer stays emptied or partly
  // filled and its fields are not published.
  return Guarded([&] {
    layer.id = -1;
    layer.name.clear();
    layer.source = {};
    layer.description = {};
    layer.fields = {};
    layer.geometry = {};
    layer.types = {};
    layer.time = {};
    layer.attachments = {};
    layer.relations.clear();
    layer.tracking = {};
    layer.versioning = {};
    ThrowIfFailed(read());
    PublishFields(layer);
  });
}

// The extents are not read before somebody needs them.
void CompleteForStoring(LayerObject& layer) {
  // A layer that was loaded has no table and keeps the extent it was read with. One with a table
  // must also have its map layer, which is used unchecked; if that reports no visible extent, an
  // empty envelope is stored.
  if (layer.source.table && !layer.IsTable()) {
    const Envelope extent = layer.source.mapLayer->GetVisibleExtent().value_or(Envelope());
    layer.geometry.spatialExtent = MakeEnvelope(extent);
  }
  // The returned extent is dropped. The call is there to have the time extent read before the row
  // FullTimeExtent is written.
  ComPtr<ITimeValue> extent;
  ThrowIfFailed(layer.get_FullTimeExtent(extent.Out()));
}

}  // namespace

// The extents come first, so if they cannot be read, nothing has been written to the stream.
// Tables use the full list too, because the first row tells Load which kind it has.
HRESULT LayerObject::Save(IStream* stream, bool clearDirty) noexcept {
  return Guarded([&] {
    CompleteForStoring(*this);
    ThrowIfFailed(SaveMembers(kLayerType, this, stream, clearDirty));
  });
}

// A null stream is turned away before ReadAnew, so the layer keeps its contents.
HRESULT LayerObject::Load(IStream* stream) noexcept {
  return stream ? ReadAnew(*this, [&] { return LoadMembers(kLayerType, this, stream); }) : E_POINTER;
}

HRESULT LayerObject::Serialize(IXMLSerializeData* data) noexcept {
  return Guarded([&] {
    CompleteForStoring(*this);
    return WriteMembers(IsTable() ? kTableXmlType : kLayerType, this, data);
  });
}

// The full list is used for tables as well. The layer keeps the type it had, so that must be right
// before the call.
HRESULT LayerObject::Deserialize(IXMLSerializeData* data) noexcept {
  return data ? ReadAnew(*this, [&] { return ReadMembers(kLayerType, this, data); }) : E_POINTER;
}

}  // namespace orvane
