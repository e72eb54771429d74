/*
 * Offers early checks to the query handlers: each turns an unusable request into a 400 answer and
 * returns the reporter's result, or S_OK when the handler may go on.
 */
#include "query/request_checks.h"

#include "rest/errors.h"

namespace orvane {

// The parser's own error code is dropped.
HRESULT ParseQueryInput(const ServiceCall& call, const ServerAndRestLogReporter& reporter, IJSONObject** input) {
  return Succeeded(ParseJSON(call.request.input, input))
             ? S_OK
             : reporter.RefuseWithStatus(400, "Parser error: Some parameters could not be recognized.");
}

HRESULT RefuseAmf(const ServiceCall& call, const ServerAndRestLogReporter& reporter) {
  return EqualNoCase(call.request.format, "amf") ? reporter.RefuseWithStatus(400, Msg::AmfDeprecated) : S_OK;
}

HRESULT RefuseNativeSql(SqlFormat format, const ServerAndRestLogReporter& reporter) {
  return format == SqlFormat::Native ? reporter.RefuseWithStatus(400, Msg::InvalidValue, "sqlFormat") : S_OK;
}

}  // namespace orvane
