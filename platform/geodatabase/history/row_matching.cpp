/*
 * Finds which rows of a rewritten table are which former rows by comparing hashes of what they
 * say. RowReader turns a row into a hash of its values, mixed on request with its shape laid on a
 * grid. FreeRows sorts the new rows by hash and gives each former row the next one left with the
 * same hash, which is entered in the partner table. The function MatchSame streams the former rows
 * past it, while RestMatcher keeps candidates in memory and repeats the matching with coarser
 * hashes. Equal hashes count as equal rows; the values themselves are not compared again.
 */
#include "geodatabase/history/row_matching.h"

#include <sqlite3.h>

#include <algorithm>
#include <bit>
#include <cmath>

#include "base/deadline.h"
#include "base/text.h"
#include "geometry/stored.h"

namespace kelvo::history {
namespace {

// The rotation makes order count, so the same values in other columns give another hash. std::hash
// need only agree with itself within one run of the program, so hashes must not be stored.
uint64_t Mix(uint64_t hash, std::string_view bytes) {
  return (std::rotl(hash, 27) ^ std::hash<std::string_view>()(bytes)) * 0x9E3779B97F4A7C15;
}

template <class T>
std::string_view BytesOfValue(const T& value) {
  return {reinterpret_cast<const char*>(&value), sizeof value};
}

// The bound keeps the cast to int64_t defined. NaN and the infinities fail the test too.
bool IsWhole(double number) { return std::trunc(number) == number && std::abs(number) < 0x1p63; }

// Some formats keep fewer than the 17 digits of a fraction: ten count.
double Round(double number) {
  // 34 bits hold a little over ten digits. 0.1 is 0.8 * 2^-3, and 0.8 * 2^34 rounds to
  // 13743895347; 0.10000000000001 rounds to the same, so both are one number.
  constexpr int kBits = 34;
  int exponent = 0;
  const double fraction = std::frexp(number, &exponent);
  return std::ldexp(std::round(std::ldexp(fraction, kBits)), exponent - kBits);
}

// Columns of another program may hold 3 as '3' or 3.0.
Cell ReadValue(const SqliteStatement& row, int column, const CellForm& form) {
  Cell cell = ReadCell(sqlite3_column_value(row.Handle(), column), form);
  if (cell.kind == Cell::Text) {
    // For nothing but blanks the search gives npos, and npos + 1 is 0, so the text is empty and
    // becomes null.
    const std::string_view text = cell.View().substr(0, cell.View().find_last_not_of(' ') + 1);
    return text.empty() ? Cell() : Cell::OfText(text);
  }
  if (form.kind != Cell::Int && form.kind != Cell::Real) return cell;
  if (cell.IsNull() && !row.IsNull(column)) {
    if (const auto number = ParseNumber(row.Text(column))) cell = Cell::OfReal(*number);
  }
  if (cell.kind != Cell::Real) return cell;
  if (form.type == FieldType::Single) cell.r = static_cast<float>(cell.r);
  // Whole numbers skip the rounding, which would turn 2^40 + 1 into 2^40. The second test catches
  // fractions that it makes whole: 2.9999999999999 becomes the integer 3, and so has the kind of a
  // stored 3.
  const double number = IsWhole(cell.r) ? cell.r : Round(cell.r);
  return IsWhole(number) ? Cell::OfInt(static_cast<int64_t>(number)) : Cell::OfReal(number);
}

// The new rows that have no former one yet, by a hash of what they say.
class FreeRows {
 public:
  explicit FreeRows(const NewRows& table)
      : m_connection(table.connection),
        m_enter(m_connection, Format("INSERT OR IGNORE INTO %s(row, id, guid) VALUES(?, ?, ?)", table.partners)) {}

  void Add(uint64_t hash, int64_t row) { m_rows.push_back({hash, row, 0}); }
  void Sort();
  size_t Count() const { return m_left; }
  // Gives the first that says so to a former row. Nothing where there is none, or the former row has a partner.
  std::optional<int64_t> Give(uint64_t hash, int64_t id, std::string_view guid);

