#include "sibling/edit_rules.h"

#include "base/caller.h"
#include "geodatabase/cursor.h"
#include "geodatabase/edits.h"
#include "map/row_access.h"
#include "service/graphic_orvane.h"
#include "sibling/visible_rows.h"

namespace orvane {
namespace {

// `rows` is null when there are none.
void RefuseOthersRows(const GraphicFeatureLayer& layer, ICursor* rows) {
  if (!rows) return;
  while (const ComPtr<IRow> row = rows->NextRow()) {
    const int creator = row->GetFields().Find(layer.tracking.editorTrackingInfo.creator);
    if (!MayAccess(row, CurrentCaller().user, creator))
      Fail(E_ACCESSDENIED, Format("This would edit a row of %s that is another user's.", layer.name));
  }
}

void RefuseEditsInLayer(const GraphicFeatureLayer& layer, ITable& table) {
  const RowAccess update = GetRowAccess(layer.source.mapLayer, CurrentCaller(), Access::Update);
  const RowAccess remove = GetRowAccess(layer.source.mapLayer, CurrentCaller(), Access::Delete);
  if (!update.ownership.empty()) RefuseOthersRows(layer, GetEditedRows(table, Change::Update).original);
  if (!remove.ownership.empty()) RefuseOthersRows(layer, GetEditedRows(table, Change::Delete).original);
}

}  // namespace

const GraphicFeatureLayer* FindServedLayer(IMapServer* map, int32_t layerId) {
  // The rules of a service that cannot be queried hold all the same.
  const ComPtr<IUnknown> extension = FindFeatureService(map, false);
  const auto* service = dynamic_cast<const GraphicOrvane*>(extension.Get());
  return service ? service->layers.GetLayer(layerId) : nullptr;
}

void RefuseHiddenField(const SiblingServer& server, std::string_view className, std::string_view field) {
  bool isHidden = false;
  for (const int32_t layerId : server.Tables().LayerIdsOf(className)) {
    const LayerView view = OpenLayerView(server.Map(), layerId, {}, -1);
    if (view.published.Find(field) >= 0) return;
    isHidden = view.table->Info()->fields.Find(field) >= 0;
  }
  if (isHidden) Fail(E_NO_SUCH_FIELD, Format("The field '%s' is not published.", field));
}

void RefuseHiddenValues(const SiblingServer& server, std::string_view className, IPropertySet* values) {
  for (int32_t i = 0; values && i < values->Count(); ++i) {
    String field;
    ThrowIfFailed(values->GetAt(i, &field, nullptr));
    RefuseHiddenField(server, className, field);
  }
}

void RefuseEditsOfOthersRows(const SiblingServer& server, IVersion* version) {
  if (CurrentCaller().isOwner) return;
  const std::vector<ComPtr<IDataset>> edited = version->GetEditedDatasets();
  for (const ComPtr<IDataset>& dataset : edited) {
    const auto table = query<ITable>(dataset);
    for (const int32_t layerId : server.Tables().LayerIdsOf(dataset->Name())) {
      const GraphicFeatureLayer* layer = FindServedLayer(server.Map(), layerId);
      if (layer && table) RefuseEditsInLayer(*layer, *table);
    }
  }
}

}  // namespace orvane
