#pragma once

#include <set>
#include <vector>

#include "geodatabase/attachments.h"
#include "geodatabase/workspace.h"
#include "geometry/geometry.h"
#include "layer/orvane_layer_base.h"
#include "map/map_server.h"
#include "module/com_object.h"
#include "module/property_info.h"
#include "module/template_info.h"
#include "networks/controller.h"

// The state of one layer or table of the service.
namespace orvane {

class GraphicFeatureLayer;

using NameSet = std::set<String, NoCaseLess>;

// What the service decides. Set before InitByLayer or InitByTable.
struct LayerSettings {
  bool allowMultiColumnRenderer = true, isUsedForPackaging = false;
  bool setDefaultsToNullForNotNullFieldsInTemplates = false, followMapFieldOrder = false;
  bool allowGeometryUpdates = true, allowTrueCurveUpdates = false, onlyAllowTrueCurveUpdatesByTrueCurveClients = true;
  bool allowUpdateWithoutMValues = false;
  // Never NaN.
  std::optional<double> zDefault;
  bool enforceDefinitionQueryDuringEdit = false, exifInfoEnabled = false;
};

// Where the layer comes from. `table` is in the published state: OpenTableAt gives it in another.
struct LayerSource {
  ComPtr<IMapServer> mapServer;
  ComPtr<IMapLayer> mapLayer;
  String mapName;
  ComPtr<ITable> table;
  ComPtr<IWorkspace> workspace;
  // May hold CURRENT_USER.
  String definitionExpression;
  // False for a table of a foreign file, which is read and edited all the same.
  bool isRegisteredTable = false, isEditable = true;
  // Made by GetFeatureLayer.
  ComPtr<IMapLayer> featureLayer;
};

struct LayerDescription {
  // The map's type text; "Table" for tables.
  String layerTypeName;
  String copyrightText, description, displayPropName, modelName;
  int32_t htmlPopupType = 0;
  double minScale = -1, maxScale = -1;
  bool visible = false, coGoEnabled = false;
  // Null for tables, annotation and dimensions.
  ComPtr<ILayerDrawing> layerDrawingDescription;
};

// A name is empty where the table has no such field.
struct LayerFields {
  // What clients see, without the shape. Change them through layer/fields.h, which keeps `published` in step.
  PropertyInfos propertyInfos;
  // The same fields at the same positions, then the shape: what SQL is checked against and a RowMapper is given.
  Fields published;
  String oidPropName, globalIdPropName, lengthFieldName, areaFieldName, subtypeFieldName;
  // Shape, measures and ids.
  NameSet systemFields;
  // Hidden by the map. The ids among them are published none the less.
  NameSet invisibleFields;
};

struct LayerGeometry {
  String geometryFieldName;
  // Among the table's fields.
  int shapeFieldIndex = -1;
  GeometryType geometryType = GeometryType::None;
  FeatureType featureType = FeatureType::Simple;
  bool hasZ = false, hasM = false;
  // Both of the data, and never null for a feature layer; the extent is that at the start of the service.
  ComPtr<ISpatialReference> spatialReference;
  ComPtr<IEnvelope> spatialExtent;
};

// Templates stand either here or, when there are types, in their types.
struct LayerTypes {
  String typeIdPropName;
  DataObjectTypes types;
  TemplateInfos templates;
  bool usesUniqueValueRenderer = false, typesFromSubtypeField = false;
  // False for catalog layers, annotation and dimensions, which need no renderer either.
  bool typesAndTemplatesNeeded = true;
};

struct LayerTimeInfo {
  bool supportsTime = false;
  String startTimeFieldName, endTimeFieldName, trackIdFieldName, timeValueFormat;
  double timeInterval = 0;
  int32_t timeIntervalUnits = 0;
  // Of the start and end fields; null: UTC.
  ComPtr<ITimeReference> timeReference;
  // Null until somebody has asked get_FullTimeExtent, which reads the data.
  ComPtr<ITimeValue> fullTimeExtent;

