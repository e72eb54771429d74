#pragma once

#include <set>
#include <vector>

#include "geodatabase/attachments.h"
#include "geodatabase/workspace.h"
#include "geometry/geometry.h"
#include "layer/orvane_layer_base.h"
#include "map/map_server.h"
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
  // See MapReferenceOf. To ask the map for it looks whether its tables have changed.
  ComPtr<ISpatialReference> mapReference;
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
  // Of the data, and never null for a feature layer.
  ComPtr<ISpatialReference> spatialReference;
  // Of the rows that the caller sees. Read when the layer is stored.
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
  // Null until a caller outside the library has asked for it, which reads the data.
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

// One feature layer or standalone table of the service, filled by layer/initialization.h. Its operations are free
// functions in the headers beside this one. Several hold it, so it is counted; callers outside the library see it as
// faces/layer_object.h shows it.
class GraphicFeatureLayer : public Object<IUnknown>, public OrvaneLayerBase {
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
};

}  // namespace orvane
