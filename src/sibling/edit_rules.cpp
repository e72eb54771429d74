#include "sibling/edit_rules.h"

#include "base/caller.h"
#include "base/errors.h"
#include "geodatabase/cursor.h"
#include "geodatabase/edits.h"
#include "map/row_access.h"
#include "service/graphic_orvane.h"
#include "sibling/visible_rows.h"

namespace orvane {
namespace {

// `rows` is null when there are none.
HRESULT RefuseOthersRows(const GraphicFeatureLayer& layer, ICursor* rows) {
  if (!rows) return S_OK;
  ComPtr<IRow> row;
  HRESULT read = S_OK;
  while ((read = rows->Next(row.Out())) == S_OK) {
    const int creator = row->GetFields().Find(layer.tracking.editorTrackingInfo.creator);
    bool isOwn = false;
    RETURN_IF_FAILED(MayAccess(row, CurrentCaller().user, creator, &isOwn));
    if (!isOwn)
      return Refuse(E_ACCESSDENIED, Format("This would edit a row of %s that is another user's.", layer.name));
  }
  return Failed(read) ? read : S_OK;
}

HRESULT RefuseEditsInLayer(const GraphicFeatureLayer& layer, IEditedDataset* edits) {
  RowAccess update, remove;
  RETURN_IF_FAILED(GetRowAccess(layer.source.mapLayer, CurrentCaller(), Access::Update, &update));
  RETURN_IF_FAILED(GetRowAccess(layer.source.mapLayer, CurrentCaller(), Access::Delete, &remove));
  ComPtr<ICursor> updated, current, deleted;
  if (!update.ownership.empty()) RETURN_IF_FAILED(edits->GetUpdated(updated.Out(), current.Out()));
  if (!remove.ownership.empty()) RETURN_IF_FAILED(edits->GetDeleted(deleted.Out()));
  RETURN_IF_FAILED(RefuseOthersRows(layer, updated));
  return RefuseOthersRows(layer, deleted);
}

}  // namespace

HRESULT FindServedLayer(IMapServer* map, int32_t layerId, const GraphicFeatureLayer** layer) {
  ComPtr<IUnknown> extension;
  const HRESULT found = FindFeatureService(map, extension.Out());
  if (Failed(found) && !extension) return found;
  // The rules of a service that cannot be queried hold all the same.
  if (Failed(found)) ClearErrorInfo();
  const auto* service = dynamic_cast<const GraphicOrvane*>(extension.Get());
  *layer = service ? service->layers.GetLayer(layerId) : nullptr;
  return S_OK;
}

HRESULT RefuseHiddenField(const SiblingServer& server, std::string_view className, std::string_view field) {
  bool isHidden = false;
  for (const int32_t layerId : server.Tables().LayerIdsOf(className)) {
    LayerView view;
    RETURN_IF_FAILED(OpenLayerView(server.Map(), layerId, {}, -1, &view));
    if (view.published.Find(field) >= 0) return S_OK;
    isHidden = view.table->Info()->fields.Find(field) >= 0;
  }
  return isHidden ? Refuse(E_NO_SUCH_FIELD, Format("The field '%s' is not published.", field)) : S_OK;
}

HRESULT RefuseHiddenValues(const SiblingServer& server, std::string_view className, IPropertySet* values) {
  for (int32_t i = 0; values && i < values->Count(); ++i) {
    String field;
    RETURN_IF_FAILED(values->GetAt(i, &field, nullptr));
    RETURN_IF_FAILED(RefuseHiddenField(server, className, field));
  }
  return S_OK;
}

HRESULT RefuseEditsOfOthersRows(const SiblingServer& server, IVersion* version) {
  if (CurrentCaller().isOwner) return S_OK;
  std::vector<ComPtr<IDataset>> edited;
  RETURN_IF_FAILED(version->GetEditedDatasets(&edited));
  for (const ComPtr<IDataset>& dataset : edited) {
    const auto edits = query<IEditedDataset>(dataset);
    for (const int32_t layerId : server.Tables().LayerIdsOf(dataset->Name())) {
      const GraphicFeatureLayer* layer = nullptr;
      RETURN_IF_FAILED(FindServedLayer(server.Map(), layerId, &layer));
      if (layer && edits) RETURN_IF_FAILED(RefuseEditsInLayer(*layer, edits));
    }
  }
  return S_OK;
}

}  // namespace orvane