 private:
  // `taken`: how many with the same hash are gone. Counted in the first of them.
  struct Row {
    uint64_t hash;
    int64_t row;
    size_t taken;
  };

  SqliteConnection& m_connection;
  SqliteStatement m_enter;
  std::vector<Row> m_rows;
  size_t m_left = 0;
};

// Comes after the last Add and before the first Give, which searches by halves. Being stable, it
// leaves rows with one hash in the order they were added, so the first of them is given first.
void FreeRows::Sort() {
  std::ranges::stable_sort(m_rows, {}, &Row::hash);
  m_left = m_rows.size();
}

std::optional<int64_t> FreeRows::Give(uint64_t hash, int64_t id, std::string_view guid) {
  const auto first = std::ranges::lower_bound(m_rows, hash, {}, &Row::hash);
  if (first == m_rows.end() || first->hash != hash) return std::nullopt;
  // If a hash stands at 4, 5 and 6 and two are taken, 6 is next. After that one, 7 holds another
  // hash and there is none left.
  const size_t next = first - m_rows.begin() + first->taken;
  if (next == m_rows.size() || m_rows[next].hash != hash) return std::nullopt;
  m_enter.Run(m_rows[next].row, id, guid);
  // The former row was entered before, so the new row stays free for the next one that asks.
  if (m_connection.Changes() == 0) return std::nullopt;
  ++first->taken;
  --m_left;
  return m_rows[next].row;
}

// An ordinate that is not set counts as 0.
void AddCell(const Vertex& vertex, const MatchingGrid& grid, std::vector<int64_t>* cells) {
  const auto add = [&](double ordinate, double size) {
    cells->push_back(std::isnan(ordinate) ? 0 : std::llround(ordinate / size + grid.offset));
  };
  add(vertex.x, grid.xy);
  add(vertex.y, grid.xy);
  if (grid.z > 0) add(vertex.z, grid.z);
}

uint64_t MixCells(uint64_t hash, const std::vector<int64_t>& cells) {
  return Mix(hash, {reinterpret_cast<const char*>(cells.data()), cells.size() * sizeof cells[0]});
}

}  // namespace

bool RowReader::Read(const SqliteStatement& row, int first) {
  m_values = 0;
  m_shape.Clear();
  bool saysNothing = true;
  for (size_t i = 0; i < m_columns.size(); ++i) {
    const int column = first + static_cast<int>(i);
    if (m_columns[i].type == FieldType::Geometry) {
      const std::string_view stored = row.Blob(column);
      const bool isBroken = !stored.empty() && !TryReadStored(stored, nullptr, &m_shape);
      if (isBroken) {
        // A failed read may leave part of a shape behind. The raw bytes go into the hash instead,
        // so broken shapes match only when stored alike.
        m_shape.Clear();
        m_values = Mix(m_values, stored);
      }
      saysNothing = saysNothing && !isBroken && m_shape.IsEmpty();
      continue;
    }
    const Cell cell = ReadValue(row, column, m_columns[i]);
    saysNothing = saysNothing && cell.IsNull();
    const bool isText = cell.kind == Cell::Text || cell.kind == Cell::Blob;
    // Nulls are mixed in as well, so that a value keeps its place among the columns.
    m_values = Mix(m_values + cell.kind, isText ? cell.View() : BytesOfValue(cell.i));
  }
  return !saysNothing;
}

uint64_t RowReader::Hash(const MatchingGrid& grid) {
  m_cells.clear();
  // Where parts end and arcs lie goes in before the vertices, so the same vertices divided
  // otherwise give another hash.
  for (const Part& part : m_shape.parts) m_cells.push_back(part.end);
  for (const uint32_t middle : m_shape.arcs) m_cells.push_back(middle);
  for (size_t i = 0; i < m_shape.VertexCount(); ++i) AddCell(m_shape.VertexAt(i), grid, &m_cells);
  return MixCells(m_values, m_cells);
}

bool MatchSame(const NewRows& table, const String& formerRows) {
  RowReader reader(table.columns);
  FreeRows rows(table);
  for (SqliteStatement row(table.connection, table.rows); row.Next();) {
    if (reader.Read(row, 1)) rows.Add(reader.Hash(table.grid), row.Integer(0));
  }
  rows.Sort();
  bool haveAll = true;
  for (SqliteStatement row(table.connection, formerRows); rows.Count() > 0 && row.Next();) {
    const bool hasOne = reader.Read(row, 2) && rows.Give(reader.Hash(table.grid), row.Integer(0), row.Text(1));
    haveAll = haveAll && hasOne;
  }
  // With no free row left the loop stops early, and what haveAll says no longer matters.
  return rows.Count() > 0 && !haveAll;
}

RestMatcher::RestMatcher(const NewRows& table) : m_table(table), m_reader(table.columns) {
  for (SqliteStatement row(m_table.connection, m_table.rows); row.Next();) {
    if (!m_reader.Read(row, 1)) continue;
    m_rows.push_back(ReadRow(row));
    m_alike.insert(m_rows.back().alike);
  }
}

void RestMatcher::AddFormerRows(const String& formerRows) {
  if (m_rows.empty()) return;
  for (SqliteStatement row(m_table.connection, formerRows); row.Next();) {
    if (!m_reader.Read(row, 2)) continue;
    Row former = ReadRow(row);
    // Rows that are the same also have equal values and as many vertices, so this drops no
    // possible partner and keeps the list short.
    if (!m_alike.contains(former.alike)) continue;
    former.guid = row.Text(1);
    m_formerRows.push_back(std::move(former));
  }
}

// Works on what m_reader read last, so Read must have been called for this very row.
RestMatcher::Row RestMatcher::ReadRow(const SqliteStatement& row) {
  const Shape& shape = m_reader.GetShape();
  const size_t count = shape.VertexCount();
  Vertex low{kNoOrdinate, kNoOrdinate}, high = low;
  for (size_t i = 0; i < count; ++i) {
    const Vertex vertex = shape.VertexAt(i);
    low = {std::fmin(low.x, vertex.x), std::fmin(low.y, vertex.y), std::fmin(low.z, vertex.z)};
    high = {std::fmax(high.x, vertex.x), std::fmax(high.y, vertex.y), std::fmax(high.z, vertex.z)};
  }
  return {row.Integer(0), {}, m_reader.Hash(m_table.grid), Mix(m_reader.HashValues(), BytesOfValue(count)), low, high};
}

void RestMatcher::MatchSame() {
  Match([](const Row& row) { return row.same; });
}

// Their lines lie apart, so that each of the four sides of a box can be near those of one grid only: in the fifth both
// places of a row are in the same cells.
void RestMatcher::MatchNearby(double xy, double z) {
  constexpr int kGrids = 5;
  std::vector<int64_t> cells;
  for (int i = 0; i < kGrids; ++i) {
    // With cells of 1, 10.49 and 10.51 round to 10 and 11 at offset 0, but at 0.2 both become 11.
    // This holds for moves of less than a fifth of a cell.
    const MatchingGrid grid{.xy = xy, .z = z, .offset = static_cast<double>(i) / kGrids};
    Match([&](const Row& row) {
      cells.clear();
      AddCell(row.low, grid, &cells);
      AddCell(row.high, grid, &cells);
      return MixCells(row.alike, cells);
    });
  }
}

void RestMatcher::Match(const std::function<uint64_t(const Row& row)>& hash) {
  if (m_rows.empty() || m_formerRows.empty()) return;
  CheckDeadline();
  FreeRows rows(m_table);
  for (const Row& row : m_rows) rows.Add(hash(row), row.id);
  rows.Sort();
  std::unordered_set<int64_t> given;
  for (const Row& former : m_formerRows) {
    if (const auto row = rows.Give(hash(former), former.id, former.guid)) given.insert(*row);
  }
  // Later passes see only the new rows still left. Former rows stay in their list, and Give turns
  // down those that have a partner.
  std::erase_if(m_rows, [&](const Row& row) { return given.contains(row.id); });
}

}  // namespace kelvo::history
