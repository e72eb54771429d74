#include "query/request_checks.h"

#include "rest/errors.h"
#include "rest/rest_parameters.h"

namespace orvane {

HRESULT ReadQueryParameters(const ServiceCall& call, const ServerAndRestLogReporter& reporter,
                            ZRNRestParameters* parameters) {
  ComPtr<IJSONObject> input;
  if (Failed(ParseJSON(call.request.input, input.Out()))) {
    return reporter.RefuseWithStatus(400, "Parser error: Some parameters could not be recognized.");
  }
  return parameters->ReadParameters(input);
}

HRESULT RefuseAmf(const ServiceCall& call, const ServerAndRestLogReporter& reporter) {
  return EqualNoCase(call.request.format, "amf") ? reporter.RefuseWithStatus(400, Msg::AmfDeprecated) : S_OK;
}

HRESULT RefuseNativeSql(const ZRNRestParameters& parameters, const ServerAndRestLogReporter& reporter) {
  return parameters.sqlFormat == SqlFormat::Native ? reporter.RefuseWithStatus(400, Msg::InvalidValue, "sqlFormat")
                                                   : S_OK;
}

}  // namespace orvane
