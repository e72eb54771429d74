#pragma once

#include "module/platform.h"
#include "service/service_call.h"

// First steps that several of the query handlers share. Each gives S_OK, or answers the error.
namespace orvane {

class ServerAndRestLogReporter;
struct ZRNRestParameters;

HRESULT ReadQueryParameters(const ServiceCall& call, const ServerAndRestLogReporter& reporter,
                            ZRNRestParameters* parameters);
HRESULT RefuseAmf(const ServiceCall& call, const ServerAndRestLogReporter& reporter);
// The store is never handed a client's text, so there is no SQL but the standard one.
HRESULT RefuseNativeSql(const ZRNRestParameters& parameters, const ServerAndRestLogReporter& reporter);

}  // namespace orvane
