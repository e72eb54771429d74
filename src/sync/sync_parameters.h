#pragma once

// The parameters of createReplica, synchronizeReplica and extractChanges, which read their own by three tables. A
// member is named after its key and starts as that key's default.

#include <map>
#include <optional>
#include <set>
#include <vector>

#include "base/text.h"
#include "geodatabase/replicas.h"
#include "geometry/projection.h"
#include "json/vocabulary.h"
#include "module/service_data.h"
#include "request/parameters.h"
#include "request/uploads.h"

namespace orvane {

// Codes of syncDataFormats: those that need more of a request than the table of converters/conversion.cpp says.
enum class SyncDataFormat : int32_t { FileGdb = 0, SqLite = 1, JSON = 2, KML = 6, FeatureCollection = 8 };

std::string_view DataFormatToString(SyncDataFormat format);
bool IsGeodatabase(SyncDataFormat format);
bool IsJSON(SyncDataFormat format);

// The words of requests and answers.
std::string_view RestText(SyncDirection direction);
std::string_view RestText(SyncTarget target);
std::string_view RestText(SyncModel model);
std::string_view RestText(TransportType transport);

// What is wrong with the member; empty when it is a generation, or absent.
String ReadGenerationNumber(IJSONObject* input, std::string_view key, Moment* generation);

// An element of "refLayerServerGens".
struct LayerGenerations {
  int32_t id = -1;
  Moment serverGen = -1, serverSibGen = -1;
};

struct ZRNSyncRESTParameters : ChangingParameters {
  // `workspace` may be null; with it, a request that names a replica and no direction has the replica's. With
  // "requestUploadId" the uploaded document is the request, and becomes `input`.
  void ReadParameters(const ParameterTable<ZRNSyncRESTParameters>& keys, std::string_view operationInput,
                      IWorkspace* workspace = nullptr);
  // Brings the file of "editsUploadId", which may be a URL, into `editsUpload`; JSON becomes `edits`. Nothing happens
  // without an id. Call it once, after the caller's rights have been checked.
  void FetchUploadedEdits();

  // The reader's own words for a refusal, where it has some; the thread's error information has them always.
  String errorText;

  String replicaName = c_defaultReplicaPrefix;
  bool replicaNameGiven = false;
  String replicaID;
  TransportType transportType = TransportType::Url;
  SyncDataFormat dataFormat = SyncDataFormat::SqLite;
  std::optional<bool> async;
  bool timeReferenceUnknownClient = false;
  SyncModel syncModel = SyncModel::PerReplica;
  SyncTarget targetType = SyncTarget::Client;
  SyncDirection syncDirection = SyncDirection::Bidirectional;

  // What is taken.
  std::optional<std::vector<int32_t>> layers;
  // Both by the member names of "layerQueries".
  std::map<String, ComPtr<IJSONObject>> layerQueries;
  std::map<String, std::set<String, NoCaseLess>> layerQueryFields;
  GeometryType geometryType = GeometryType::Any;
  std::vector<ComPtr<IGeoTransformation>> datumTransformations;
  bool returnAttachments = true;
  // Never for an answer that is a geodatabase.
  bool returnAttachmentsDataByUrl = true;
  AttachmentsSyncDirection attachmentsSyncDirection = AttachmentsSyncDirection::Unset;
  bool exportFieldDomainDescription = false;

  // Of "replicaOptions".
  bool registerExistingData = false, registerReplicaForServer = false;
  String refReplicaId;
  Moment refReplicaServerGen = -1, refReplicaServerSibGen = -1;
  std::optional<std::vector<LayerGenerations>> refLayerServerGens;
  int64_t syncDataOptions = 0;
  bool exportDatesInSeconds = false, returnDurableUrl = false;

  // Synchronisation.
  Moment replicaServerGen = -1, replicaServerSibGen = -1;
  ComPtr<IJSONArray> syncLayers, edits;
  String editsUploadId;
  bool editsUploadIsGeodatabase = false;
  UploadedItemData editsUpload;
  bool returnIdsForAdds = false, rollbackOnFailure = false, reconcileBranchVersion = false;

  // Changes.
  String gdbVersion;
  ComPtr<IJSONArray> layerServerGens, serverGens;
  ComPtr<IJSONObject> fieldsToCompare;
  // Null also for an unknown one.
  ComPtr<ISpatialReference> outSR;
  bool returnIdsOnly = false, returnExtentOnly = false, returnHasGeometryUpdates = false;
  bool returnInserts = true, returnUpdates = true, returnDeletes = true, returnDeletedFeatures = false;
};

extern const ParameterTable<ZRNSyncRESTParameters> kCreateReplicaParameters, kSynchronizeParameters,
    kExtractChangesParameters;

}  // namespace orvane
