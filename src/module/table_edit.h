#pragma once

#include <optional>
#include <vector>

#include "json/document.h"
#include "module/data_object.h"
#include "module/edit_result.h"

// Wherever a list is optional, callers tell one that was not given from an empty one.
namespace orvane {

// These four carry a request to the layer; the three with results bring them back.
struct SplitEdit {
  int64_t objectId = -1;
  ComPtr<IGeometry> geometry;
  // The object ids of the pieces.
  std::optional<std::vector<int64_t>> results;
};

struct DivideEdit {
  Guid globalId;
  std::vector<int32_t> numUnits;
  std::optional<std::vector<String>> dividedGlobalIds, connectedEdgeGlobalIds;
};

struct CombineEdit {
  std::vector<Guid> globalIds;
  Guid combinedGlobalId;
  std::optional<std::vector<Guid>> deletedGlobalIds;
};

struct DeleteAssociationEdit {
  // A property set with the columns of the associations table.
  ComPtr<IUnknown> association;
};

// All that a request asks of one layer or table. Streams and XML hold the id, adds, updates and deletes.
struct TableEdit {
  int32_t layerOrTableId = -1;
  std::optional<DataObjects> adds, updates;
  std::optional<std::vector<int64_t>> deletes;
  std::vector<SplitEdit> splits;
  std::vector<DivideEdit> divideGroupedObjects;
  std::vector<CombineEdit> combineGroupedObjects;
  std::vector<DeleteAssociationEdit> deleteAssociations;
  // With "adds" and "updates"; may be null.
  ComPtr<IJSONObject> assetMaps;
};
using TableEdits = std::vector<TableEdit>;

struct AttachmentEditsResults {
  std::optional<EditResults> addResults, updateResults, deleteResults;
};

struct AssetMapsEditsResults {
  std::optional<EditResults> addResults, updateResults;
};

// Streams and XML hold the id and the three lists of edit results.
struct TableEditResult {
  int32_t layerOrTableId = -1;
  std::optional<EditResults> addResults, updateResults, deleteResults;
  std::vector<SplitEdit> splitResults;
  std::vector<DivideEdit> divideGroupedObjectResults;
  std::vector<CombineEdit> combineGroupedObjectResults;
  std::optional<AttachmentEditsResults> attachmentEditsResults;
  std::optional<AssetMapsEditsResults> assetMapsEditsResults;
  // The rows as they were and are, where the client asked for them; else null.
  ComPtr<IJSONObject> editedFeatures;
};
using TableEditResults = std::vector<TableEditResult>;

}  // namespace orvane
