#pragma once

#include <optional>
#include <set>
#include <vector>

#include "com/work.h"
#include "host/webhooks.h"
#include "layer/edit_call.h"
#include "service/edit_events.h"

namespace kelvo {
class IWorkspace;
}

// The one way by which edits reach the data. The engine decides whether they may be made, opens the version, the
// client's session and the unit of work, and saves or undoes; what is edited in between is the caller's function.
//
//   const auto calculate = [&](const EditOptions& options, EditOutcome& outcome) {
//     Calculate(layer, statement, chosen, options, outcome);
//   };
//   const PerformEditRequest request = RequestFrom(parameters, EditOperationKind::Calculate, {layer.id});
//   const PerformEditResults results = PerformLayerEdit(service, request, calculate, outcome);
namespace orvane {

class GraphicOrvane;
struct EditParameters;

enum class EditOperationKind : int32_t {
  Add,
  AddAttachments,
  Delete,
  DeleteAttachments,
  DeleteByID,
  Update,
  UpdateAttachments,
  ApplyEdits,
  Calculate,
  Append,
};

struct PerformEditRequest {
  EditOperationKind kind = EditOperationKind::ApplyEdits;
  // All layers and tables that the work will edit. The engine refuses one that is not editable, except for ApplyEdits
  // and Append, which decide table by table.
  std::vector<int32_t> layerIds;
  // As the client asks. The work gets them with the version and the user filled in, and with rollbackOnFailure where
  // the data allows nothing else.
  EditOptions options;
  // The client's session on a branch: a GUID, with or without braces.
  String sessionId;
  bool usePreviousEditMoment = false;
  bool returnEditMoment = false;
  // With it the engine tracks which rows change, and calls it after the save with the version that tells them. Its
  // failure leaves the edit standing.
  Work<void(IWorkspace*)> readServiceEdits;
};

// Version, session, rollbackOnFailure, returnEditMoment and trueCurveClient as the client sent them.
PerformEditRequest RequestFrom(const EditParameters& parameters, EditOperationKind kind, std::vector<int32_t> layerIds);

// What the work of one edit is told, and what it tells back.
struct EditSession {
  EditOptions options;

  std::set<int64_t> editedGenerations;
  WebhookEditEvents webhookEvents;
  int64_t attachmentBytes = 0;

  // After each operation of a layer that succeeded.
  void Record(const EditOutcome& outcome, uint64_t events);
};

// A failure undoes all that it did, whatever rollbackOnFailure says: rows that may fail alone are no failure. After
// E_VERSION_REDEFINED it is called again, and starts afresh.
using EditWork = Work<void(EditSession&)>;

struct PerformEditResults {
  // The moment that the rows carry, when it was asked for.
  std::optional<Moment> editMoment;
  // `readServiceEdits` has failed.
  bool serviceEditsMissing = false;
};

// After a failure nothing is saved and nothing stays open, and its words are those of the failing step.
PerformEditResults PerformEdit(GraphicOrvane& service, const PerformEditRequest& request, const EditWork& work);

// The same where the work is one operation of one layer; the request's kind says which event that is. The outcome
// stands also after a failure.
using LayerOperation = Work<void(const EditOptions&, EditOutcome&)>;
PerformEditResults PerformLayerEdit(GraphicOrvane& service, const PerformEditRequest& request,
                                    const LayerOperation& operation, EditOutcome& outcome);

// Whether the store lets its table be written. `layer.source.isEditable` says whether the kind of layer does.
bool IsLayerExternallyEditable(const GraphicFeatureLayer& layer);

}  // namespace orvane
