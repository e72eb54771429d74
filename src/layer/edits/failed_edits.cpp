/*
 * Builds the results of edits that failed, and turns successes into failures once the work behind
 * them is undone. The kind gives the code and the words, while the cause stays in the extended
 * code.
 */
#include "layer/edits/failed_edits.h"

#include "com/error_info.h"
#include "module/messages.h"

namespace orvane {

EditResult FailedEdit(EditErrorKind kind, HRESULT cause, int64_t objectId, String globalId) {
  EditResult result = EditResult::Failure(ErrorOf(kind), objectId, std::move(globalId));
  if (cause == E_DATABASE) result.description = Message(Msg::DatabaseError);
  result.extendedCode = cause;
  return result;
}

EditResult FailedStore(EditErrorKind kind, HRESULT cause, int64_t objectId, String globalId) {
  EditResult result = FailedEdit(kind, cause, objectId, std::move(globalId));
  if (std::optional<ErrorInfo> reason = TakeErrorInfo()) {
    if (reason->iid == kEditErrorId && !reason->description.empty()) result.description = reason->description;
    // Put back after reading, so that a caller can still take it.
    SetErrorInfo(std::move(*reason));
  }
  return result;
}

EditResult InvalidGlobalId(std::string_view text) {
  return EditResult::Failure({E_INVALIDARG, Message(Msg::InvalidGuid, text)}, -1, String(text));
}

void MarkUndone(EditResults* results, EditErrorKind kind) {
  const EditError error = ErrorOf(kind);
  for (EditResult& result : *results) {
    // Edits that had already failed keep their own code and words, and a second call changes
    // nothing.
    if (!result.succeeded) continue;
    result.succeeded = false;
    result.code = error.code;
    result.description = error.text;
  }
}

}  // namespace orvane
