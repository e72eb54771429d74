/*
 * Hands a replica's changes out as a delta file and takes back the delta that a client has filled.
 * Both halves pass through PackageExchange::Open, which finds the replica, checks that the caller
 * may synchronise it and prepares the options that GeoDataServer works from. Export is told its
 * replica by the caller. Import first has to fetch, unpack and open the file, because the
 * replica's name stands in the delta's header.
 */
#include "sync/exchange/package_changes.h"

#include "geodatabase/delta.h"
#include "request/uploads.h"
#include "rest/metering.h"
#include "service/graphic_orvane.h"
#include "sync/exchange/sync_layers.h"
#include "sync/packages/replication.h"
#include "sync/replica_answers.h"
#include "sync/replica_layers.h"
#include "sync/result_files.h"
#include "sync/sync_permissions.h"

namespace orvane {
namespace {

constexpr char kExport[] = "GraphicOrvane::ExportReplicaDataChangesImpl";
constexpr char kImport[] = "GraphicOrvane::ImportReplicaDataChangesImpl";

// A replica of the caller's, ready for one half of a synchronisation.
struct PackageExchange {
  HRESULT Open(const GraphicOrvane& service, std::optional<std::string_view> capabilities, std::string_view key) {
    const HRESULT found = FindReplica(service.data.workspace, key, &replica);
    // A success code other than S_OK means that nothing was found. It becomes an error here, as
    // callers test with RETURN_IF_FAILED and would go on with an empty replica.
    if (found != S_OK) return Failed(found) ? found : E_NO_SUCH_REPLICA;
    if (!MaySynchronize(replica, FeatureServiceUrl())) {
      const HRESULT refused = Refuse(E_NOT_OWNER, Format("No permission to sync replica: %s.", key));
      for (const String& reason : ReasonsAgainstSync(replica)) AddErrorRecord(E_DETAIL, reason);
      return refused;
    }
    // Works on the description in place, so it comes before the reference is read from there.
    RETURN_IF_FAILED(SetupSyncGeoTransformations(service, &replica.description));
    options = ServiceSyncOptions(service, capabilities, RequestOrigin::Message);
    options.reference = replica.description.reference;
    // An exception from building the layers becomes the returned HRESULT, so Open has one way to
    // fail.
    return GuardedOut(&options.layers, [&] { return GetPackageLayers(service, replica); });
  }

  Replica replica;
  SyncOptions options;
};

// An upload is named by its id.
HRESULT FindSentFile(const GraphicOrvane& service, const ResultFiles& files, const GeoData& data, String* file) {
  if (data.transport == GeoDataTransport::Embedded)
    return files.MakeGeoDataServer().LocalFile(data, kDeltaExtension, file);
  if (data.transport == GeoDataTransport::Url) {
    return GeoDataServer(service.data.workspace, service.map.outputDirectory, service.map.virtualOutputDirectory)
        .LocalFile(data, {}, file);
  }
  UploadedItemData item;
  RETURN_IF_FAILED(FetchUpload(data.address, &item));
  *file = item.localPath;
  return S_OK;
}

// `file` goes in as the archive and comes out as the delta inside `folder`, so the folder has to
// outlive every use of the path.
HRESULT Unpack(const ResultFiles& files, const TempFolder& folder, String* file) {
  const path archive = files.NewFile("_opx_qv", "zip");
  std::vector<path> entries;
  RETURN_IF_FAILED(CopyFileTo(*file, archive));
  RETURN_IF_FAILED(UnpackUploadedZip(archive, folder));
  RETURN_IF_FAILED(ListFolder(folder.Path(), &entries));
  // An empty archive is refused as well as one with two entries, since neither says which file is
  // the delta.
  if (entries.size() != 1) return Refuse(E_INVALIDARG, "The archive must hold one delta and nothing else.");
  *file = entries.front();
  return S_OK;
}

}  // namespace

HRESULT ExportReplicaDataChanges(GraphicOrvane& service, std::optional<std::string_view> capabilities,
                                 std::string_view replicaName, const ExportOptions& form, GeoDataTransport transport,
                                 int32_t documentVersion, GeoData* data) {
  const OperationTimeLogger timer("GraphicOrvane::ExportReplicaDataChanges", "ExportReplicaDataChanges",
                                  LogCode::ExportReplicaDataChangesBegin, LogCode::ExportReplicaDataChangesEnd);
  const bool isEmbedded = transport == GeoDataTransport::Embedded;
  // From this document version on, embedded data is refused before the replica is even looked up.
  if (isEmbedded && documentVersion >= kZippedDataVersion) {
    return Refuse(E_FAIL, Message(Msg::InvalidValue, "TransportType"));
  }
  PackageExchange exchange;
  RETURN_IF_FAILED(exchange.Open(service, capabilities, replicaName));
  ResultFiles files(service);
  GeoDataServer server = files.MakeGeoDataServer();
  const HRESULT exported = server.ExportChanges(exchange.replica.id, exchange.options, form, data);
  if (Failed(exported)) return LogFailure(exported, kExport);
  // No address means that the server wrote no file, and `data` goes back as the server left it.
  if (data->address.empty()) return S_OK;

  String file;
  if (const HRESULT mapped = server.LocalFile(*data, {}, &file); Failed(mapped)) {
    return Logged(mapped, kExport, "Failed to map virtual directory to physical directory.");
  }
  if (!isEmbedded) return files.Deliver(file, &data->address);
  *data = {.transport = transport, .compressed = data->compressed};
  // The assignment above drops the address and keeps only the transport and the compression flag,
  // so an embedded answer carries bytes and no path.
  return ReadWholeFile(file, &data->bytes);
}

HRESULT ImportReplicaDataChanges(GraphicOrvane& service, std::optional<std::string_view> capabilities,
                                 ReconcilePolicy policy, const GeoData& data, bool* hasConflicts) {
  const OperationTimeLogger timer("GraphicOrvane::ImportReplicaDataChanges", "ImportReplicaDataChanges",
                                  LogCode::ImportReplicaDataChangesBegin, LogCode::ImportReplicaDataChangesEnd);
  const ResultFiles files(service);
  // Declared before `delta`, so it is destroyed after the reader that has a file in this folder
  // open.
  const TempFolder unpacked(files.Folder());
  String file;
  HRESULT found = FindSentFile(service, files, data, &file);
  // Runs only when the file was found, and replaces its path by that of the unpacked delta.
  if (Succeeded(found) && data.compressed) found = Unpack(files, unpacked, &file);
  if (Failed(found)) return Logged(found, kImport, "Failed to uncompress the input delta file gdb.");
  DeltaReader delta;
  if (const HRESULT opened = delta.Open(file); Failed(opened)) {
    return Logged(opened, kImport, "Failed to initialize client delta data changes init object with (%s).", file);
  }

  PackageExchange exchange;
  // The rights are checked against the replica that the file itself names, so this cannot come
  // before the delta is open.
  RETURN_IF_FAILED(exchange.Open(service, capabilities, delta.Header().replica));
  exchange.options.deltaPath = file;
  UploadSummary upload;
  const HRESULT imported = files.MakeGeoDataServer().ImportChanges(exchange.options, policy, &upload, hasConflicts);
  // Comes before the failure is returned, because the events have to be settled for a failed
  // import too.
  SendSyncWebhookEvents(service, upload);
  if (Failed(imported)) return LogFailure(imported, kImport);
  if (upload.dropped > 0) LogStep(kImport, "Removed data/ changes to honor Ownership based access control.");
  AddEditedObjectCount(service, 0);
  return S_OK;
}

}  // namespace orvane
