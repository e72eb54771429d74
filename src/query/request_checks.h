#pragma once

#include "map/query_parameters.h"
#include "module/platform.h"
#include "service/service_call.h"

// First steps that several of the query handlers share. Each gives S_OK, or answers the error.
namespace orvane {

class ServerAndRestLogReporter;

// With words of its own for what is no JSON.
HRESULT ParseQueryInput(const ServiceCall& call, const ServerAndRestLogReporter& reporter, IJSONObject** input);
HRESULT RefuseAmf(const ServiceCall& call, const ServerAndRestLogReporter& reporter);
// The store is never handed a client's text, so there is no SQL but the standard one.
HRESULT RefuseNativeSql(SqlFormat format, const ServerAndRestLogReporter& reporter);

}  // namespace orvane
