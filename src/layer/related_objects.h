#pragma once

#include "layer/queries.h"

namespace orvane {

// The texts are the client's, and speak of the related layer.
struct RelatedQuery : LayerRequest {
  // Of the source layer.
  IdSet objectIds{};
  String definitionExpression{};
  // Empty: the object id alone.
  String outFields{};
  String orderByFields{};
  // Both may be null.
  ComPtr<ISpatialReference> outputReference{};
  ComPtr<IGeoTransformation> datumTransformation{};
  // The objects are then left empty, and a source without related rows gets a group too.
  bool returnCountOnly = false;
  // Both count pairs of source and related row, as does the record limit. Counts are cut by none of them.
  int64_t resultOffset = -1, resultRecordCount = -1;
  // But for its sub-fields and method.
  DataObjectOptions options{};
};

// One group for each source row that has related rows, in the order of its first one. Rows that the user may not see
// take no part, on either side. `relation` is one of `source.relations`, and `related` the layer that it leads to.
DataObjectGroups QueryRelatedObjects(const GraphicFeatureLayer& source, const RelateInfo& relation,
                                     const GraphicFeatureLayer& related, const RelatedQuery& query);

}  // namespace orvane
