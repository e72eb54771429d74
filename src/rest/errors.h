#pragma once

#include <string_view>

#include "module/log.h"
#include "request/refusals.h"
#include "rest/authorization.h"
#include "service/service_call.h"

// The refusals that only the feature service has. request/refusals.h tells which way to refuse where.
namespace orvane {

// These log, set the error information and give the failure. `method` is for the log.

// E_INVALIDARG; the message is filled with the number.
HRESULT RefuseArgument(const GraphicOrvane& service, Msg message, int64_t number, std::string_view method);
HRESULT RefuseLayerId(const GraphicOrvane& service, int32_t id, std::string_view method);
// E_LAYER_NOT_EDITABLE, with the layer's reason, which may be empty.
HRESULT RefuseLayerNotEditable(const GraphicOrvane& service, std::string_view reason, std::string_view method);
// E_INVALIDARG.
HRESULT RefuseLayerWithoutAttachments(const GraphicOrvane& service, int32_t id);
// E_MESSAGE_PARAMETER_MISSING.
HRESULT RefuseMissingParameter(std::string_view name, std::string_view method);

}  // namespace orvane
