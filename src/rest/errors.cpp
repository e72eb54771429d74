#include "rest/errors.h"

#include "module/com_object.h"
#include "module/results.h"
#include "service/graphic_orvane.h"

namespace orvane {
namespace {

HRESULT Report(const GraphicOrvane& service, HRESULT failure, std::string_view text, std::string_view method,
               int32_t logCode) {
  LogMessage(kLogStep, method, logCode, text);
  const Guid& iid = service.directComCall ? kServiceInterface : InterfaceOf(RequestOrigin::Message);
  return SetComErrorInfo(kGraphicOrvaneClass, failure, text, iid);
}

}  // namespace

HRESULT RefuseArgument(const GraphicOrvane& service, Msg message, int64_t number, std::string_view method) {
  return Report(service, E_INVALIDARG, Message(message, number), method, LogCode::InvalidArgument);
}

HRESULT RefuseLayerId(const GraphicOrvane& service, int32_t id, std::string_view method) {
  return RefuseArgument(service, Msg::InvalidLayerId, id, method);
}

HRESULT RefuseLayerNotEditable(const GraphicOrvane& service, std::string_view reason, std::string_view method) {
  return Report(service, E_LAYER_NOT_EDITABLE, reason, method, LogCode::LayerNotEditable);
}

HRESULT RefuseLayerWithoutAttachments(const GraphicOrvane& service, int32_t id) {
  return Report(service, E_INVALIDARG, Message(Msg::AttachmentsNotSupported, id),
                "GraphicOrvane::ErrorAttachmentNotSupported", LogCode::AttachmentsNotSupported);
}

HRESULT RefuseMissingParameter(std::string_view name, std::string_view method) {
  const String text = Format("%s: %s", MessageFormat(Msg::MissingParameter), name);
  LogMessage(kLogDegraded, method, LogCode::MissingParameter, text);
  return SetComErrorInfo(kGraphicOrvaneClass, E_MESSAGE_PARAMETER_MISSING, text, InterfaceOf(RequestOrigin::Message));
}

}  // namespace orvane
