/*
 * Reports what was edited in a version, both to the client in the answer and to webhook
 * subscribers. AddServiceEdits asks the feature service for the edited features and gives up the
 * whole list when one part cannot be told. TellSubscribers needs only the kinds of change, so it
 * reads the edited rows itself and sends one set of event bits.
 */
#include "sibling/service_edits.h"

#include "geodatabase/cursor.h"
#include "geodatabase/edits.h"
#include "geodatabase/table.h"
#include "json/vocabulary.h"
#include "query/service_edits.h"
#include "service/edit_events.h"
#include "sibling/visible_rows.h"

namespace orvane {
namespace {

bool HasHistory(IDataset* dataset) {
  const auto table = query<ITable>(dataset);
  return table && table->Info()->registration != Registration::NotVersioned;
}

// Null when they are not all there.
ComPtr<IJSONArray> ListEdits(IOrvaneReturnServiceEdits* service, IVersion* version, bool inSourceReference) {
  std::vector<ComPtr<IDataset>> published;
  int32_t budget = 0;
  const HRESULT filtered = service->FilterEditedDatasets(version->GetEditedDatasets(), &published);
  ThrowIfFailed(filtered);
  // A success code other than S_OK also means that the list would be incomplete.
  if (filtered != S_OK) return nullptr;
  ThrowIfFailed(service->GetMaxRecordCount(&budget));
  const auto list = MakeJSONArray();
  // The same budget goes by address into the call for each dataset, so a count lowered there
  // carries over to the next.
  for (const ComPtr<IDataset>& dataset : published) {
    if (!HasHistory(dataset)) return nullptr;
    int32_t id = -1;
    bool exceeded = false;
    ComPtr<ISpatialReference> reference;
    ComPtr<IJSONObject> features;
    ThrowIfFailed(service->GetLayerIdOfDataset(dataset, &id));
    if (inSourceReference) reference = dataset->GetSpatialReference();
    ThrowIfFailed(service->GetEditedFeatures(dataset, reference, &budget, &exceeded, features.Out()));
    if (exceeded) return nullptr;
    // A dataset without features gets no entry, which does not make the list incomplete.
    if (!features) continue;
    const ComPtr<IJSONObject> ofLayer = list->AddObject();
    ofLayer->Put(c_id, id);
    ofLayer->Put(c_editedFeatures, features);
  }
  return list;
}

WebhookEditEvents CollectEvents(const SiblingServer& server, IVersion* version) {
  const std::vector<ComPtr<IDataset>> edited = version->GetEditedDatasets();
  WebhookEditEvents events;
  for (const ComPtr<IDataset>& dataset : edited) {
    const auto table = query<ITable>(dataset);
    // Edits to a dataset that no served layer shows raise no event.
    if (!table || server.Tables().LayerIdsOf(dataset->Name()).empty()) continue;
    if (GetEditedRows(*table, Change::Insert).current) events.SetEventBit(kRowsCreated);
    if (GetEditedRows(*table, Change::Update).current) events.SetEventBit(kRowsChanged);
    // A deleted row has no current state, so this looks at the original one.
    if (GetEditedRows(*table, Change::Delete).original) events.SetEventBit(kRowsDeleted);
  }
  return events;
}

}  // namespace

void TellSubscribers(SiblingServer& server, IVersion* version, Moment moment) {
  WebhooksHelper& webhooks = server.Webhooks();
  if (!webhooks.HasConfiguredEditEvents()) return;
  const HRESULT told = Guarded([&] {
    // The events must be set before the message is sent. Guarded covers both steps, so an error
    // while reading the edits is logged like one while sending.
    webhooks.SetEditEvents(CollectEvents(server, version));
    webhooks.SendEventMessageToServerQueue({moment}, moment);
  });
  if (Failed(told)) Ignore(server.LogOf("TellSubscribers").Failure(told, "The subscribers were not told"));
}

void AddServiceEdits(IMapServer* map, IVersion* version, bool inSourceReference, IJSONObject* answer) {
  // Throws for a caller who may not query the feature service, unless that caller is the owner.
  const auto service = query<IOrvaneReturnServiceEdits>(FindFeatureService(map));
  const ComPtr<IJSONArray> list = service ? ListEdits(service, version, inSourceReference) : nullptr;
  answer->Put(c_exceededTransferLimit, !list);
  if (list) answer->Put(c_serviceEdits, list);
}

}  // namespace orvane