  // The published date fields that are neither start nor end, nor tracking dates kept in UTC.
  std::set<String> dateFields;
  // The zone in which these are stored (null: UTC), and the one in which clients should show dates.
  ComPtr<ITimeReference> dateFieldsTimeReference, preferredTimeReference;
  bool isTimeReferenceUnknown = false;
  // The same for whatever reads or compares dates of the layer.
  DateZonePtr dates;
};

struct LayerAttachments {
  bool hasAttachments = false;
  // Both in the published state; null without attachments.
  ComPtr<IAttachments> manager;
  ComPtr<ITable> table;
  bool tableHasGlobalId = false, relatedByGlobalId = false;
};

struct LayerTracking {
  Tracking editorTrackingInfo;
  // Enabled only where the class has a creator field: ask AllowOthersToQuery and its like.
  OwnershipAccess ownershipBasedAccessControl;
  // Whether that tracking date is also the start or end time field.
  bool createdIsTimeField = false, editedIsTimeField = false;
};

// As at the start of the service; layer/versioning.h has what is asked anew each time.
struct LayerVersioning {
  Registration registrationType = Registration::NotVersioned;
  bool isDataVersioned = false, isChangeTracked = false;
  bool supportsRollbackOnFailureParameter = true, syncCanReturnChanges = false;
  bool supportsApplyEditsWithGlobalIds = false, supportsOidReservation = false;
  // Set for the system layers of controller datasets that never go offline.
  bool excludeFromSync = false;
  String versionName;
  Moment startArchivingMoment = -1;
};

// Which text fields may hold markup. Set by PutTrustedFields.
struct LayerProtection {
  // In upper case, or "*".
  std::set<String> trustedFields;
  bool allFieldsTrusted = false, xssValidateInputOnly = false, xssRejectInvalidInput = false;
};

// Both lead to the object; only a feature layer answers the second.
struct IDataObjectTable : IUnknown {
  static constexpr Guid kIids[] = {"72EE5F8A-F039-48DA-B057-E61C7B6382DA"_guid,
                                   "40360777-48A5-48E3-AAE9-1296D6F890F3"_guid,
                                   "A5C0E4BC-8A6F-47E0-8320-5E51B5C312F2"_guid};

  virtual GraphicFeatureLayer& Layer() noexcept = 0;
};
struct IGraphicFeatureLayer : Extends<IDataObjectTable> {
  static constexpr Guid kIids[] = {"D932A966-DAD8-4D0E-8807-DEAD0DAE0AAC"_guid,
                                   "27C6FF5D-631C-4E80-A77C-2C7229BB7B10"_guid,
                                   "537F00E4-4D5C-4BE9-9AC9-125731DB86BF"_guid};
};

// One feature layer or standalone table of the service, filled by layer/initialization.h. Its operations are free
// functions in the headers beside this one.
class GraphicFeatureLayer final : public ComObject<IGraphicFeatureLayer, IMapTableTimeInfo, IPersistStream,
                                                   IXMLSerialize, DocumentVersionSupport, INoPersistInMireloDocument>,
                                  public OrvaneLayerBase {
 public:
  // Table or FeatureLayer.
  explicit GraphicFeatureLayer(OrvaneLayerType mode = OrvaneLayerType::FeatureLayer) { type = mode; }

  bool IsTable() const { return type == OrvaneLayerType::Table; }
  // The word for it in messages.
  const char* KindWord() const { return IsTable() ? "Table" : "Layer"; }
  // "Layer: Roads".
  String DataSourceTypeAndName() const { return KindWord() + (": " + name); }
  bool HasGlobalIDField() const { return !fields.globalIdPropName.empty(); }

  LayerSettings settings;
  LayerSource source;
  LayerDescription description;
  LayerFields fields;
  LayerGeometry geometry;
  LayerTypes types;
  LayerTimeInfo time;
  LayerAttachments attachments;
  // Without those of attachments.
  std::vector<RelateInfo> relations;
  LayerTracking tracking;
  LayerVersioning versioning;
  LayerProtection protection;
  // See layer/membership.h.
  Membership membership;

  const ClassIdentity& Identity() const noexcept override {
    return IsTable() ? kDataObjectTableClass : kGraphicFeatureLayerClass;
  }
  bool Answers(const Guid& iid) override;
  GraphicFeatureLayer& Layer() noexcept override { return *this; }

  HRESULT get_SupportsTime(bool* supports) noexcept override;
  HRESULT get_StartTimeFieldName(String* field) noexcept override;
  HRESULT get_EndTimeFieldName(String* field) noexcept override;
  HRESULT get_TimeValueFormat(String* format) noexcept override;
  HRESULT get_TrackIDFieldName(String* field) noexcept override;
  HRESULT get_TimeReference(ITimeReference** reference) noexcept override;
  HRESULT get_FullTimeExtent(ITimeValue** extent) noexcept override;
  HRESULT get_TimeInterval(double* interval) noexcept override;
  HRESULT get_TimeIntervalUnits(int32_t* units) noexcept override;

  HRESULT GetClassID(Guid* classId) noexcept override { return GetCLSID(classId); }
  HRESULT IsDirty() noexcept override { return S_OK; }
  HRESULT Load(IStream* stream) noexcept override;
  HRESULT Save(IStream* stream, bool clearDirty) noexcept override;
  HRESULT Serialize(IXMLSerializeData* data) noexcept override;
  HRESULT Deserialize(IXMLSerializeData* data) noexcept override;
};

}  // namespace orvane
