/*
 * Writes the counts, cost and category of a request into the service's meter, taking the cost per
 * unit from costUnitsPerRequest.
 */
#include "rest/metering.h"

#include "service/graphic_orvane.h"

namespace orvane {

double GetCostUnits(const GraphicOrvane& service, std::string_view key, int64_t count) {
  const auto found = service.costUnitsPerRequest.find(key);
  return found == service.costUnitsPerRequest.end() ? 0 : found->second * static_cast<double>(count);
}

// Replaces the count and cost of an earlier call, whereas AddEditedObjectCount adds up.
void ChargeRequest(GraphicOrvane& service, std::string_view key, int64_t count) {
  service.Meter().objects = count;
  service.Meter().cost = GetCostUnits(service, key, count);
}

void AddEditedObjectCount(GraphicOrvane& service, int64_t count) {
  service.Meter().edited = true;
  service.Meter().editedObjects += count;
}

void SetOperationCategory(ServiceCall& call, std::string_view category) {
  // A missing property also differs from true, so the category is set.
  if (Member<bool>(call.request.properties, "disableMetering") != true) call.server.Meter().category = category;
}

}  // namespace orvane
