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

// The new rows that have no former one yet, by a hash of what they say.
class FreeRows {
 public:
  void Add(uint64_t hash, int64_t row) { m_rows.push_back({hash, row, 0}); }
  void Sort();
  size_t Count() const { return m_left; }
  // The first that says so, or null. It stays until it is taken.
  const int64_t* Find(uint64_t hash);
  void TakeFound();

 private:
  // `taken`: how many with the same hash are gone. Counted in the first of them.
  struct Row {
    uint64_t hash;
    int64_t row;
    size_t taken;
  };

  std::vector<Row> m_rows;
  size_t m_left = 0;
  Row* m_found = nullptr;
};

// Finds the rows that say the same, without keeping the former ones in memory.
class RowMatcher {
 public:
  // `rows` is SQL for the numbers of the new rows, each with its values.
  RowMatcher(SqliteConnection& connection, String partners, std::vector<CellForm> columns, const MatchingGrid& grid,
             const String& rows);

  // `formerRows` is SQL for object ids and global ids, each with the values of its row. Each takes the first new row
  // that says the same. False when no new row is left, or each of these has one.
  bool Match(const String& formerRows);

 private:
  SqliteConnection& m_connection;
  const String m_partners;
  const MatchingGrid m_grid;
  RowReader m_reader;
  FreeRows m_rows;
};

// For the rows that are left: reads them once, and compares them as often as it takes.
class RestMatcher {
 public:
  RestMatcher(SqliteConnection& connection, String partners, std::vector<CellForm> columns, const MatchingGrid& grid,
              const String& rows);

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
    bool hasPartner = false;
  };

  Row ReadRow(const SqliteStatement& row);
  void Match(const std::function<uint64_t(const Row& row)>& hash);

  SqliteConnection& m_connection;
  const String m_partners;
  const MatchingGrid m_grid;
  RowReader m_reader;
  std::vector<Row> m_rows, m_formerRows;
  std::unordered_set<uint64_t> m_alike;  // of the new rows
};

}  // namespace kelvo::history
