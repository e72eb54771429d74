#include "layer/relations.h"

#include <algorithm>

#include "module/log.h"

namespace orvane {

HRESULT InitializeAttachmentInfo(GraphicFeatureLayer& layer) {
  LayerAttachments found;
  RETURN_IF_FAILED(layer.source.table->GetAttachments(found.manager.Out()));
  if (!found.manager) return S_OK;
  RETURN_IF_FAILED(found.manager->GetTable(found.table.Out(), nullptr));
  found.hasAttachments = true;
  found.tableHasGlobalId = found.table->Info()->globalId >= 0;
  found.relatedByGlobalId = found.manager->ByGlobalId();
  layer.attachments = std::move(found);
  return S_OK;
}

HRESULT InitializeRelateInfos(GraphicFeatureLayer& layer) {
  ComPtr<IRelateInfos> infos;
  RETURN_IF_FAILED(layer.source.mapLayer->GetRelateInfos(infos.Out()));
  if (!infos) return S_OK;
  for (IRelateInfo* info : infos->Value()) layer.relations.push_back(info->Value());
  return S_OK;
}

const RelateInfo* FindRelateInfo(const GraphicFeatureLayer& layer, int32_t relationshipId) {
  const auto found = std::ranges::find(layer.relations, relationshipId, &RelateInfo::id);
  return found == layer.relations.end() ? nullptr : &*found;
}

}  // namespace orvane
