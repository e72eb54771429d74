#pragma once

#include <memory>
#include <optional>
#include <string_view>

#include "assets3d/converted_models.h"
#include "com/work.h"
#include "edit/engine.h"
#include "edit/rows/edit_source.h"
#include "module/table_edit.h"
#include "networks/network.h"
#include "rest/authorization.h"

// The edits of several tables in one unit of work.
namespace orvane {

// All that is asked of one layer or table. Unlike a TableEdit it does not hold its rows: they are read as they are
// written.
struct TableChanges {
  const GraphicFeatureLayer* layer = nullptr;
  // Null when there are no rows.
  std::unique_ptr<EditSource> adds, updates;
  std::vector<int64_t> deletes;
  std::vector<String> deletesGlobalIds;
  std::vector<SplitEdit> splits;
  std::vector<DivideEdit> divides;
  std::vector<CombineEdit> combines;
  std::vector<Association> associationDeletes;
  // With "adds", "updates" and "deletes"; may be null. Like the global ids it only counts with useGlobalIds.
  ComPtr<IJSONObject> attachments;
  // With "adds" and "updates"; may be null.
  ComPtr<IJSONObject> assetMaps;
};

// Hands the changes to `visit` in their order, from the first each time it is called.
using ChangeVisitor = Work<void(const TableChanges&)>;
using ChangeFeed = Work<void(const ChangeVisitor&)>;

ChangeFeed FeedOf(std::vector<TableChanges> tables);

struct EditRights {
  bool create = true, update = true, remove = true, query = true;
};
// The owner of the service has all, and so has a caller in the process, who comes without capabilities.
EditRights RightsOfCaller(const GraphicOrvane& service, std::optional<std::string_view> capabilities,
                          RequestOrigin origin);

// What can be done before the unit of work. The feed is only read where one of these layers holds 3D objects.
ConvertedModels ConvertModelsAhead(const GraphicOrvane& service, std::span<const int32_t> layerIds,
                                   const ChangeFeed& feed);

// Of each table the deletes, updates, adds, splits, edits of the network, attachments and asset maps, in this order,
// with one result for it. After a failure `results` holds the rows that explain it, if any do.
void PerformMultipleTableEdits(const GraphicOrvane& service, const ChangeFeed& feed, const EditRights& rights,
                               ConvertedModels& models, EditSession& session, TableEditResults& results);

}  // namespace orvane
