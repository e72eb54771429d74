#include "geodatabase/history/row_matching.h"

#include <sqlite3.h>

#include <algorithm>
#include <bit>
#include <cmath>

#include "base/text.h"
#include "geometry/stored.h"

namespace kelvo::history {
namespace {

uint64_t Mix(uint64_t hash, std::string_view bytes) {
  return (std::rotl(hash, 27) ^ std::hash<std::string_view>()(bytes)) * 0x9E3779B97F4A7C15;
}

template <class T>
std::string_view BytesOfValue(const T& value) {
  return {reinterpret_cast<const char*>(&value), sizeof value};
}

bool IsWhole(double number) { return std::trunc(number) == number && std::abs(number) < 0x1p63; }

// Some formats keep fewer than the 17 digits of a fraction: ten count.
double Round(double number) {
  constexpr int kBits = 34;
  int exponent = 0;
  const double fraction = std::frexp(number, &exponent);
  return std::ldexp(std::round(std::ldexp(fraction, kBits)), exponent - kBits);
}

// Columns of another program may hold 3 as '3' or 3.0.
Cell ReadValue(const SqliteStatement& row, int column, const CellForm& form) {
  Cell cell = ReadCell(sqlite3_column_value(row.Handle(), column), form);
  if (cell.kind == Cell::Text) {
    const std::string_view text = cell.View().substr(0, cell.View().find_last_not_of(' ') + 1);
    return text.empty() ? Cell() : Cell::OfText(text);
  }
  if (form.kind != Cell::Int && form.kind != Cell::Real) return cell;
  if (cell.IsNull() && !row.IsNull(column)) {
    if (const auto number = ParseNumber(row.Text(column))) cell = Cell::OfReal(*number);
  }
  if (cell.kind != Cell::Real) return cell;
  if (form.type == FieldType::Single) cell.r = static_cast<float>(cell.r);
  const double number = IsWhole(cell.r) ? cell.r : Round(cell.r);
  return IsWhole(number) ? Cell::OfInt(static_cast<int64_t>(number)) : Cell::OfReal(number);
}

}  // namespace

RowMatcher::RowMatcher(SqliteConnection& connection, String partners, std::vector<CellForm> columns,
                       const MatchingGrid& grid)
    : m_connection(connection), m_partners(std::move(partners)), m_columns(std::move(columns)), m_grid(grid) {}

void RowMatcher::AddRows(const String& sql) {
  for (SqliteStatement row(m_connection, sql); row.Next();) {
    if (const uint64_t hash = Hash(row, 1)) m_rows.push_back({hash, row.Integer(0), 0});
  }
  std::ranges::stable_sort(m_rows, {}, &NewRow::hash);
  m_left = m_rows.size();
}

bool RowMatcher::Match(const String& sql) {
  const size_t before = m_left;
  size_t formerRows = 0;
  SqliteStatement enter(m_connection, Format("INSERT OR IGNORE INTO %s(row, id, guid) VALUES(?, ?, ?)", m_partners));
  for (SqliteStatement row(m_connection, sql); m_left > 0 && row.Next();) {
    ++formerRows;
    const uint64_t hash = Hash(row, 2);
    const auto first = std::ranges::lower_bound(m_rows, hash, {}, &NewRow::hash);
    if (first == m_rows.end() || first->hash != hash) continue;
    const size_t next = first - m_rows.begin() + first->taken;
    if (next == m_rows.size() || m_rows[next].hash != hash) continue;
    enter.Run(m_rows[next].number, row.Integer(0), row.Text(1));
    if (m_connection.Changes() == 0) continue;
    ++first->taken;
    --m_left;
  }
  return m_left > 0 && formerRows > before - m_left;
}

uint64_t RowMatcher::Hash(const SqliteStatement& row, int first) {
  uint64_t hash = 0;
  bool saysNothing = true;
  for (size_t i = 0; i < m_columns.size(); ++i) {
    const int column = first + static_cast<int>(i);
    if (m_columns[i].type == FieldType::Geometry) {
      const uint64_t shape = HashShape(row.Blob(column));
      saysNothing = saysNothing && shape == 0;
      hash = Mix(hash, BytesOfValue(shape));
      continue;
    }
    const Cell cell = ReadValue(row, column, m_columns[i]);
    saysNothing = saysNothing && cell.IsNull();
    const bool isText = cell.kind == Cell::Text || cell.kind == Cell::Blob;
    hash = Mix(hash + cell.kind, isText ? cell.View() : BytesOfValue(cell.i));
  }
  return saysNothing ? 0 : hash;
}

uint64_t RowMatcher::HashShape(std::string_view stored) {
  if (stored.empty()) return 0;
  if (!TryReadStored(stored, nullptr, &m_shape)) return Mix(0, stored);
  if (m_shape.IsEmpty()) return 0;
  m_cells.clear();
  const size_t count = m_shape.VertexCount();
  if (m_grid.isRough) {
    Vertex low = m_shape.VertexAt(0), high = low;
    for (size_t i = 1; i < count; ++i) {
      const Vertex vertex = m_shape.VertexAt(i);
      low = {std::min(low.x, vertex.x), std::min(low.y, vertex.y), std::min(low.z, vertex.z)};
      high = {std::max(high.x, vertex.x), std::max(high.y, vertex.y), std::max(high.z, vertex.z)};
    }
    m_cells.push_back(static_cast<int64_t>(count));
    AddCell(low);
    AddCell(high);
  } else {
    for (const Part& part : m_shape.parts) m_cells.push_back(part.end);
    for (const uint32_t middle : m_shape.arcs) m_cells.push_back(middle);
    for (size_t i = 0; i < count; ++i) AddCell(m_shape.VertexAt(i));
  }
  return Mix(0, {reinterpret_cast<const char*>(m_cells.data()), m_cells.size() * sizeof m_cells[0]});
}

void RowMatcher::AddCell(const Vertex& vertex) {
  m_cells.push_back(std::llround(vertex.x / m_grid.xy + m_grid.offset));
  m_cells.push_back(std::llround(vertex.y / m_grid.xy + m_grid.offset));
  if (m_grid.z > 0) m_cells.push_back(std::isnan(vertex.z) ? 0 : std::llround(vertex.z / m_grid.z + m_grid.offset));
}

}  // namespace kelvo::history
