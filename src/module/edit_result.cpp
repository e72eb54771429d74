#include "module/edit_result.h"

#include "base/text.h"
#include "com/error_info.h"
#include "json/vocabulary.h"
#include "json/writer.h"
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
    const bool isWrongInput = cause == E_INVALIDARG || cause == E_NO_SUCH_ROW;
    if (reason->iid == kEditErrorId && !reason->description.empty()) {
      result.description = reason->description;
    } else if (isWrongInput && !reason->description.empty()) {
      result.description += " " + reason->description;
    }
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
    if (!result.succeeded) continue;
    result.succeeded = false;
    result.code = error.code;
    result.description = error.text;
  }
}

void WriteEditResultMembers(JSONWriter& writer, const EditResult& result, bool withGlobalId) {
  writer.Write(c_objectId, result.objectId);
  if (withGlobalId && result.globalId.empty()) {
    writer.Write(c_globalId, nullptr);
  } else if (withGlobalId) {
    writer.Write(c_globalId, result.globalId);
  }
  writer.Write(c_success, result.succeeded);
  if (!result.succeeded) {
    writer.StartObject(c_error);
    writer.Write(c_code, result.code);
    if (result.extendedCode) writer.Write(c_extendedCode, *result.extendedCode);
    writer.Write(c_description, result.description);
    writer.EndObject();
  }
  if (result.details) writer.Write(c_details, result.details);
  if (result.infos) writer.Write("infos", result.infos);
}

String OidArrayToString(const EditResults& results) {
  std::vector<String> ids;
  for (const EditResult& result : results) ids.push_back(std::to_string(result.objectId));
  return Format("OID Array = [%s]", Join(ids, ", "));
}

}  // namespace orvane
