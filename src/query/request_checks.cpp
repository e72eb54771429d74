#include "query/request_checks.h"

#include "rest/errors.h"
#include "rest/rest_parameters.h"

namespace orvane {

HRESULT RefuseAmf(const ServiceCall& call, const ServerAndRestLogReporter& reporter) {
  return EqualNoCase(call.request.format, "amf") ? reporter.RefuseWithStatus(400, Msg::AmfDeprecated) : S_OK;
}

HRESULT RefuseNativeSql(const ZRNRestParameters& parameters, const ServerAndRestLogReporter& reporter) {
  return parameters.sqlFormat == SqlFormat::Native ? reporter.RefuseWithStatus(400, Msg::InvalidValue, "sqlFormat")
                                                   : S_OK;
}

}  // namespace orvane
