/*
 * Keeps the output of an extract under a lasting address and decides whether a later request may
 * be answered with it. IsDurableRequest rules out extracts whose rows vary with the caller or the
 * clock, or whose age is unknown. Lock must come first: it opens the store and sets the name and
 * the moment that the other methods read. WarningsIfCurrent then compares the side file with the
 * data as it is now, and Replace puts a new file and side file in place of the old.
 */
#include "sync/creation/durable_output.h"

#include <algorithm>

#include "base/hash.h"
#include "converters/conversion.h"
#include "host/environment.h"
#include "host/generations.h"
#include "json/writer.h"
#include "layer/versioning.h"
#include "map/row_access.h"
#include "service/graphic_orvane.h"
#include "service/shown_rows.h"
#include "sql/expression.h"
#include "sync/creation/datasets.h"
#include "sync/keys.h"
#include "sync/result_files.h"

namespace orvane {
namespace {

constexpr char kExtractDurably[] = "GraphicOrvane::Extract";
constexpr char kGenerated[] = "lastGeneratedTime";
constexpr char kContent[] = "content";
constexpr int64_t kLockMilliseconds = 60'000;

// The extension becomes part of the stored name. JSON, SqLite and FileGdb have fixed ones; for
// other formats it may also depend on the number of layers.
std::string_view ExtensionOf(SyncDataFormat format, size_t layers) {
  if (IsJSON(format)) return ".json";
  if (format == SyncDataFormat::SqLite) return ".geodatabase";
  return format == SyncDataFormat::FileGdb ? ".zip" : ExtensionOfExport(DataFormatToString(format), layers);
}

// 0 for a layer that keeps none. One that was never edited is as old as its history.
Moment LastEditOf(const GraphicOrvane& service, int32_t id) {
  // The id must be that of an existing layer, as those of a plan are, since the pointer is not
  // tested. An edit moment of 0 with a history that starts at 1000 gives 1000.
  Moment moment = 0;
  const GraphicFeatureLayer& layer = *service.layers.GetLayer(id);
  const bool isKnown = Readable(GuardedOut(&moment, [&] { return GetLastEditMoment(layer); }));
  return isKnown ? std::max(moment, layer.versioning.startArchivingMoment) : 0;
}

bool RowsDependOnCaller(const ReplicaRequest& request, int32_t id) {
  const GraphicFeatureLayer& layer = *request.call.server.layers.GetLayer(id);
  // The caller can matter in two ways: through what the map shows to whom, and through a condition
  // in the request that names the user.
  if (DependsOnCaller(layer.source.mapLayer)) return true;
  const auto query = request.parameters.layerQueries.find(std::to_string(id));
  return query != request.parameters.layerQueries.end() &&
         NamesUser(Member<String>(query->second, "where").value_or(""));
}

// Gives text for a message, such as "2, 5", and empty text when `holds` is true for no layer.
String IdsWhere(const ReplicaPlan& plan, const std::function<bool(int32_t)>& holds) {
  std::vector<String> ids;
  for (const int32_t id : plan.layerIds) {
    if (holds(id)) ids.push_back(std::to_string(id));
  }
  return Join(ids, ", ");
}

// Empty when nothing stands in the way.
String FindObstacle(const ReplicaRequest& request, const ReplicaPlan& plan) {
  // The first obstacle found is the one reported. Those of the data apply to all formats, the last
  // two only to JSON.
  const ZRNSyncRESTParameters& parameters = request.parameters;
  const String timeless = IdsWhere(plan, [&](int32_t id) { return LastEditOf(request.call.server, id) == 0; });
  if (!timeless.empty()) return Format("Last edit time not enabled for layers: %s.", timeless);
  // One address for all would hand one user's rows to the next.
  const String personal = IdsWhere(plan, [&](int32_t id) { return RowsDependOnCaller(request, id); });
  if (!personal.empty()) return Format("The rows depend on who asks for layers: %s.", personal);
  const String passing = IdsWhere(plan, [&](int32_t id) {
    return std::ranges::any_of(plan.description.datasets, [&](const ReplicaDataset& dataset) {
      // Looks at the prepared condition, so a clock read in the layer's own filter counts as much
      // as one in the client's.
      return dataset.layerId == id && ReadsClock(dataset.where);
    });
  });
  if (!passing.empty()) return Format("The rows depend on the time for layers: %s.", passing);
  if (!IsJSON(parameters.dataFormat)) return {};
  if (parameters.transportType == TransportType::Embedded) return "The document is part of the answer.";
  const bool hasCompanions = parameters.returnAttachmentsDataByUrl && plan.options.returnAttachments;
  return hasCompanions ? "The addresses of attachments do not last." : "";
}

// A map that has come to hide rows or fields must not be answered with a file from before, nor one server with that of
// another which shares its folder and its name.
String ContentOf(const GraphicOrvane& service, const ReplicaPlan& plan) {
  // The hash changes with the workspace, with the order of the datasets, and with the name,
  // condition or fields of any of them. WarningsIfCurrent then treats the stored file as out of
  // date.
  std::vector<String> choices = {service.data.workspace->GetPath()};
  for (const ReplicaDataset& dataset : plan.description.datasets) {
    choices.push_back(Format("%s\n%s\n%s", dataset.datasetName, dataset.where, Join(dataset.fields, ",")));
  }
  return Sha256Hex(Join(choices, "\n"));
}

}  // namespace

bool IsDurableRequest(const ReplicaRequest& request, const ReplicaPlan& plan) {
  if (!request.parameters.returnDurableUrl || !request.call.server.settings.enableDurableUrl) return false;
  const String obstacle = FindObstacle(request, plan);
  // An obstacle is no failure: it is traced, and the caller just learns that the output cannot be
  // durable.
  if (!obstacle.empty()) LogTrace(kExtractDurably, "Durable URL cannot be generated. %s", obstacle);
  return obstacle.empty();
}

Guid DurableOutput::Name() {
  // Works on a copy, as the request still needs its input. Without the async parameter, a request
  // that waits and one that does not share a file.
  const ComPtr<IJSONObject> input = ParseJSON(m_request.parameters.input->ToText());
  input->Remove(c_async);

  Md5 hash;
  hash.Update(Format("%s_%s", ServiceName(), input->ToText()));
  // Sets `m_name` along the way: 32 hex digits and the extension, for instance ".zip". The same
  // hash, returned as a Guid, goes into the name of the lock.
  m_name = Format("%s%s", hash.Hex(), ExtensionOf(m_request.parameters.dataFormat, m_plan.layerIds.size()));
  return hash.AsGuid();
}

void DurableOutput::Lock() {
  const GraphicOrvane& service = m_request.call.server;
  const ServerAndRestLogReporter& reporter = m_request.reporter;
  // Outside the cloud the files lie in a folder of the output directory, which has to exist before
  // the store is used.
  if (!IsCloudDeployment()) {
    if (Failed(Guarded([&] { CreateFolder(PathOf(service.map.outputDirectory) / kDurableFolder); }))) {
      Fail(reporter.RefuseWithCause(
          "Durable URL cannot be generated. Failed to create DurableUrl folder in output directory.", 500));
    }
    m_store = MakeFolderStore(PathOf(service.map.outputDirectory), {});
  } else if (Failed(GuardedOut(&m_store, [&] { return GetOutputStore(service); }))) {
    Fail(reporter.RefuseWithStatus(500, "Durable URL cannot be generated. Failed to get output store."));
  }
  // Calling Name here also sets `m_name`, which the messages below and Key depend on. The
  // workspace path keeps services on different data from blocking each other.
  const String lock = "durable:" + service.data.workspace->GetPath() + GuidText(Name());
  NoteShownRows(service);
  // Taken before the extraction reads any rows. If the moment is 1000 and someone edits at 1005
  // while the file is being made, the next request sees 1005 > 1000 and extracts again. A moment
  // taken afterwards would hide that edit.
  m_generated = TellGeneration(service.data.workspace);

  bool isTaken = false;
  // A lock that could not be asked for and one that another process holds are told apart, each
  // with its own message.
  if (Failed(GuardedOut(&isTaken, [&] { return m_lock.Take(lock, kLockMilliseconds); }))) {
    Fail(reporter.RefuseWithStatus(500, "Could not acquire lock for extract output file : '%s' for durable URL.",
                                   m_name));
  }
  if (!isTaken) {
    Fail(reporter.RefuseWithStatus(
        500, "Extract output file : '%s' is locked for extraction by another process requesting for durable URL.",
        m_name));
  }
  LogTrace(kExtractDurably, "Acquired a lock for extract output file : '%s' for durable URL.", m_name);
}

// No value means that the caller has to extract anew. A missing file, a side file that cannot be
// read and changed data all lead there, and none of them is an error.
std::optional<std::vector<String>> DurableOutput::WarningsIfCurrent() const {
  bool exists = false;
  ComPtr<IStream> stream;
  ComPtr<IJSONObject> side;
  if (!Readable(m_store->Exists(Key(), &exists)) || !exists ||
      !Readable(m_store->Open(SideFileKey(), false, stream.Out())) ||
      !Readable(Guarded([&] { side = ReadJSON(stream); }))) {
    return std::nullopt;
  }
  // Without a recorded moment, -1 makes the test below fail for each layer.
  const Moment generated = Member<int64_t>(side, kGenerated).value_or(-1);
  const auto isUnchanged = [&](int32_t id) {
    const Moment edited = LastEditOf(m_request.call.server, id);
    // With a file from 1000, a layer last edited at 900 is unchanged and one edited at 1001 is
    // not. A layer whose edit moment is 0, which stands for unknown, counts as changed.
    return edited > 0 && edited <= generated;
  };
  if (Member<String>(side, kContent) != ContentOf(m_request.call.server, m_plan) ||
      !std::ranges::all_of(m_plan.layerIds, isUnchanged)) {
    return std::nullopt;
  }
  // The warnings of the first extraction are given again with the stored file. They are split at
  // line breaks, so a warning that held one would come back as two.
  return Split(Member<String>(side, replica_keys::kWarnings).value_or(""), "\n");
}

String DurableOutput::Key() const { return Format("%s/%s", kDurableFolder, m_name); }

String DurableOutput::Replace(const path& file, std::span<const String> warnings, ResultFiles& files) {
  // The side file goes first and is written last. If the work stops in between, there is a file
  // without a side file, which WarningsIfCurrent does not accept, and old facts never vouch for
  // new content.
  ThrowIfFailed(m_store->Remove(SideFileKey()));
  String url = files.Deliver(file, Key());
  if (Failed(Guarded([&] { WriteSideFile(warnings); }))) {
    Fail(m_request.reporter.RefuseWithStatus(
        500, "Sidecar file creation failed for extract output file : '%s' for durable URL.", m_name));
  }
  return url;
}

void DurableOutput::WriteSideFile(std::span<const String> warnings) const {
  ComPtr<IStream> stream;
  ThrowIfFailed(m_store->Open(SideFileKey(), true, stream.Out()));
  JSONWriter writer(stream);
  writer.StartObject();
  // Writes the moment noted by Lock, not the present one, so that edits made during the extraction
  // count as later.
  writer.Write(kGenerated, m_generated);
  writer.Write(kContent, ContentOf(m_request.call.server, m_plan));
  writer.Write(replica_keys::kWarnings, Join(warnings, "\n"));
  writer.EndObject();
  writer.Finish();
  // The writer has finished by now, so the whole object is in the stream. A failed commit goes up
  // to Replace, which refuses the request.
  ThrowIfFailed(stream->Commit());
}

// Belongs after Replace has returned. Released earlier, the lock would let a second request remove
// or write the side file between the steps of the first.
void DurableOutput::Unlock() {
  m_lock.Release();
  LogTrace(kExtractDurably, "Released lock on extract output file : '%s' for durable URL.", m_name);
}

}  // namespace orvane
