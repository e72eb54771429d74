#pragma once

#include <vector>

#include "geodatabase/store/table_object.h"

// The rows that go when a row is deleted.
namespace kelvo {

struct RowAddress {
  ComPtr<Table> table;
  int64_t id = -1;
};

// Adds the rows that cannot outlive this one: its attachments, its parts, and its pairs in tables of relationships.
void AddDependentRows(Table& table, const Cell* row, std::vector<RowAddress>* dependents);

}  // namespace kelvo
