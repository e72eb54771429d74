#pragma once

#include "map/query_parameters.h"
#include "module/data_object.h"
#include "module/service_data.h"

// Data objects in the format that the caller's options name: "Native", "JSON" (embedded or by address) or "AMF"
// (embedded), in any case. Everything else is E_INVALIDARG.
namespace orvane {

class GraphicFeatureLayer;
class GraphicOrvane;

ServiceData CreateFeatureSetData(GraphicOrvane& service, const GraphicFeatureLayer& layer, DataObjects objects,
                                 const ShapeParameters& shapes, const ServiceDataOptions& options);

// What of related records is to be told, and how.
struct RelatedForm {
  const ShapeParameters& shapes;
  // Else all records are one list.
  bool grouped = true;
  bool countOnly = false;
};
// The rows of `related` that belong to source rows.
ServiceData CreateRelatedRecordsData(GraphicOrvane& service, const GraphicFeatureLayer& related,
                                     DataObjectGroups groups, const RelatedForm& form,
                                     const ServiceDataOptions& options);

// One group for each layer, under the layer's id. AMF has no form for it.
ServiceData CreateLayerGroupsData(GraphicOrvane& service, DataObjectGroups groups, const ShapeParameters& shapes,
                                  const ServiceDataOptions& options);

}  // namespace orvane
