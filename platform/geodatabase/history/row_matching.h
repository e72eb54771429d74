#pragma once

#include <functional>
#include <unordered_set>
#include <vector>

#include "base/sqlite.h"
#include "geometry/shape.h"
#include "sql/store_functions.h"

// Who the rows of a table are that was written anew: those that say the same as before, wherever they stand. The
// matchers enter them as partners, into a table with the columns row, id and guid. No former row stands there twice.
namespace kelvo::history {

// The sizes of the cells in which places are the same.
struct MatchingGrid {
  double xy = 0, z = 0;  // z is 0 where heights do not count
  double offset = 0;     // of its lines, in cells
};

// Values are compared as fields of these types. What some formats cannot tell apart is the same: an empty text and
// none, a text with and without blanks at its end, no height and 0, a single part with and without a collection round
// it.
class RowReader {
 public:
  explicit RowReader(std::vector<CellForm> columns) : m_columns(std::move(columns)) {}

  // False for a row that says nothing: it is the same as no other.
  bool Read(const SqliteStatement& row, int first);
  const Shape& GetShape() const { return m_shape; }
  uint64_t HashValues() const { return m_values; }  // of all but the shape
  uint64_t Hash(const MatchingGrid& grid);

 private:
  const std::vector<CellForm> m_columns;
  uint64_t m_values = 0;
  Shape m_shape;
  std::vector<int64_t> m_cells;
};

// The rows of a table that was written anew.
struct NewRows {
  SqliteConnection& connection;
  String partners;                // the table for them
  std::vector<CellForm> columns;  // of the values
  MatchingGrid grid;
  String rows;  // SQL for the number of each, with its values
};

// `formerRows` is SQL for object ids and global ids, each with the values of its row; they are not kept in memory. Each
// takes the first new row that says the same. False when no new row is left, or each former one has a partner.
bool MatchSame(const NewRows& table, const String& formerRows);

// For the rows that are left: reads them once, and compares them as often as it takes.
class RestMatcher {
 public:
  explicit RestMatcher(const NewRows& table);

  // Who comes first chooses first.
  void AddFormerRows(const String& formerRows);
  void MatchSame();
  // Places move a little on their way through some formats, which may also turn rings round or begin them elsewhere. So
  // only boxes and numbers of vertices count.
  void MatchNearby(double xy, double z);

 private:
  struct Row {
    int64_t id = 0;
    String guid = {};  // of a former row
    uint64_t same = 0, alike = 0;
    Vertex low, high;
  };

  Row ReadRow(const SqliteStatement& row);
  void Match(const std::function<uint64_t(const Row& row)>& hash);

  const NewRows m_table;
  RowReader m_reader;
  std::vector<Row> m_rows, m_formerRows;
  std::unordered_set<uint64_t> m_alike;  // of the new rows
};

}  // namespace kelvo::history
