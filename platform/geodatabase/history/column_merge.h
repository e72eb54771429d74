#pragma once

#include "geodatabase/history/class_history.h"
#include "geodatabase/store/row_values.h"
#include "geodatabase/store/store.h"
#include "geodatabase/table.h"

// Brings the two sides of a row together column by column. Functions throw.
namespace kelvo::history {

// One row as it is in a branch and in DEFAULT, and as both had it: the numbers of its images.
struct RowSides {
  int64_t objectId, mine, theirs, base;
};

enum class MergeResult {
  Equal,    // the branch adds nothing to DEFAULT's row, and has been left as it was
  Merged,   // stored as an edit of the branch
  Conflict  // a column was changed by both, or together the changes make a row that no edit may make
};

class ColumnMerge {
 public:
  // `table` is opened in the branch, which has the rows as it changed them.
  ColumnMerge(ITable& table, const ClassHistory& history);

  MergeResult Run(const RowSides& row);
  // Whether it is an error that somebody has accepted.
  bool IsException(int64_t image);

 private:
  RowValues Read(int64_t image);
  // What the geodatabase works out again itself for each edit.
  bool IsDerived(int field, const Cell* row) const;

  ITable& m_table;
  const DatasetEntryPtr m_entry;
  const RowLayoutPtr m_layout;
  std::vector<int> m_stamps, m_generated;  // positions, -1 for none
  int m_errorStatus = -1, m_isException = -1;
  SqliteStatement m_image;
};

}  // namespace kelvo::history
