#pragma once

#include <span>

#include "layer/query_preparation.h"
#include "module/edit_result.h"

// The edit operations of a layer run inside the caller's unit of work, which they neither start nor save. One that
// throws tells the caller to undo it; one that returns, to keep what was done, whatever the single results say.
namespace orvane {

// Each operation reads what concerns it.
struct EditOptions {
  // With useObjectIdsForAdds: a row without a usable id gets a new one.
  static constexpr int64_t kNewIdWhereMissing = 1;
  // Of utilityNetworkOptions: the network does not look at the features and rules of new associations.
  static constexpr int64_t kUncheckedAssociations = 1;

  // Empty: the published version.
  String gdbVersion;
  // For ownership and CURRENT_USER. The tracking fields take the caller of the request.
  String userName;
  // The first failed input fails the call, and the successes before it are reported as undone.
  bool rollbackOnFailure = true;
  bool useGlobalIds = false, useObjectIdsForAdds = false, trueCurveClient = false;
  // The dates come from a replica, which has them in the zone in which they are stored.
  bool datesAsStored = false;
  int64_t editingOptions = 0, utilityNetworkOptions = 0;
  // May be null.
  ComPtr<IGeoTransformation> datumTransformation;
};

// What an operation adds to a new one. The results stand also after a failure, as far as the operation came.
struct EditOutcome {
  // In the order of the input.
  EditResults results;
  // -1 when nothing was edited, and for data that has none.
  Moment editMoment = -1;
  // Of the attachments that were added or updated.
  int64_t dataBytes = 0;
  // Of a calculation.
  int64_t rowCount = 0;
};

// The moment that the rows of the open unit of work carry: for classes with archiving alone, and for branch-versioned
// ones in the default version. Else -1.
Moment GetEditMoment(ITable* table);

LayerRequest LayerRequestOf(const EditOptions& options);

// Those that exist and that the user may update.
IdSet FindUpdatableIds(const GraphicFeatureLayer& layer, std::string_view method, const EditOptions& options,
                       std::span<const int64_t> ids);

// An object id for each text: -1 where it is no GUID or names no row. Ownership plays no part yet.
std::vector<int64_t> MapGlobalIdsToObjectIds(ITable* table, std::span<const String> globalIds);

}  // namespace orvane
