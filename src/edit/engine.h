#pragma once

#include <functional>
#include <optional>
#include <set>
#include <vector>

#include "com/date.h"
#include "host/webhooks.h"
#include "module/platform.h"

namespace kelvo {
struct IWorkspace;
}

// The one way by which edits reach the data. The engine decides whether they may be made, opens the version, the
// client's session and the unit of work, and saves or undoes; what is edited in between is the caller's function.
//
//   PerformEditRequest request = RequestFrom(parameters, EditOperationKind::Calculate, {layer.id});
//   RETURN_IF_FAILED(PerformEdit(service, request, [&](EditSession& session) {
//     RETURN_IF_FAILED(Calculate(layer, session.versionName, ..., &generation));
//     session.Record(generation, kRowsChanged);
//     return S_OK;
//   }, &results));
namespace orvane {

class GraphicOrvane;
struct ZRNRestParameters;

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

// What subscribers of webhooks are told.
enum EditEvent : uint64_t {
  kRowsCreated = 1,
  kRowsChanged = 2,
  kRowsDeleted = 4,
  kAttachmentsAdded = 8,
  kAttachmentsChanged = 16,
  kAttachmentsDeleted = 32,
};

struct PerformEditRequest {
  EditOperationKind kind = EditOperationKind::ApplyEdits;
  // All layers and tables that the work will edit. The engine refuses one that is not editable, except for ApplyEdits
  // and Append, which decide table by table.
  std::vector<int32_t> layerIds;
  // Empty: the published one.
  String gdbVersion;
  // The client's session on a branch: a GUID, with or without braces.
  String sessionId;
  bool usePreviousEditMoment = false;
  // The work is told true all the same where the data allows nothing else.
  bool rollbackOnFailure = false;
  bool returnEditMoment = false;
  // With it the engine tracks which rows change, and calls it after the save with the version that tells them. Its
  // failure leaves the edit standing.
  std::function<HRESULT(IWorkspace* version)> readServiceEdits;
};

// Version, session and the two flags as the client sent them.
PerformEditRequest RequestFrom(const ZRNRestParameters& parameters, EditOperationKind kind,
                               std::vector<int32_t> layerIds);

// What the work of one edit is told, and what it tells back.
struct EditSession {
  // Never the client's empty text, unless the data has no versions.
  String versionName;
  String editorName;
  bool rollbackOnFailure = false;

  std::set<int64_t> editedGenerations;
  WebhookEditEvents webhookEvents;
  // Of attachments that were written.
  int64_t attachmentBytes = 0;

  // After a layer's operation, with the edit moment that it reported; a negative one says that nothing changed.
  void Record(int64_t generation, uint64_t events) {
    if (generation < 0) return;
    editedGenerations.insert(generation);
    webhookEvents.SetEventBit(events);
  }
};

// A failure undoes all that it did, whatever `rollbackOnFailure` says: rows that may fail alone are no failure.
using EditWork = std::function<HRESULT(EditSession& session)>;

struct PerformEditResults {
  // The moment that the rows carry, when it was asked for.
  std::optional<Moment> editMoment;
  // `readServiceEdits` has failed.
  bool serviceEditsMissing = false;
};

// After a failure nothing is saved and nothing stays open, and the error information is that of the failing step.
// `results` may be null.
HRESULT PerformEdit(GraphicOrvane& service, const PerformEditRequest& request, const EditWork& work,
                    PerformEditResults* results = nullptr);

class GraphicFeatureLayer;

// Whether the store lets its table be written. `layer.source.isEditable` says whether the kind of layer does.
bool IsLayerExternallyEditable(const GraphicFeatureLayer& layer);

}  // namespace orvane
