#pragma once

#include "edit/edit_parameters.h"
#include "edit/table_edits.h"

// From the three forms in which applyEdits gets its edits to the one that is run. Nothing is edited here, so a request
// that is refused has changed nothing. Refusals are answered; other failures are the caller's to answer.
namespace orvane {

class EditAnswers;

struct ApplyEditsCall {
  GraphicOrvane& service;
  const ApplyEditsParameters& parameters;
  const EditAnswers& answers;
  // That of the address; null at the level of the service.
  const GraphicFeatureLayer* layer = nullptr;
};

struct GatheredEdits {
  // Good for as long as the call is.
  ChangeFeed feed;
  // One for each of the changes.
  std::vector<int32_t> layerIds;
  // Of the first adds or updates in JSON that name one.
  ComPtr<ISpatialReference> inputReference;
  uint64_t uploadSize = 0;
};

// Those of the request itself, or of its upload.
GatheredEdits GatherJSONEdits(const ApplyEditsCall& call);
GatheredEdits GatherPbfEdits(const ApplyEditsCall& call);

// The layer that an edit names, if it can do what the request wants of it.
const GraphicFeatureLayer* FindEditedLayer(const ApplyEditsCall& call, int32_t id);
// Deletes are of one kind, and of the one that useGlobalIds says.
void CheckDeletes(const ApplyEditsCall& call, const TableChanges& changes);

}  // namespace orvane
