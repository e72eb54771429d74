#pragma once

#include "map/query_parameters.h"
#include "module/table_edit.h"

namespace kelvo {
class IWorkspace;
}

// The rows that an edit has changed, asked for or not, as they were and as they are.
namespace orvane {

class GraphicOrvane;

struct EditedFeaturesOptions {
  // Null: the map's.
  ComPtr<ISpatialReference> reference;
  // Each layer in the reference of its data instead.
  bool inSourceReference = false;
  MultipatchOption multipatchOption = MultipatchOption::XyFootprint;
};

// Gives each result the edited features of its layer, and adds one for a layer that has none. All together they are at
// most the maximum record count; where there are more it stops, and `exceeded` tells.
void EnhanceTableEditResults(GraphicOrvane& service, IWorkspace* version, const EditedFeaturesOptions& options,
                             TableEditResults& results, bool& exceeded);

}  // namespace orvane
