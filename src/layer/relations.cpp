#include "layer/relations.h"

#include <algorithm>

#include "module/log.h"

namespace orvane {

void InitializeAttachmentInfo(GraphicFeatureLayer& layer) {
  LayerAttachments found;
  ThrowIfFailed(layer.source.table->GetAttachments(found.manager.Out()));
  if (!found.manager) return;
  ThrowIfFailed(found.manager->GetTable(found.table.Out(), nullptr));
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
  return found == layer.relations.end() ? nullptr : &*found;
}

}  // namespace orvane
