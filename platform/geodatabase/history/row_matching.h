#pragma once

#include <vector>

#include "base/sqlite.h"
#include "geometry/shape.h"
#include "sql/store_functions.h"

namespace kelvo::history {

// Shapes are the same when their vertices lie in the same cells of a grid. Places move a little on their way through
// some formats, which may also turn rings round or begin them elsewhere: `isRough` compares only boxes and numbers of
// vertices.
struct MatchingGrid {
  double xy = 0, z = 0;  // the sizes of a cell; z is 0 where heights do not count
  double offset = 0;     // of its lines, in cells
  bool isRough = false;
};

// Finds the rows that say the same on both sides of a table that was written anew, wherever they stand. Values are
// compared as fields of these types. What some formats cannot tell apart is the same: an empty text and none, a text
// with and without blanks at its end, no height and 0, a single part with and without a collection round it.
class RowMatcher {
 public:
  // `partners` is a table with the columns row, id and guid.
  RowMatcher(SqliteConnection& connection, String partners, std::vector<CellForm> columns, const MatchingGrid& grid);

  // `sql` gives the numbers of the new rows, each with its values.
  void AddRows(const String& sql);
  // `sql` gives object ids and global ids of former rows, each with its values. Each takes the first new row that says
  // the same and has no partner yet: both ids are entered as partners, unless the object id stands there already. False
  // when all rows of one side have one.
  bool Match(const String& sql);

 private:
  // `taken`: of the rows with the same hash, how many have a partner. Counted in the first of them.
  struct NewRow {
    uint64_t hash;
    int64_t number;
    size_t taken;
  };

  // 0 for a row that says nothing: it is the same as no other.
  uint64_t Hash(const SqliteStatement& row, int first);
  // 0 for none.
  uint64_t HashShape(std::string_view stored);
  void AddCell(const Vertex& vertex);

  SqliteConnection& m_connection;
  const String m_partners;
  const std::vector<CellForm> m_columns;
  const MatchingGrid m_grid;
  std::vector<NewRow> m_rows;
  size_t m_left = 0;
  Shape m_shape;
  std::vector<int64_t> m_cells;
};

}  // namespace kelvo::history
