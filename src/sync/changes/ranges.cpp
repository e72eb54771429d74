/*
 * Turns the ranges that clients ask for into ranges that history can tell, and refuses the others.
 * SettleRanges fixes one present moment for all layers and has each range checked against the
 * layer's table, the workspace and the rows that the service shows. PrepareChanges comes later,
 * layer by layer, and adds the check that needs the table in the request's version.
 * WriteLayerServerGens gives the client the settled ends to go on from.
 */
#include "sync/changes/ranges.h"

#include "base/caller.h"
#include "geodatabase/told.h"
#include "geodatabase/workspace.h"
#include "host/generations.h"
#include "layer/versioning.h"
#include "module/log.h"
#include "request/refusals.h"
#include "rest/lookup.h"
#include "service/graphic_orvane.h"
#include "service/shown_rows.h"
#include "sync/keys.h"

namespace orvane {
namespace {

// Expects toGen to have been settled already. A fromGen equal to historySince or to now passes;
// the latter gives an empty range.
void CheckRange(const GraphicFeatureLayer& layer, const LayerGenerationRange& range, Moment shownSince, Moment now) {
  const TableInfoPtr info = layer.source.table->Info();
  if (!RecordsEditMoments(info->registration)) {
    LogMessage(kLogFailure, "GraphicOrvane::ExtractChanges", LogCode::ChangesNotSupported, Msg::ChangesNotSupported);
    FailWithDetail(Refuse(E_NOTIMPL, MessageFormat(Msg::ChangesNotSupported)),
                   Format("%s needs \"history\" in a plan.", layer.DataSourceTypeAndName()));
  }
  if (range.fromGen < info->historySince) {
    Fail(RefuseRequest(E_HISTORY_MISSING,
                       Format("The history of layer %d begins with the generation %d.", layer.id, info->historySince)));
  }
  if (range.fromGen > now) {
    Fail(RefuseRequest(E_HISTORY_MISSING, Format("The generation of layer %d lies in the future.", layer.id)));
  }
  // If both reasons hold, the gap is the one named.
  const bool isInGap = IsInGap(layer.source.workspace, range.fromGen);
  if (isInGap || range.fromGen < shownSince) {
    const char* const reason = isInGap
                                   ? "The server's data was replaced by a backup that does not know the generation %d."
                                   : "Since the generation %d the service has come to show other rows.";
    Fail(RefuseRequest(E_HISTORY_MISSING, Format(reason, range.fromGen) + Format(" Query layer %d anew.", layer.id)));
  }
  // As fromGen is not after now here, this only meets a second moment given by the client, such as
  // [200, 150].
  if (range.toGen < range.fromGen) Fail(E_INVALIDARG, "The first moment lies after the second.");
}

}  // namespace

std::vector<LayerGenerationRange> SettleRanges(const GraphicOrvane& service, std::vector<LayerGenerationRange> ranges) {
  // Must come first, as the loop below dereferences the layer of every range that is left.
  std::erase_if(ranges, [&](const LayerGenerationRange& range) { return !FindDataTable(service, range.layerId); });
  std::map<int32_t, Moment> shownSince = NoteShownRows(service);
  const Moment now = TellGeneration(service.data.workspace);
  for (LayerGenerationRange& range : ranges) {
    // With now at 500, a toGen of -1 or 900 becomes 500, and 300 stays.
    if (range.toGen <= 0 || range.toGen > now) range.toGen = now;
    // A layer without an entry in shownSince gets 0 from the map, which refuses no generation from
    // 0 on.
    CheckRange(*service.layers.GetLayer(range.layerId), range, shownSince[range.layerId], now);
  }
  return ranges;
}

PreparedQuery PrepareChanges(const GraphicFeatureLayer& layer, const ZRNSyncRESTParameters& parameters,
                             const LayerGenerationRange& range, ISpatialReference* outputReference) {
  LayerQuery query;
  query.gdbVersion = parameters.gdbVersion;
  query.userName = CurrentCaller().user;
  query.filter.outputReference = outputReference;
  PreparedQuery prepared = PrepareQuery(layer, query, {.needsCriteria = false, .isLasting = true});
  // Whether edits were rewritten depends on the version, so this can only be asked once the query
  // has opened the table in it.
  if (IsRewritten(prepared.table, range.fromGen)) {
    Fail(RefuseRequest(
        E_HISTORY_MISSING,
        Format("The version has undone or continued edits that the generation %d knows. Query layer %d anew.",
               range.fromGen, layer.id)));
  }
  return prepared;
}

void WriteLayerServerGens(std::span<const LayerGenerationRange> ranges, JSONWriter& writer) {
  writer.StartArray(replica_keys::kLayerServerGens);
  for (const LayerGenerationRange& range : ranges) {
    writer.StartObject();
    writer.Write(c_id, range.layerId);
    // The end of this range is the start of the next: after 100 to 500 the client sends 500 and
    // gets what came later.
    writer.Write(replica_keys::kServerGen, range.toGen);
    writer.EndObject();
  }
  writer.EndArray();
}

}  // namespace orvane
