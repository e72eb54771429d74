#pragma once

#include "module/data_object.h"
#include "module/service_data.h"
#include "writers/feature_options.h"

// Data objects in the format that the caller's options name: "Native", "JSON" (embedded or by address) or "AMF"
// (embedded), in any case. Everything else is E_INVALIDARG.
namespace orvane {

class GraphicFeatureLayer;
class GraphicOrvane;

struct ResultForm {
  const ServiceDataOptions& options;
  FeatureOptions features{};
  bool exceededTransferLimit = false;
  bool returnCountOnly = false;
};

HRESULT CreateFeatureSetData(GraphicOrvane& service, const GraphicFeatureLayer& layer, DataObjects objects,
                             const ResultForm& form, ServiceData* result);

// The rows of `related` that belong to source rows: in their groups, or with `grouped` false as one list.
HRESULT CreateRelatedRecordsData(GraphicOrvane& service, const GraphicFeatureLayer& related, DataObjectGroups groups,
                                 bool grouped, const ResultForm& form, ServiceData* result);

// One group for each layer, under the layer's id. AMF has no form for it.
HRESULT CreateLayerGroupsData(GraphicOrvane& service, DataObjectGroups groups, const ResultForm& form,
                              ServiceData* result);

}  // namespace orvane
