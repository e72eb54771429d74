#include "rest/errors.h"

#include "module/results.h"
#include "rest/interfaces.h"
#include "service/graphic_orvane.h"

namespace orvane {
namespace {

void TraceHandler(const char* event, std::string_view method) {
  if (WillLog(kLogEverything)) LogTrace(method, "%s %s method.", event, Replace(method, "::", "."));
}

HRESULT Report(const GraphicOrvane& service, HRESULT failure, std::string_view text, std::string_view method,
               int32_t logCode, RequestOrigin origin) {
  LogMessage(kLogStep, method, logCode, text);
  const Guid& iid = service.directComCall ? IidOf<IGraphicOrvane>() : InterfaceOf(origin);
  return SetComErrorInfo(kGraphicOrvaneClass, failure, text, iid);
}

}  // namespace

ServerAndRestLogReporter::ServerAndRestLogReporter(RestCall& call, std::string_view method)
    : m_response(call.response), m_method(method) {
  TraceHandler("Begin", m_method);
}

ServerAndRestLogReporter::~ServerAndRestLogReporter() {
  if (WillLog(kLogEverything) && m_response.Answered() && m_response.Status() < 400) TraceHandler("End", m_method);
}

HRESULT ServerAndRestLogReporter::ReportErrorText(int32_t status, std::string_view text,
                                                  const ErrorDetails& more) const {
  LogError(m_method, text);
  return AnswerError(m_response, status, text, more);
}

HRESULT ServerAndRestLogReporter::ReportBadRequest(std::string_view text) const {
  if (m_response.Status() >= 400) return E_ANSWERED;
  ErrorDetails more;
  if (const std::optional<ErrorInfo> info = TakeErrorInfo()) {
    String reason = info->description.empty() ? ErrorInfoText(*info) : info->description;
    if (!reason.empty() && reason != text) more.details.push_back(std::move(reason));
  }
  return ReportErrorText(400, text, more);
}

HRESULT ReportInvalidArgument(const GraphicOrvane& service, Msg message, int64_t number, std::string_view method,
                              RequestOrigin origin) {
  return Report(service, E_INVALIDARG, Message(message, number), method, LogCode::InvalidArgument, origin);
}

HRESULT ReportInvalidLayerId(const GraphicOrvane& service, int32_t id, std::string_view method) {
  return ReportInvalidArgument(service, Msg::InvalidLayerId, id, method);
}

HRESULT ReportLayerNotEditable(const GraphicOrvane& service, std::string_view reason, std::string_view method) {
  return Report(service, E_LAYER_NOT_EDITABLE, reason, method, LogCode::LayerNotEditable, RequestOrigin::Message);
}

HRESULT ErrorAttachmentNotSupported(const GraphicOrvane& service, int32_t id) {
  return Report(service, E_INVALIDARG, Message(Msg::AttachmentsNotSupported, id),
                "GraphicOrvane::ErrorAttachmentNotSupported", LogCode::AttachmentsNotSupported, RequestOrigin::Message);
}

HRESULT ReportMissingParameter(std::string_view name, std::string_view method) {
  const String text = Format("%s: %s", MessageFormat(Msg::MissingParameter), name);
  LogMessage(kLogDegraded, method, LogCode::MissingParameter, text);
  return SetComErrorInfo(kGraphicOrvaneClass, E_MESSAGE_PARAMETER_MISSING, text, InterfaceOf(RequestOrigin::Message));
}

}  // namespace orvane
