#pragma once

#include <vector>

#include "geodatabase/store/store.h"
#include "geodatabase/table.h"

// The rows that go when a row is deleted.
namespace kelvo {

struct RowAddress {
  ComPtr<ITable> table;
  int64_t id = -1;
};

// Adds the rows that cannot outlive this one: its attachments, its parts, and its pairs in tables of relationships.
void AddDependentRows(ITable& table, const Cell* row, std::vector<RowAddress>* dependents);

}  // namespace kelvo
