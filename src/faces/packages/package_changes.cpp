/*
 * Sends a replica's changes out and takes a delta in. Both directions build a PackageExchange,
 * which finds the replica, checks that the caller may synchronise it and prepares the options;
 * only then does a GeoDataServer do the exchange. An export knows its replica by name from the
 * start, while an import must first fetch, unpack and open the delta to learn it from the header.
 * ResultFiles supplies the folder and the server for either direction.
 */
#include "faces/packages/package_changes.h"

#include "faces/packages/replication.h"
#include "geodatabase/delta.h"
#include "module/logged_step.h"
#include "request/uploads.h"
#include "rest/metering.h"
#include "service/graphic_orvane.h"
#include "sync/exchange/sync_layers.h"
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
  // The order matters: the replica must be found before permission can be judged, and the
  // geotransformations and options are set up only for a caller who has passed. A failure throws,
  // so an object that exists stands for a permitted exchange.
  PackageExchange(const GraphicOrvane& service, std::optional<std::string_view> capabilities, std::string_view key) {
    const HRESULT found = FindReplica(service.data.workspace, key, &replica);
    // Anything but S_OK ends here. A failure keeps its own code; a success code such as S_FALSE
    // means there is nothing to work with and becomes E_NO_SUCH_REPLICA.
    if (found != S_OK) Fail(Failed(found) ? found : E_NO_SUCH_REPLICA);
    if (!MaySynchronize(replica, FeatureServiceUrl())) {
      // A SOAP fault has one text: records would take the place of the refusal.
      std::vector<String> words = ReasonsAgainstSync(replica);
      // The refusal goes to the front so that the joined text opens with it and the reasons
      // follow.
      words.insert(words.begin(), Format("No permission to sync replica: %s.", key));
      Fail(E_NOT_OWNER, Join(words, " "));
    }
    SetupSyncGeoTransformations(service, replica.description);
    options = ServiceSyncOptions(service, capabilities, RequestOrigin::Message);
    options.reference = replica.description.reference;
    options.layers = GetPackageLayers(service, replica);
  }

  Replica replica;
  SyncOptions options;
};

// An upload is named by its id.
String FindSentFile(const GraphicOrvane& service, const ResultFiles& files, const GeoData& data) {
  String file;
  if (data.transport == GeoDataTransport::Embedded) {
    ThrowIfFailed(files.MakeGeoDataServer().LocalFile(data, kDeltaExtension, &file));
  } else if (data.transport == GeoDataTransport::Url) {
    // An address is resolved against the output directories of the map service, not against the
    // folder of these result files.
    GeoDataServer output(service.data.workspace, service.map.outputDirectory, service.map.virtualOutputDirectory);
    ThrowIfFailed(output.LocalFile(data, {}, &file));
  } else {
    file = FetchUpload(data.address).localPath;
  }
  return file;
}

// The result lies inside `folder`, so the caller must keep that TempFolder alive for as long as it
// uses the path. The sent file is copied first and the copy is unpacked.
String Unpack(const String& file, const ResultFiles& files, const TempFolder& folder) {
  const path archive = files.NewFile("_opx_qv", "zip");
  CopyFileTo(file, archive);
  UnpackUploadedZip(archive, folder);
  const std::vector<path> entries = ListFolder(folder.Path());
  if (entries.size() != 1) Fail(E_INVALIDARG, "The archive must hold one delta and nothing else.");
  return entries.front();
}

}  // namespace

GeoData ExportReplicaDataChanges(GraphicOrvane& service, std::optional<std::string_view> capabilities,
                                 std::string_view replicaName, const ExportOptions& form, GeoDataTransport transport,
                                 int32_t documentVersion) {
  const OperationTimeLogger timer("GraphicOrvane::ExportReplicaDataChanges", "ExportReplicaDataChanges",
                                  LogCode::ExportReplicaDataChangesBegin, LogCode::ExportReplicaDataChangesEnd);
  const bool isEmbedded = transport == GeoDataTransport::Embedded;
  // Embedded data is refused at version 5 and accepted at 4; transport by address passes at
  // either. The check stands before the replica is looked up, so a wrong form costs no export.
  if (isEmbedded && documentVersion >= kZippedDataVersion) {
    Fail(E_FAIL, Message(Msg::InvalidValue, "TransportType"));
  }
  const PackageExchange exchange(service, capabilities, replicaName);
  ResultFiles files(service);
  GeoDataServer server = files.MakeGeoDataServer();
  GeoData data;
  const HRESULT exported = server.ExportChanges(exchange.replica.id, exchange.options, form, &data);
  if (Failed(exported)) Fail(LogFailure(exported, kExport));
  // Without changes there is no file to map, so the answer goes back before LocalFile is asked for
  // one.
  if (data.address.empty()) return data;

  String file;
  if (const HRESULT mapped = server.LocalFile(data, {}, &file); Failed(mapped)) {
    Fail(Logged(mapped, kExport, "Failed to map virtual directory to physical directory."));
  }
  if (isEmbedded) {
    // Building the value anew drops the address of the server's file; only the transport and the
    // compressed mark are carried over before the bytes go in.
    data = {.transport = transport, .compressed = data.compressed};
    data.bytes = ReadWholeFile(file);
  } else {
    data.address = files.Deliver(file);
  }
  return data;
}

bool ImportReplicaDataChanges(GraphicOrvane& service, std::optional<std::string_view> capabilities,
                              ReconcilePolicy policy, const GeoData& data) {
  const OperationTimeLogger timer("GraphicOrvane::ImportReplicaDataChanges", "ImportReplicaDataChanges",
                                  LogCode::ImportReplicaDataChangesBegin, LogCode::ImportReplicaDataChangesEnd);
  const ResultFiles files(service);
  // Declared at function level and not inside the lambda, because the unpacked delta lies in it
  // and is still read by ImportChanges.
  const TempFolder unpacked(files.Folder());
  const auto findDelta = [&] {
    const String sent = FindSentFile(service, files, data);
    return data.compressed ? Unpack(sent, files, unpacked) : sent;
  };
  const String file = Logged(findDelta, kImport, "Failed to uncompress the input delta file gdb.");
  DeltaReader delta;
  Logged([&] { delta.Open(file); }, kImport, "Failed to initialize client delta data changes init object with (%s).",
         file);

  // The header names the replica, so the delta has to be open before this line. The permission
  // check inside the constructor still comes before anything is imported.
  PackageExchange exchange(service, capabilities, delta.Header().replica);
  exchange.options.deltaPath = file;
  UploadSummary upload;
  bool hasConflicts = false;
  const HRESULT imported = files.MakeGeoDataServer().ImportChanges(exchange.options, policy, &upload, &hasConflicts);
  SendSyncWebhookEvents(service, upload);
  if (Failed(imported)) Fail(LogFailure(imported, kImport));
  // Dropped edits are only logged; the import counts as done and the result speaks of conflicts
  // alone.
  if (upload.dropped > 0) LogStep(kImport, "Removed data/ changes to honor Ownership based access control.");
  AddEditedObjectCount(service, 0);
  return hasConflicts;
}

}  // namespace orvane
