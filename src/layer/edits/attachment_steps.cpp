/*
 * Runs attachment edits one by one, each with its own result, and then takes the edit moment from
 * the attachments' table. It also tells whether a layer's settings restrict which parent rows may
 * be edited.
 */
#include "layer/edits/attachment_steps.h"

#include "com/error_info.h"
#include "layer/editor_tracking.h"

namespace orvane {

bool GuardsParents(const GraphicFeatureLayer& layer) {
  return !AllowOthersToUpdate(layer) || layer.settings.enforceDefinitionQueryDuringEdit;
}

HRESULT EditEachAttachment(IAttachments* attachments, size_t count, const EditOptions& options, EditOutcome* outcome,
                           const std::function<HRESULT(size_t input, EditResult* result)>& edit) {
  bool edited = false;
  for (size_t input = 0; input < count; ++input) {
    const HRESULT result = edit(input, &outcome->results.emplace_back());
    edited |= Succeeded(result);
    if (Failed(result) && options.rollbackOnFailure) {
      MarkUndone(&outcome->results);
      return result;
    }
    ClearErrorInfo();
  }
  // Without a success the table is not fetched, and the moment keeps the caller's value.
  if (!edited) return S_OK;
  ComPtr<ITable> table;
  RETURN_IF_FAILED(attachments->GetTable(table.Out(), nullptr));
  outcome->editMoment = GetEditMoment(table);
  return S_OK;
}

}  // namespace orvane
