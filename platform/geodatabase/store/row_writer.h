#pragma once

#include <forward_list>
#include <vector>

#include "geodatabase/store/row_values.h"

// All writing of rows ends here. Each call is whole or absent, inside the open unit of work or one of its own.
namespace kelvo {

class ITable;

enum class CellOrigin : uint8_t {
  None,   // a default of an insert, the stored value of an update
  Given,  // by the caller, who keeps its bytes
  Filled  // by the geodatabase
};

// One row on its way into a table, by the positions of the class's fields. Afterwards it holds what is stored.
struct RowEdit {
  using Origin = CellOrigin;

  explicit RowEdit(DatasetEntryPtr of);

  bool IsGiven(int field) const { return origins[field] == Origin::Given; }
  // Copies the bytes.
  void Fill(int field, const Cell& cell);
  // For a class that has changed since the row was made.
  void MoveTo(const DatasetEntryPtr& changed);

  DatasetEntryPtr entry;
  std::vector<Cell> cells;
  std::vector<Origin> origins;
  std::forward_list<String> memory;
  RowValues stored;
  // Every calculation runs, whatever its events.
  bool recalculates = false;
};

// A global id and tracking values that are given stay. The object id stays only with `keepId`.
int64_t InsertRow(ITable& table, RowEdit* row, bool keepId);
// Writes the fields that are given, but never the object id or the creator. E_NO_SUCH_ROW.
void UpdateRow(ITable& table, int64_t id, RowEdit* row);
// With its attachments, its parts by composite relationships, and its pairs in the tables of relationships. Gives the
// number of rows that are gone: 0 when there is no such row.
size_t DeleteRow(ITable& table, int64_t id);
// E_NO_SUCH_ROW.
[[noreturn]] void FailMissingRow(const TableInfo& info, int64_t id);

// All fields as they are stored, if the row is there.
std::optional<RowValues> FindRow(ITable& table, const RowLayoutPtr& layout, int64_t id);

}  // namespace kelvo
