/*
 * Leads from the id text in a request's path to a layer of the service, or to a refusal.
 * GetDataTable for a call reads the id and passes it to the overload for a number, which searches
 * with FindDataTable and fails if nothing is found.
 */
#include "rest/lookup.h"

#include <charconv>
#include <set>

#include "geodatabase/following.h"
#include "geodatabase/table.h"
#include "module/results.h"
#include "rest/errors.h"
#include "service/graphic_orvane.h"

namespace orvane {
namespace {

template <class Integer>
std::optional<Integer> ReadLeading(std::string_view text) {
  text = Trim(text);
  // std::from_chars takes a minus but no plus, so "+7" loses its plus and gives 7. "+-7" keeps it
  // and is no number.
  if (text.starts_with('+') && !text.starts_with("+-")) text.remove_prefix(1);
  Integer number = 0;
  if (std::from_chars(text.data(), text.data() + text.size(), number).ec != std::errc()) return std::nullopt;
  return number;
}

}  // namespace

std::optional<int32_t> StringToLong(std::string_view text) { return ReadLeading<int32_t>(text); }

std::optional<int64_t> StringToInt64(std::string_view text) { return ReadLeading<int64_t>(text); }

GraphicFeatureLayer* FindDataTable(const GraphicOrvane& service, int32_t id) {
  GraphicFeatureLayer* layer = service.layers.GetLayer(id);
  IWorkspace* const workspace = service.data.workspace;
  if (layer) {
    workspace->CheckIsWhole(layer->source.mapLayer->GetSourceName());
  } else if (workspace) {
    // An unknown id has no source name to check, so the whole workspace is checked before null is
    // returned.
    CheckAllIsWhole(workspace);
  }
  return layer;
}

GraphicFeatureLayer& GetDataTable(ServiceCall& call) {
  const std::optional<int32_t> id = StringToLong(ResourceId(call, "layers"));
  if (!id) Fail(E_INVALID_RESOURCE_ID);
  return GetDataTable(call.server, *id, "GraphicOrvane::GetDataTable");
}

GraphicFeatureLayer& GetDataTable(const GraphicOrvane& service, int32_t id, std::string_view method) {
  GraphicFeatureLayer* layer = FindDataTable(service, id);
  if (!layer) Fail(RefuseLayerId(service, id, method));
  return *layer;
}

bool HasLayersSharingDataset(const GraphicOrvane& service, std::span<const int32_t> layerIds) {
  std::set<String> names;
  // The set drops repeated names: tables A, B, A give 2 names for 3 ids, so the answer is true.
  for (const int32_t id : layerIds) names.insert(service.layers.GetLayer(id)->source.table->Name());
  return names.size() < layerIds.size();
}

}  // namespace orvane
