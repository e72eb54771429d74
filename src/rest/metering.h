#pragma once

#include <string_view>

#include "module/platform.h"
#include "service/service_call.h"

// What the access log is told about a request.
namespace orvane {

class GraphicOrvane;

// `count` times what is configured under the key, such as "costUnitsPerRequestUnit_feature"; 0 for an unknown key.
double GetCostUnits(const GraphicOrvane& service, std::string_view key, int64_t count = 1);
// After a successful answer: `count` objects were given out, at the cost of that key.
void ChargeRequest(GraphicOrvane& service, std::string_view key, int64_t count = 1);

// Marks the request as an edit, also for a count of 0.
void AddEditedObjectCount(GraphicOrvane& service, int64_t count);

// For resources that need no authorisation. A request with the property "disableMetering" keeps its category.
void SetOperationCategory(ServiceCall& call, std::string_view category);

}  // namespace orvane
