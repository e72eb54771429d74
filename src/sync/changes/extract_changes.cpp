/*
 * Answers an extractChanges request, from its parameters to the finished document. FindFault first
 * refuses combinations that cannot be answered, and the readers after it rely on that: they use
 * the parameters it requires without testing them again. One range per layer is then read, either
 * from a common pair of moments or from a generation for each layer, and settled before any change
 * is looked up. Depending on returnIdsOnly, the ranges go to ExtractChangesIDs or ExtractChanges.
 * Unless the service is in process, requests for rows, and those with async=true, are handed to
 * ProcessAsyncOperation before any range is read.
 */
#include <algorithm>

#include "query/layer_ids.h"
#include "request/answers.h"
#include "rest/jobs.h"
#include "service/graphic_orvane.h"
#include "sync/changes/change_ids.h"
#include "sync/changes/changed_rows.h"
#include "sync/handlers.h"
#include "sync/keys.h"
#include "sync/sync_permissions.h"

namespace orvane {
namespace {

using Reporter = ServerAndRestLogReporter;
using Ranges = std::vector<LayerGenerationRange>;

constexpr char kUnreadableMoments[] = "Failed to read moments from 'serverGens' parameter.";

// A missing parameter counts like an empty array, so an empty serverGens leaves the request to
// layerServerGens.
int32_t CountServerGens(const ZRNSyncRESTParameters& parameters) {
  return parameters.serverGens ? parameters.serverGens->Count() : 0;
}

// True for a query that would leave out rows or fields. An entry with none of these members does
// no harm and is let through.
bool NarrowsItsLayer(IJSONObject* query) {
  return IsGiven(query, "where") || IsGiven(query, c_fields) ||
         EqualNoCase(Member<String>(query, "queryOption").value_or(""), "none");
}

// Null when nothing is wrong.
const char* FindFault(const ZRNSyncRESTParameters& p, bool inProcess) {
  // The checks run from top to bottom and the first fault is the one reported. Several later ones
  // depend on `moments`, so the conflict between the two kinds of generations is settled first.
  const int32_t moments = CountServerGens(p);
  if (moments > 0 && p.layerServerGens) {
    return "Invalid request. 'extractChanges' cannot include both 'serverGens' and 'layerServerGens' parameters.";
  }
  if (moments > 2) {
    return "Invalid 'serverGens' parameter. 'serverGens' accepts generation range in the form of [fromMoment, "
           "toMoment].";
  }
  // Each moment is tried here so that ReadCommonRange can read them without looking at the
  // results.
  for (int32_t i = 0; i < moments; ++i) {
    if (Moment moment = 0; !p.serverGens->Get(i, &moment)) return kUnreadableMoments;
  }
  // Only requests without serverGens must name their layers; with it, a missing list means all
  // data layers of the service.
  if (moments == 0 && !p.layers) return "The 'layers' field is required";
  if (moments == 0 && !p.layerServerGens) return "The 'layerServerGens' field is required";
  if (p.returnExtentOnly) {
    return "Only 'returnExtentOnly=false' is currently supported for the 'extractChanges' operation.";
  }
  // The service's description offers neither. Passed over, they would have it tell more than was asked for.
  if (IsGiven(p.input, c_geometry)) return "'geometry' is not supported for the 'extractChanges' operation.";
  if (std::ranges::any_of(p.layerQueries, [](const auto& entry) { return NarrowsItsLayer(entry.second); })) {
    return "'layerQueries' is not supported for the 'extractChanges' operation.";
  }
  if (!p.returnUpdates && p.returnHasGeometryUpdates) {
    return "returnUpdates=false and returnHasGeometryUpdates=true is incompatible.";
  }
  if (!p.returnUpdates && p.fieldsToCompare) return "returnUpdates=false and fieldsToCompare is incompatible.";
  // Rows would go to a job in any case, so a request that insists on an answer at once is refused
  // rather than answered in another way than it asked.
  if (!inProcess && !p.returnIdsOnly && p.async == false) {
    return "Unable to extract changes. Extract changes with async=false is only supported with returnIdsOnly=true.";
  }
  return nullptr;
}

// The same range for every layer. [100] gives from 100 and to -1, which SettleRanges turns into
// now, with upperMomentGiven false; [100, 250] keeps 250 and sets it. An empty list of layers
// counts as none named.
Ranges ReadCommonRange(const GraphicOrvane& service, const ZRNSyncRESTParameters& parameters) {
  Moment from = -1, to = -1;
  parameters.serverGens->Get(0, &from);
  parameters.serverGens->Get(1, &to);
  Ranges ranges;
  const bool namesLayers = parameters.layers && !parameters.layers->empty();
  for (const int32_t id : namesLayers ? *parameters.layers : GetDataObjectLayerIds(service)) {
    ranges.push_back({id, from, to, to > 0});
  }
  return ranges;
}

// Needs both `layers` and `layerServerGens`, which FindFault has made sure of when there are no
// serverGens. The two must name the same layers, or the request fails. The ranges have no upper
// moment, so SettleRanges ends them at now.
Ranges ReadLayerRanges(const Reporter& reporter, const ZRNSyncRESTParameters& parameters) {
  std::map<int32_t, Moment> given;
  for (int32_t i = 0; i < parameters.layerServerGens->Count(); ++i) {
    ComPtr<IJSONObject> entry;
    parameters.layerServerGens->Get(i, &entry);
    const auto id = Member<int32_t>(entry, c_id);
    const auto generation = Member<int64_t>(entry, replica_keys::kServerGen);
    if (!id || !generation) Fail(RefuseParameter(E_INVALIDARG, replica_keys::kLayerServerGens));
    if (std::ranges::count(*parameters.layers, *id) == 0) {
      Fail(reporter.RefuseWithStatus(500, "serverGen specified for layer %ld that is not in the layer list.", *id));
    }
    // If a layer is given twice, its last generation counts.
    given[*id] = *generation;
  }
  Ranges ranges;
  for (const int32_t id : *parameters.layers) {
    if (!given.contains(id)) Fail(reporter.RefuseWithStatus(500, "serverGen not specified for layer %ld .", id));
    // The ranges follow the order of `layers`, each layer once: layers [2, 0, 2] with generations
    // 50 for 2 and 70 for 0 give {2, 50} and {0, 70}.
    if (std::ranges::count(ranges, id, &LayerGenerationRange::layerId) == 0) ranges.push_back({id, given[id]});
  }
  return ranges;
}

}  // namespace

void HandleREST_ExtractChanges(ServiceCall& call) {
  const Reporter reporter(call, "GraphicOrvane::HandleREST_ExtractChanges");
  GraphicOrvane& service = call.server;
  ZRNSyncRESTParameters parameters;
  parameters.ReadParameters(kExtractChangesParameters, call.request.input);
  CheckServiceTimeReference(reporter, service, parameters.timeReferenceUnknownClient);
  if (const char* fault = FindFault(parameters, service.inProcess)) Fail(reporter.RefuseWithText(400, fault));
  // This comes after FindFault, so that a faulty request is refused at once and does not become a
  // job that fails later.
  if (!service.inProcess && (!parameters.returnIdsOnly || parameters.async == true)) {
    return ThrowIfFailed(ProcessAsyncOperation(call));
  }

  // A single moment in serverGens is enough to choose the common range; FindFault has refused
  // requests that also bring layerServerGens.
  const Ranges ranges = SettleRanges(service, CountServerGens(parameters) > 0 ? ReadCommonRange(service, parameters)
                                                                              : ReadLayerRanges(reporter, parameters));
  JSONWriter answer;
  if (parameters.returnIdsOnly) {
    ExtractChangesIDs(service, parameters, ranges, answer);
  } else {
    ExtractChanges(service, parameters, ranges, answer);
  }
  AnswerDocument(call.response, answer);
}

}  // namespace orvane
