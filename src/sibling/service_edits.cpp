#include "sibling/service_edits.h"

#include "geodatabase/cursor.h"
#include "geodatabase/edits.h"
#include "geodatabase/table.h"
#include "json/vocabulary.h"
#include "rest/interfaces.h"
#include "service/edit_events.h"
#include "sibling/visible_rows.h"

namespace orvane {
namespace {

bool HasHistory(IDataset* dataset) {
  const auto table = query<ITable>(dataset);
  return table && table->Info()->registration != Registration::NotVersioned;
}

// S_FALSE when they are not all there.
HRESULT ListEdits(IOrvaneReturnServiceEdits* service, IVersion* version, bool inSourceReference, IJSONArray* list) {
  std::vector<ComPtr<IDataset>> edited, published;
  int32_t budget = 0;
  RETURN_IF_FAILED(version->GetEditedDatasets(&edited));
  if (const HRESULT filtered = service->FilterEditedDatasets(edited, &published); filtered != S_OK) return filtered;
  RETURN_IF_FAILED(service->GetMaxRecordCount(&budget));
  for (const ComPtr<IDataset>& dataset : published) {
    if (!HasHistory(dataset)) return S_FALSE;
    int32_t id = -1;
    bool exceeded = false;
    ComPtr<ISpatialReference> reference;
    ComPtr<IJSONObject> features, ofLayer;
    RETURN_IF_FAILED(service->GetLayerIdOfDataset(dataset, &id));
    if (inSourceReference) RETURN_IF_FAILED(dataset->GetSpatialReference(reference.Out()));
    RETURN_IF_FAILED(service->GetEditedFeatures(dataset, reference, &budget, &exceeded, features.Out()));
    if (exceeded) return S_FALSE;
    if (!features) continue;
    RETURN_IF_FAILED(list->AddObject(ofLayer.Out()));
    ofLayer->Put(c_id, id);
    ofLayer->Put(c_editedFeatures, features);
  }
  return S_OK;
}

HRESULT CollectEvents(const SiblingServer& server, IVersion* version, WebhookEditEvents* events) {
  std::vector<ComPtr<IDataset>> edited;
  RETURN_IF_FAILED(version->GetEditedDatasets(&edited));
  for (const ComPtr<IDataset>& dataset : edited) {
    const auto edits = query<IEditedDataset>(dataset);
    if (!edits || server.Tables().LayerIdsOf(dataset->Name()).empty()) continue;
    ComPtr<ICursor> inserted, before, updated, deleted;
    RETURN_IF_FAILED(edits->GetInserted(inserted.Out()));
    RETURN_IF_FAILED(edits->GetUpdated(before.Out(), updated.Out()));
    RETURN_IF_FAILED(edits->GetDeleted(deleted.Out()));
    if (inserted) events->SetEventBit(kRowsCreated);
    if (updated) events->SetEventBit(kRowsChanged);
    if (deleted) events->SetEventBit(kRowsDeleted);
  }
  return S_OK;
}

}  // namespace

void TellSubscribers(SiblingServer& server, IVersion* version, Moment moment) {
  WebhooksHelper& webhooks = server.Webhooks();
  if (!webhooks.HasConfiguredEditEvents()) return;
  const HRESULT told = Guarded([&] {
    WebhookEditEvents events;
    RETURN_IF_FAILED(CollectEvents(server, version, &events));
    RETURN_IF_FAILED(webhooks.SetEditEvents(events));
    return webhooks.SendEventMessageToServerQueue({moment}, moment);
  });
  if (Failed(told)) Ignore(server.LogOf("TellSubscribers").Failure(told, "The subscribers were not told"));
}

HRESULT AddServiceEdits(IMapServer* map, IVersion* version, bool inSourceReference, IJSONObject* answer) {
  ComPtr<IUnknown> found;
  RETURN_IF_FAILED(FindFeatureService(map, found.Out()));
  const auto service = query<IOrvaneReturnServiceEdits>(found);
  const auto list = MakeJSONArray();
  const HRESULT listed = service ? ListEdits(service, version, inSourceReference, list) : S_FALSE;
  RETURN_IF_FAILED(listed);
  answer->Put(c_exceededTransferLimit, listed != S_OK);
  if (listed == S_OK) answer->Put(c_serviceEdits, list);
  return S_OK;
}

}  // namespace orvane
