#pragma once

#include <map>
#include <set>
#include <vector>

#include "geodatabase/filter.h"
#include "module/platform.h"

// The ids of the rows that changed between two moments.
namespace kelvo {
class ITable;
}

namespace orvane {

struct DifferenceRequest {
  // Changes after the first moment, up to and with the second.
  Moment from = -1, to = -1;
  // May be null. Its fields do not count. A row that comes into it is an insert, one that leaves it a delete.
  IQueryFilter* filter = nullptr;
  bool returnGeometryUpdates = false;
  // Field names by the name of their group.
  std::map<String, std::set<String>> fieldGroups;
};

// All lists ascend.
struct ChangedIds {
  Moment fromMoment = -1, toMoment = -1;
  std::vector<int64_t> insertedIds, updatedIds, deletedIds;
  // Only when asked for.
  bool hasGeometryUpdates = false;
  // For each group, the updates that changed one of its fields.
  std::map<String, std::vector<int64_t>> fieldGroupUpdates;
};

// In the version in which the table was opened. E_NOTIMPL for a table that offers no differences, E_INVALIDARG for a
// group with an unknown field. OpenDifferences gives the rows themselves.
ChangedIds GetIdDifferences(ITable* table, const DifferenceRequest& request);

}  // namespace orvane
