/*
 * Copies what a layer's table and map layer tell of attachments and relationships into the layer,
 * and finds a relationship by its id once InitializeRelateInfos has filled the list.
 */
#include "layer/relations.h"

#include <algorithm>

#include "module/log.h"

namespace orvane {

void InitializeAttachmentInfo(GraphicFeatureLayer& layer) {
  LayerAttachments found;
  found.manager = layer.source.table->GetAttachments();
  // Without a manager the layer's attachments stay untouched.
  if (!found.manager) return;
  found.table = found.manager->GetTable();
  found.hasAttachments = true;
  found.tableHasGlobalId = found.table->Info()->globalId >= 0;
  found.relatedByGlobalId = found.manager->ByGlobalId();
  layer.attachments = std::move(found);
}

void InitializeRelateInfos(GraphicFeatureLayer& layer) {
  const ComPtr<IRelateInfos> infos = layer.source.mapLayer->GetRelateInfos();
  if (!infos) return;
  for (IRelateInfo* info : infos->Value()) layer.relations.push_back(info->Value());
}

const RelateInfo* FindRelateInfo(const GraphicFeatureLayer& layer, int32_t relationshipId) {
  const auto found = std::ranges::find(layer.relations, relationshipId, &RelateInfo::id);
  // The pointer leads into layer.relations and is lost when that list grows.
  return found == layer.relations.end() ? nullptr : &*found;
}

}  // namespace orvane
