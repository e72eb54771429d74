/*
 * Answers which rows of each layer changed between two generations, by object id and without the
 * rows themselves. ExtractChangesIDs checks the requested fields against all the layers, then
 * takes one layer at a time: GetChangesIds reads the differences and WriteChanges puts them out.
 * The fields to compare pass through ForEachCompareField both for the check and for the grouping,
 * so the two read the request alike.
 */
#include "sync/changes/change_ids.h"

#include <algorithm>

#include "com/work.h"
#include "json/vocabulary.h"
#include "layer/differences.h"
#include "module/log.h"
#include "service/graphic_orvane.h"
#include "sync/keys.h"

namespace orvane {
namespace {

using namespace replica_keys;

// Field names by the key under which the updates that changed them are answered.
using CompareFieldMap = std::map<String, std::set<String>>;

// Each pair holds the member of the request and the key of the answer: fields listed under
// "assetsFields" are answered under "assetUpdates".
constexpr std::pair<const char*, const char*> kCompareFieldKeys[] = {
    {"fields", "fieldUpdates"}, {"transformFields", "transformUpdates"}, {"assetsFields", "assetUpdates"}};

void ForEachCompareField(IJSONObject* fieldsToCompare,
                         const Work<void(const char* member, const char* key, const String& name)>& visit) {
  // Comparing fields is optional; without the object nothing is checked and no groups arise.
  if (!fieldsToCompare) return;
  for (const auto& [member, key] : kCompareFieldKeys) {
    std::vector<String> names;
    TakeOrRefuse(fieldsToCompare, member, &names);
    for (const String& name : names) visit(member, key, name);
  }
}

// Published fields only: that a hidden one has changed is no more the client's business than its value.
CompareFieldMap CompareFieldsOf(const GraphicFeatureLayer& layer, IJSONObject* fieldsToCompare) {
  CompareFieldMap groups;
  ForEachCompareField(fieldsToCompare, [&](const char*, const char* key, const String& name) {
    // Made before the lookup, so a key keeps its group, though an empty one, when this layer
    // publishes none of its fields.
    std::set<String>& names = groups[key];
    const int position = layer.fields.published.Find(name);
    // Takes the layer's own spelling of the name, and the set drops a field that was listed twice.
    if (position >= 0) names.insert(layer.fields.published[position].name);
  });
  return groups;
}

// One of the layers must have it.
void CheckCompareFields(const GraphicOrvane& service, std::span<const LayerGenerationRange> ranges,
                        IJSONObject* fieldsToCompare) {
  ForEachCompareField(fieldsToCompare, [&](const char* member, const char*, const String& name) {
    const auto hasIt = [&](const LayerGenerationRange& range) {
      return service.layers.GetLayer(range.layerId)->fields.published.Find(name) >= 0;
    };
    // A field that only one of the layers publishes is accepted, and CompareFieldsOf skips it for
    // the others. With no ranges, none_of is true and any field is refused.
    if (std::ranges::none_of(ranges, hasIt)) {
      Fail(E_INVALIDARG, Format("Field '%s' of '%s' is unknown.", name, member));
    }
  });
}

ChangedIds GetChangesIds(const GraphicFeatureLayer& layer, const ZRNSyncRESTParameters& parameters,
                         const LayerGenerationRange& range) {
  constexpr char kGetChangesIds[] = "GraphicOrvane::GetChangesIds";
  const PreparedQuery prepared = PrepareChanges(layer, parameters, range, nullptr);
  DifferenceRequest request{.from = range.fromGen,
                            .to = range.toGen,
                            .filter = prepared.isRestricted ? prepared.filter.Get() : nullptr,
                            .returnGeometryUpdates = parameters.returnHasGeometryUpdates,
                            .fieldGroups = CompareFieldsOf(layer, parameters.fieldsToCompare)};
  const String& dataset = prepared.table->Name();
  const TimedLine timer(kLogSummary, kGetChangesIds, LogCode::Detail,
                        "IVersionedTableImplPtr::ArchiveDifferences(..) for dataset %s .", dataset);
  ChangedIds changes;
  // Turns an exception into a code, so that the failure can be logged with the name of the dataset
  // before it is thrown on.
  const HRESULT read = GuardedOut(&changes, [&] { return GetIdDifferences(prepared.table, request); });
  if (Failed(read)) {
    Fail(Logged(read, kGetChangesIds, "IVersionedTableImplPtr::GetIdDifferences(..) for dataset %s failed.", dataset));
  }
  return changes;
}

void WriteIds(const JSONName& key, std::span<const int64_t> ids, JSONWriter& writer) {
  writer.StartArray(key);
  for (const int64_t id : ids) writer.Write({}, id);
  writer.EndArray();
}

void WriteChanges(int32_t layerId, const ZRNSyncRESTParameters& parameters, const ChangedIds& changes,
                  JSONWriter& writer) {
  writer.StartObject();
  writer.Write(c_id, layerId);
  writer.StartObject(c_objectIds);
  // A kind that was not asked for is left out, while one that was asked for without changes gives
  // an empty array. With only returnInserts set and rows 4 and 9 inserted, the object holds c_adds
  // with [4, 9] and nothing else.
  if (parameters.returnInserts) WriteIds(c_adds, changes.insertedIds, writer);
  if (parameters.returnUpdates) WriteIds(c_updates, changes.updatedIds, writer);
  if (parameters.returnDeletes) WriteIds(c_deletes, changes.deletedIds, writer);
  writer.EndObject();
  // Depends on the updates that were found, not on returnUpdates, so it can appear without the
  // list of updated ids.
  if (parameters.returnHasGeometryUpdates && !changes.updatedIds.empty()) {
    writer.Write("hasGeometryUpdates", changes.hasGeometryUpdates);
  }
  // Written after c_objectIds is closed, so these arrays stand beside it in the layer's object.
  for (const auto& [key, ids] : changes.fieldGroupUpdates) WriteIds(key, ids, writer);
  writer.EndObject();
}

}  // namespace

void ExtractChangesIDs(const GraphicOrvane& service, const ZRNSyncRESTParameters& parameters,
                       std::span<const LayerGenerationRange> ranges, JSONWriter& answer) {
  // Comes before the first write, so a refused field leaves the answer untouched.
  CheckCompareFields(service, ranges, parameters.fieldsToCompare);
  answer.StartObject();
  WriteLayerServerGens(ranges, answer);
  answer.StartArray(kEdits);
  for (const LayerGenerationRange& range : ranges) {
    // Dereferenced unchecked, here as in CheckCompareFields, so the ranges must name layers that
    // the service has.
    const GraphicFeatureLayer& layer = *service.layers.GetLayer(range.layerId);
    // Each range gets its object, even when nothing in the layer has changed.
    WriteChanges(range.layerId, parameters, GetChangesIds(layer, parameters, range), answer);
  }
  answer.EndArray();
  answer.EndObject();
}

}  // namespace orvane
