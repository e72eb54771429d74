#pragma once

#include <string_view>

#include "host/rest.h"
#include "module/log.h"
#include "rest/authorization.h"

// A handler that only returns a failure is answered by the host, with the words of Refuse and the status of the code.
// So what runs below a handler needs no reporter: Refuse(E_INVALIDARG, text) reaches the client as a 400.
namespace orvane {

// Logs a handler's failures and answers them. The first error of a request stays, and every report gives E_ANSWERED.
// It also writes the handler's begin and end lines to the trace.
//
//   const ServerAndRestLogReporter reporter(call, "GraphicOrvane::HandleREST_QueryOperation");
//   if (!found) return reporter.ReportError(400, "Field '%s' does not exist.", name);
class ServerAndRestLogReporter {
 public:
  // `method` must outlive it.
  ServerAndRestLogReporter(RestCall& call, std::string_view method);
  ServerAndRestLogReporter(const ServerAndRestLogReporter&) = delete;
  ServerAndRestLogReporter& operator=(const ServerAndRestLogReporter&) = delete;
  ~ServerAndRestLogReporter();

  // A client's text is an argument; a text without arguments is taken as it stands.
  HRESULT ReportError(int32_t status, LogText text, const auto&... arguments) const {
    return ReportErrorText(status, text.With(arguments...));
  }
  HRESULT ReportErrorText(int32_t status, std::string_view text, const ErrorDetails& more = {}) const;
  // The last word on a failed step: a 400, unless a more precise error has been answered. What the step has said in
  // words goes along as a detail.
  HRESULT ReportBadRequest(std::string_view text) const;

 private:
  RestResponse& m_response;
  std::string_view m_method;
};

// These log, set the error information and give the failure. `method` is for the log.

// E_INVALIDARG; the message is filled with the number.
HRESULT ReportInvalidArgument(const GraphicOrvane& service, Msg message, int64_t number, std::string_view method,
                              RequestOrigin origin = RequestOrigin::Message);
HRESULT ReportInvalidLayerId(const GraphicOrvane& service, int32_t id, std::string_view method);
// E_LAYER_NOT_EDITABLE, with the layer's reason, which may be empty.
HRESULT ReportLayerNotEditable(const GraphicOrvane& service, std::string_view reason, std::string_view method);
// E_INVALIDARG.
HRESULT ErrorAttachmentNotSupported(const GraphicOrvane& service, int32_t id);
// E_MESSAGE_PARAMETER_MISSING.
HRESULT ReportMissingParameter(std::string_view name, std::string_view method);

}  // namespace orvane
