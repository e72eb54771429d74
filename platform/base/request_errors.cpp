/*
 * Records why a request is refused, labelled with kRequestErrorId, and hands the code back so that
 * callers can return it directly.
 */
#include "base/request_errors.h"

#include "base/text.h"
#include "com/error_info.h"

namespace kelvo {

HRESULT RefuseRequest(HRESULT code, std::string_view text) {
  SetErrorInfo({.description = String(text), .iid = kRequestErrorId});
  return code;
}

HRESULT RefuseParameter(HRESULT code, std::string_view key, std::string_view detail) {
  const HRESULT refused = RefuseRequest(code, Format("Invalid value for parameter: %s.", key));
  // The detail becomes a record of its own, under E_DETAIL.
  if (!detail.empty()) AddErrorRecord(E_DETAIL, detail);
  return refused;
}

}  // namespace kelvo
