#pragma once

#include <functional>
#include <vector>

#include "geodatabase/store/store.h"
#include "geodatabase/table.h"

// The rows that go when a row is deleted.
namespace kelvo {

struct RowAddress {
  ComPtr<ITable> table;
  int64_t id = -1;
};

// Whether another row has taken over the row's key in this field, and with it what hangs on that.
using KeyTest = std::function<bool(int field, const Cell& key)>;

// Adds the rows that cannot outlive this one: its attachments, its parts, and its pairs in tables of relationships.
void AddDependentRows(ITable& table, const Cell* row, std::vector<RowAddress>* dependents,
                      const KeyTest& isTakenOver = nullptr);

}  // namespace kelvo
