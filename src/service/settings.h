#pragma once

#include <map>
#include <string_view>
#include <vector>

#include "base/property_set.h"
#include "geodatabase/tracking.h"
#include "module/platform.h"

// The properties that configure a service.
namespace orvane {

class GraphicOrvane;

enum class VersionCreationRule : int32_t { Undefined = -1, PerUser, PerDownloadedMap, None, Unknown };

VersionCreationRule StringToVersionCreationRule(std::string_view text);
std::string_view VersionCreationRuleToString(VersionCreationRule rule);

// What a synchronisation does with a layer whose direction is not valid.
enum class InvalidSyncDirectionPolicy : int32_t { UseBidirectional, UseParameterValue, IgnoreLayers, Fail };

// Each member is named after its key in the service's configuration, and starts as that key's default.
struct ServiceSettings {
  // Editing.
  bool enableZDefaults = false, allowUpdateWithoutMValues = false;
  double zDefaultValue = 0;
  bool allowGeometryUpdates = true, allowTrueCurvesUpdates = false, onlyAllowTrueCurveUpdatesByTrueCurveClients = true;
  bool enforceDefinitionQueryDuringEdit = false, applyScaleToFloatingPointFieldsInJSONServiceEdits = false;
  OwnershipAccess ownershipAccessControl;
  String realm;

  // Layers.
  bool allowMultiColumnRenderer = true, isUsedForPackaging = false, ensureTableColumnsOrderPreserved = true;
  bool setDefaultsToNullForNotNullFieldsInTemplates = false, sharedTemplateEditingEnabled = false;
  bool includeTopologyLayer = false, supportsMultipleTopologyLayers = false, exposeNetworkDataset = false;
  // A topology that cannot be served is left out, and does not keep the service from starting.
  bool leaveOutRefusedTopologies = false;

  // Answers.
  bool exifInfoEnabled = false, disableBase64EncodingForAttachments = false, enableDurableUrl = true;
  bool useEstimateForExceedsLimit = true, enableQueryResponseCaching = true, includeLastModifiedHeader = false;
  // Seconds by layer id; empty while caching is off.
  std::map<int32_t, int32_t> layerCacheExpirations;
  int32_t maxCacheAge = 300;

  // Markup in texts.
  bool xssPreventionEnabled = true, xssValidateInputOnly = true, xssRejectInvalidInput = true;

  // Synchronisation.
  bool syncEnabled = false, allowDisconnectedEditingForNVDataWithoutChangeTracking = false;
  VersionCreationRule syncVersionCreationRule = VersionCreationRule::PerDownloadedMap;
  VersionCreationRule syncBranchVersionCreationRule = VersionCreationRule::None;
  InvalidSyncDirectionPolicy invalidLayerSyncDirectionPolicy = InvalidSyncDirectionPolicy::UseBidirectional;
  bool canUseTopologicalSortForRelationshipOrdering = true, syncRowsMovedOutsideFilter = false;
  bool allowMultiLayersPerFeatureClassForSync = true, allowBranchVersionedSync = true;
  bool allowSyncUploadToServiceOwner = false, ignoreServiceDomainForReferenceReplicaValidation = true;
  bool allowOneWayRegisterReplicaForServer = true, allowBidirectionalRegisterReplicaForServer = true;
  bool filterDifferencesByRelationships = false;
};

// One property of the configuration, for the reference.
struct SettingNote {
  const char* name;
  const char* standard;
  const char* meaning;
  // It stands in "extensions.Orvane.properties", else in the service's own "properties".
  bool ofExtension;
};
std::vector<SettingNote> ServiceSettingNotes();

// Both are E_INVALIDARG, with the place, for a name that nobody knows: misspelt, it would silently have no effect, and
// one that protects rows would leave them open. The second is for the capabilities of any extension.
void CheckPropertyNames(IPropertySet* properties);
void CheckCapabilityWords(std::string_view extension, std::string_view known);

// Fills `service.settings` and the zone of date fields from the properties and from the map service's own settings.
void ReadProperties(GraphicOrvane& service, IPropertySet* properties);

// The zone of date fields, from `properties` or, where that is null, from the map service. E_FAIL for an unknown zone.
void ReadTimeFields(GraphicOrvane& service, IPropertySet* properties);

// After the connection: tells every layer which of its fields may hold markup.
void SetLayersXssPrevention(GraphicOrvane& service, IPropertySet* properties);

// After the connection: warns of layers whose rows ownership cannot keep from others.
void TellLayersWithoutOwners(const GraphicOrvane& service);

// The one of the two rules that fits the service's data; Undefined where both or neither do.
VersionCreationRule GetSyncVersionCreationRule(const GraphicOrvane& service);

}  // namespace orvane
