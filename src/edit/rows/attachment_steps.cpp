/*
 * Runs a caller's edit once for each input, collects the results, and tells whether parents need a
 * check at all.
 */
#include "edit/rows/attachment_steps.h"

#include "layer/editor_tracking.h"

namespace orvane {

bool GuardsParents(const GraphicFeatureLayer& layer) {
  return !AllowOthersToUpdate(layer) || layer.settings.enforceDefinitionQueryDuringEdit;
}

void EditEachAttachment(IAttachments* attachments, size_t count, const EditOptions& options, EditOutcome& outcome,
                        const std::function<HRESULT(size_t input, EditResult* result)>& edit) {
  bool edited = false;
  MarkingUndone(outcome.results, [&] {
    for (size_t input = 0; input < count; ++input) {
      const HRESULT result = edit(input, &outcome.results.emplace_back());
      edited |= Succeeded(result);
      SettleRow(result, options);
    }
  });
  // Without one success the edit moment stays as the caller gave it.
  if (!edited) return;
  // Read after the loop, so that it follows the last edit.
  outcome.editMoment = GetEditMoment(attachments->GetTable());
}

}  // namespace orvane
