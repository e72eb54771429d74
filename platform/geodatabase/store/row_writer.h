#pragma once

#include <forward_list>
#include <vector>

#include "geodatabase/store/row_values.h"

// All writing of rows ends here. Each call is whole or absent, inside the open unit of work or one of its own. They
// may throw.
namespace kelvo {

class Table;

// One row on its way into a table, by the positions of the class's fields. Afterwards it holds what is stored.
struct RowEdit {
  enum class Origin : uint8_t {
    None,   // a default of an insert, the stored value of an update
    Given,  // by the caller, who keeps its bytes
    Filled  // by the geodatabase
  };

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
HRESULT InsertRow(Table& table, RowEdit* row, bool keepId, int64_t* id);
// Writes the fields that are given, but never the object id or the creator. Both: E_NO_SUCH_ROW.
HRESULT UpdateRow(Table& table, int64_t id, RowEdit* row);
// With its attachments, its parts by composite relationships, and its pairs in the tables of relationships.
HRESULT DeleteRow(Table& table, int64_t id);

// All fields as they are stored; E_NO_SUCH_ROW.
HRESULT ReadRow(Table& table, const RowLayoutPtr& layout, int64_t id, RowValues* values);

}  // namespace kelvo
