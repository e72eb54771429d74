#pragma once

#include <span>
#include <vector>

#include "base/sqlite.h"
#include "geometry/shape.h"
#include "sql/store_functions.h"

namespace kelvo::history {

// Finds the rows that say the same on both sides of a table that was written anew, wherever they stand. Values are
// compared as fields of these types, shapes by their vertices within the tolerance: a single part is the same with and
// without the collection that some programs put round it.
class RowMatcher {
 public:
  // `partners` is a table with the columns row, id and guid.
  RowMatcher(SqliteConnection& connection, String partners, std::vector<CellForm> columns, const Tolerances& tolerances,
             bool comparesZ);

  // `sql` gives the numbers of the new rows, each with its values.
  void AddRows(const String& sql);
  // `sql` gives object ids and global ids of former rows, each with its values. Each takes the first new row that says
  // the same and has no partner yet: both ids are entered as partners, unless the object id stands there already.
  void Match(const String& sql);

 private:
  // `taken`: of the rows with the same hash, how many have a partner. Counted in the first of them.
  struct NewRow {
    uint64_t hash;
    int64_t number;
    size_t taken;
  };

  // 0 for a row that says nothing: it is the same as no other.
  uint64_t Hash(const SqliteStatement& row, int first);
  uint64_t HashShape(std::string_view stored);

  SqliteConnection& m_connection;
  const String m_partners;
  const std::vector<CellForm> m_columns;
  const double m_xy, m_z;  // m_z is 0 where heights do not count
  std::vector<NewRow> m_rows;
  size_t m_left = 0;
  Shape m_shape;
  std::vector<int64_t> m_grid;
};

}  // namespace kelvo::history
