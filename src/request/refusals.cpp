/*
 * Turns failures into statuses, log lines and error answers. A ServerAndRestLogReporter spans one
 * handler: its constructor traces the beginning, its refusals log a text and write the answer
 * through AnswerError, and its destructor traces the end. RefuseWithCause first collects what the
 * failed step left in the thread's error information, then finishes through RefuseWithText.
 */
#include "request/refusals.h"

#include "base/text.h"
#include "com/error_info.h"

namespace orvane {
namespace {

void TraceHandler(const char* event, std::string_view method) {
  if (WillLog(kLogEverything)) LogTrace(method, "%s %s method.", event, Replace(method, "::", "."));
}

}  // namespace

void FailWithDetail(HRESULT refused, std::string_view detail) {
  // Recorded under E_DETAIL, the code by which RefuseWithCause picks out explanations.
  if (!detail.empty()) AddErrorRecord(E_DETAIL, detail);
  Fail(refused);
}

int32_t StatusOfEdit(HRESULT failure, int32_t otherwise) {
  constexpr int32_t kWrongInput = 400, kDenied = 403, kConflict = 409, kTryAgain = 503;
  if (failure == E_NO_SUCH_VERSION) return kWrongInput;
  const int32_t status = StatusOfResult(failure);
  // Only these three statuses come through: a failure that maps to 404 gives `otherwise`.
  return status == kDenied || status == kConflict || status == kTryAgain ? status : otherwise;
}

ServerAndRestLogReporter::ServerAndRestLogReporter(RestCall& call, std::string_view method)
    : m_response(call.response), m_method(method) {
  TraceHandler("Begin", m_method);
}

ServerAndRestLogReporter::~ServerAndRestLogReporter() {
  // A "Begin" without an "End" in the trace thus marks a request that failed or was not answered.
  if (WillLog(kLogEverything) && m_response.Answered() && m_response.Status() < 400) TraceHandler("End", m_method);
}

HRESULT ServerAndRestLogReporter::RefuseWithText(int32_t status, std::string_view text,
                                                 const ErrorDetails& more) const {
  LogError(m_method, text);
  return AnswerError(m_response, status, text, more);
}

HRESULT ServerAndRestLogReporter::RefuseWithCause(std::string_view text, int32_t status) const {
  if (m_response.Status() >= 400) return E_ANSWERED;
  ErrorDetails more;
  if (const std::optional<ErrorInfo> info = TakeErrorInfo()) {
    const auto tell = [&](const String& reason) {
      // A reason already contained in the main text, or empty, would tell the client nothing new.
      if (reason.empty() || text.find(reason) != text.npos) return;
      LogError(m_method, reason);
      more.details.push_back(reason);
    };
    tell(info->description.empty() ? ErrorInfoText(*info) : info->description);
    // Without a description they have been told already.
    for (const ErrorRecord& record : info->records) {
      if (record.code == E_DETAIL && !info->description.empty()) tell(record.text);
    }
  }
  return RefuseWithText(status, text, more);
}

}  // namespace orvane
