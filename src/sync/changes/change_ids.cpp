#include "sync/changes/change_ids.h"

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

constexpr std::pair<const char*, const char*> kCompareFieldKeys[] = {
    {"fields", "fieldUpdates"}, {"transformFields", "transformUpdates"}, {"assetsFields", "assetUpdates"}};

// Published fields only: that a hidden one has changed is no more the client's business than its value.
HRESULT ReadCompareFields(IJSONObject* fieldsToCompare, const GraphicFeatureLayer& layer, CompareFieldMap* groups) {
  for (const auto& [member, key] : kCompareFieldKeys) {
    const auto names = Member<ComPtr<IJSONArray>>(fieldsToCompare, member).value_or(nullptr);
    for (int32_t i = 0; names && i < names->Count(); ++i) {
      String name;
      if (names->Get(i, &name) != S_OK) continue;
      const int position = layer.fields.published.Find(name);
      if (position < 0) return Refuse(E_INVALIDARG, Format("Field '%s' of '%s' is unknown.", name, member));
      (*groups)[key].insert(layer.fields.published[position].name);
    }
  }
  return S_OK;
}

HRESULT GetChangesIds(const GraphicFeatureLayer& layer, const ZRNSyncRESTParameters& parameters,
                      const LayerGenerationRange& range, ChangedIds* changes) {
  constexpr char kMethod[] = "GraphicOrvane::GetChangesIds";
  PreparedQuery prepared;
  RETURN_IF_FAILED(PrepareChanges(layer, parameters, nullptr, &prepared));
  DifferenceRequest request{.from = range.fromGen,
                            .to = range.toGen,
                            .filter = prepared.isRestricted ? prepared.filter.Get() : nullptr,
                            .returnGeometryUpdates = parameters.returnHasGeometryUpdates};
  RETURN_IF_FAILED(ReadCompareFields(parameters.fieldsToCompare, layer, &request.fieldGroups));
  const String& dataset = prepared.table->Name();
  const TimedLine timer(kLogSummary, kMethod, LogCode::Detail,
                        "IVersionedTableImplPtr::ArchiveDifferences(..) for dataset %s .", dataset);
  if (const HRESULT read = GetIdDifferences(prepared.table, request, changes); Failed(read)) {
    return Logged(read, kMethod, "IVersionedTableImplPtr::GetIdDifferences(..) for dataset %s failed.", dataset);
  }
  return S_OK;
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
  if (parameters.returnInserts) WriteIds(gAdds, changes.insertedIds, writer);
  if (parameters.returnUpdates) WriteIds(gUpdates, changes.updatedIds, writer);
  if (parameters.returnDeletes) WriteIds(c_deletes, changes.deletedIds, writer);
  writer.EndObject();
  if (parameters.returnHasGeometryUpdates && !changes.updatedIds.empty()) {
    writer.Write("hasGeometryUpdates", changes.hasGeometryUpdates);
  }
  for (const auto& [key, ids] : changes.fieldGroupUpdates) WriteIds(key, ids, writer);
  writer.EndObject();
}

}  // namespace

HRESULT ExtractChangesIDs(const GraphicOrvane& service, const ZRNSyncRESTParameters& parameters,
                          std::span<const LayerGenerationRange> ranges, JSONWriter& answer) {
  answer.StartObject();
  WriteLayerServerGens(ranges, answer);
  answer.StartArray(kEdits);
  for (const LayerGenerationRange& range : ranges) {
    ChangedIds changes;
    RETURN_IF_FAILED(GetChangesIds(*service.layers.GetLayer(range.layerId), parameters, range, &changes));
    WriteChanges(range.layerId, parameters, changes, answer);
  }
  answer.EndArray();
  answer.EndObject();
  return S_OK;
}

}  // namespace orvane
