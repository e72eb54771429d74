#pragma once

#include <string_view>

#include "host/routes.h"
#include "module/log.h"

// How a request is refused. Every way gives a failure, which the caller throws with Fail, or returns where HRESULTs are
// handed on, so that guards undo the edit. The first error of a request stays. Take the first row that fits:
//
//   The client is to see                          Take                         Where
//   the code, its status and these words          Refuse(code, text)           anywhere; LogAndRefuse also logs them
//   the same under 400 in place of 500            RefuseRequest(code, text)    anywhere; RefuseParameter names a key
//   a status and words, but no code               reporter.RefuseWithStatus    in a handler; it logs
//   400, the step, and its cause as a detail      reporter.RefuseWithCause     in a handler; it logs
//   "success": false before the error             AnswerObject                 in a handler of a sibling server
//
// The first two only leave words with the thread: the host writes the document when the handler returns, and a SOAP or
// COM caller gets the same words. FailWithDetail throws them with an explanation, a line of "details". The others write
// the document at once through AnswerError and give E_ANSWERED. Call that directly only for what no row says: one of
// the fixed RestErrorKinds, details of your own, or an answer that must not reach the log.
namespace orvane {

// `refused` has its words already.
[[noreturn]] void FailWithDetail(HRESULT refused, std::string_view detail);

// 409 where the state of the version or session is in the way, as a lock of another session; 403 where one of them is
// not the caller's to edit.
int32_t StatusOfEdit(HRESULT failure, int32_t otherwise);

// The handler of an address that has no answer of its own: `{"jobs", "", Unsupported<kNoJobs>, kEverybody}`.
template <const char* text, class Call>
void Unsupported(Call& call) {
  Fail(AnswerError(call.response, 403, text));
}

// Logs a handler's failures and answers them. It also writes the handler's begin and end lines to the trace.
//
//   const ServerAndRestLogReporter reporter(call, "GraphicOrvane::HandleREST_QueryOperation");
//   if (!found) Fail(reporter.RefuseWithStatus(400, "Field '%s' does not exist.", name));
class ServerAndRestLogReporter {
 public:
  // `method` must outlive it.
  ServerAndRestLogReporter(RestCall& call, std::string_view method);
  ServerAndRestLogReporter(const ServerAndRestLogReporter&) = delete;
  ServerAndRestLogReporter& operator=(const ServerAndRestLogReporter&) = delete;
  ~ServerAndRestLogReporter();

  std::string_view Method() const { return m_method; }

  // A client's text is an argument; a text without arguments is taken as it stands.
  HRESULT RefuseWithStatus(int32_t status, LogText text, const auto&... arguments) const {
    return RefuseWithText(status, text.With(arguments...));
  }
  HRESULT RefuseWithText(int32_t status, std::string_view text, const ErrorDetails& more = {}) const;
  // The last word on a failed step, unless a more precise error has been answered. What the step has said in
  // words goes along as a detail.
  HRESULT RefuseWithCause(std::string_view text, int32_t status = 400) const;

 private:
  RestResponse& m_response;
  std::string_view m_method;
};

}  // namespace orvane
