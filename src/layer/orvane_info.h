#pragma once

#include <string_view>
#include <vector>

#include "geometry/geometry.h"
#include "map/map_server.h"
#include "module/table_descriptions.h"

// What the root of the service tells.
namespace orvane {

// The facts of the service as a whole. InitOrvaneInfo reads those of the map, the service sets the others.
struct ServiceFacts {
  // Of the map.
  ComPtr<IMapServer> mapServer;
  double currentVersion = 0;
  String serviceDescription, description, copyrightText;
  ComPtr<IPropertySet> documentInfo;
  ComPtr<IEnvelope> fullExtent, initialExtent;
  ComPtr<ISpatialReference> spatialReference;
  int32_t units = 0, maxRecordCount = 0;
  float maxRecordCountFactor = 1;
  bool datesInUnknownTimezone = false;

  // In any order.
  TableIdentities layerIdentities, tableIdentities, validationSystemLayers;
  // Without a list the root document has no "relationships" even when asked for them.
  std::optional<TableIdentities> relationships;

  // Data and history.
  bool dataInGdb = false, hasVersionedData = false, hasArchivedData = false, hasBranchVersionedData = false;
  ComPtr<ITimeReference> dateFieldsTimeReference;
  bool infoInEstimatesExtent = false, infoInEstimatesCount = false;
  bool isIndoorsService = false, hasSharedTemplates = false;

  // Editing.
  bool allowGeometryUpdates = true, allowTrueCurvesUpdates = false, onlyAllowTrueCurveUpdatesByTrueCurveClients = true;
  bool enableZDefaults = false, allowUpdateWithoutMValues = false;
  double zDefault = 0;
  bool supportsApplyEditsWithGlobalIds = false, supportsOidReservation = false;
  bool supportsReturnServiceEditsOption = false;
  int64_t editingOptions = 0, utilityNetworkOptions = 0;

  // Synchronisation.
  bool supportsDisconnectedEditing = false, mapDataSupportsSync = false, supportsServerGens = false;
  bool supportsPerLayerSync = false, supportsPerReplicaSync = false, supportsBiDirectionalSyncForServer = false;
  String versionCreationRule;
  int64_t syncDataOptions = 0;

  // Controller layers; -1 for none.
  int32_t utilityNetworkLayerId = -1, traceNetworkLayerId = -1, parcelLayerId = -1, networkDatasetLayerId = -1;
  std::vector<int32_t> topologyLayerIds;
};

// Fills the first group of the facts, but for the extents, and leaves the others alone.
void InitOrvaneInfo(ServiceFacts& info, IMapServer* mapServer);
// The extents as the caller may know them, for whoever is about to tell him the facts.
void ReadExtents(ServiceFacts& info);

struct RootDocumentOptions {
  // Those of the request, between commas.
  std::string_view capabilities;
  bool includeRelationships = false;
  std::string_view cimVersion;
};

// Adds the members of the service's root resource to `json`. E_POINTER before InitOrvaneInfo.
void QueryJSON(const ServiceFacts& info, const RootDocumentOptions& options, IJSONObject* json);
// Only "relationships": ids and names.
void QueryRelationshipsJSON(const ServiceFacts& info, IJSONObject* json);

}  // namespace orvane
