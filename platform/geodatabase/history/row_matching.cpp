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

// Columns of another program may hold 3 as '3' or 3.0.
Cell ReadValue(const SqliteStatement& row, int column, const CellForm& form) {
  Cell cell = ReadCell(sqlite3_column_value(row.Handle(), column), form);
  if (form.kind != Cell::Int && form.kind != Cell::Real) return cell;
  if (cell.IsNull() && !row.IsNull(column)) {
    if (const auto number = ParseNumber(row.Text(column))) cell = Cell::OfReal(*number);
  }
  const bool isWhole = cell.kind == Cell::Real && std::trunc(cell.r) == cell.r && std::abs(cell.r) < 0x1p63;
  return isWhole ? Cell::OfInt(static_cast<int64_t>(cell.r)) : cell;
}

}  // namespace

RowMatcher::RowMatcher(SqliteConnection& connection, String partners, std::vector<CellForm> columns,
                       const Tolerances& tolerances, bool comparesZ)
    : m_connection(connection),
      m_partners(std::move(partners)),
      m_columns(std::move(columns)),
      m_xy(tolerances.xy),
      m_z(comparesZ ? tolerances.z : 0) {}

void RowMatcher::AddRows(const String& sql) {
  for (SqliteStatement row(m_connection, sql); row.Next();) {
    if (const uint64_t hash = Hash(row, 1)) m_rows.push_back({hash, row.Integer(0), 0});
  }
  std::ranges::stable_sort(m_rows, {}, &NewRow::hash);
  m_left = m_rows.size();
}

void RowMatcher::Match(const String& sql) {
  SqliteStatement enter(m_connection, Format("INSERT OR IGNORE INTO %s(row, id, guid) VALUES(?, ?, ?)", m_partners));
  for (SqliteStatement row(m_connection, sql); m_left > 0 && row.Next();) {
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
}

uint64_t RowMatcher::Hash(const SqliteStatement& row, int first) {
  uint64_t hash = 0;
  bool saysNothing = true;
  for (size_t i = 0; i < m_columns.size(); ++i) {
    const int column = first + static_cast<int>(i);
    saysNothing = saysNothing && row.IsNull(column);
    if (m_columns[i].type == FieldType::Geometry) {
      hash = Mix(hash, BytesOfValue(HashShape(row.Blob(column))));
      continue;
    }
    const Cell cell = ReadValue(row, column, m_columns[i]);
    const bool isText = cell.kind == Cell::Text || cell.kind == Cell::Blob;
    hash = Mix(hash + cell.kind, isText ? cell.View() : BytesOfValue(cell.i));
  }
  return saysNothing ? 0 : hash;
}

uint64_t RowMatcher::HashShape(std::string_view stored) {
  if (stored.empty()) return 0;
  if (!TryReadStored(stored, nullptr, &m_shape)) return Mix(0, stored);
  m_grid.clear();
  for (const Part& part : m_shape.parts) m_grid.push_back(part.end);
  for (const uint32_t middle : m_shape.arcs) m_grid.push_back(middle);
  const size_t stride = m_shape.Stride();
  for (size_t at = 0; at < m_shape.ordinates.size(); at += stride) {
    m_grid.push_back(std::llround(m_shape.ordinates[at] / m_xy));
    m_grid.push_back(std::llround(m_shape.ordinates[at + 1] / m_xy));
    if (m_z > 0 && m_shape.hasZ) m_grid.push_back(std::llround(m_shape.ordinates[at + 2] / m_z));
  }
  return Mix(0, {reinterpret_cast<const char*>(m_grid.data()), m_grid.size() * sizeof m_grid[0]});
}

}  // namespace kelvo::history
