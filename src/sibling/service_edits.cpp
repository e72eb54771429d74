#include "sibling/service_edits.h"

#include "geodatabase/edits.h"
#include "geodatabase/table.h"
#include "json/vocabulary.h"
#include "rest/interfaces.h"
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
  RETURN_IF_FAILED(service->FilterEditedDatasets(edited, &published));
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

}  // namespace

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
