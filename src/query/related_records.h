#pragma once

#include "layer/related_objects.h"
#include "query/result_data.h"

// Queries of related records, for REST and for COM callers.
namespace orvane {

struct RelatedRecordsRequest {
  int32_t sourceLayerId = -1, relationshipId = -1;
  // The record limit is the service's. The out fields are names between commas or "*"; none mean the display field.
  RelatedQuery query{};
  bool returnGeometry = false, groupBySourceOIDs = true;
};

// Messages 7020 and 7021 for a source and a relationship that the service does not have.
ServiceData QueryRelatedObjects_Internal(GraphicOrvane& service, RelatedRecordsRequest request,
                                         const ServiceDataOptions& options);

}  // namespace orvane
