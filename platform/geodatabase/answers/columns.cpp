/*
 * Decides which cells of a row are written as attributes and prepares them for the writers.
 * ChooseColumns settles the columns once, and HookedRow then lends each row to the hook.
 * MomentOfText serves text cells in date columns.
 */
#include "geodatabase/answers/columns.h"

#include <algorithm>
#include <cmath>

namespace kelvo {

int DecimalsFor(double maxAllowableOffset) {
  // The negated test also catches NaN. An offset of 0.5 gives ceil(0.301) + 1 = 2 decimals.
  if (!(maxAllowableOffset > 0)) return -2;
  // Rounding then moves a vertex by a twentieth of the offset at most.
  return static_cast<int>(std::clamp(std::ceil(-std::log10(maxAllowableOffset)) + 1, 0.0, 17.0));
}

namespace answers {

std::vector<Column> ChooseColumns(const Fields& fields, const FeatureFormat& format) {
  std::vector<Column> columns;
  const auto choose = [&](int position, const String& name) {
    const FieldType type = fields[position].type;
    if (type == FieldType::Geometry || (CellKindOf(type) == Cell::Blob && !format.writeBlobs)) return;
    if (std::ranges::find(columns, name, &Column::name) == columns.end()) columns.push_back({position, type, name});
  };
  for (int i = 0; format.columns.empty() && i < fields.Count(); ++i) choose(i, fields[i].name);
  for (const auto& [position, name] : format.columns) {
    if (position < 0 || position >= fields.Count()) Fail(E_INVALIDARG, "The rows have no field " + name + ".");
    choose(position, name);
  }
  return columns;
}

Cell MomentOfText(const Cell& text) {
  const std::optional<DateParts> parts = ParseDateParts(text.View());
  // A local 12:00 at offset +120 becomes 10:00 UTC.
  return parts ? Cell::OfDate(parts->local - parts->offsetMinutes * kMillisecondsPerMinute) : text;
}

const Cell* HookedRow::Pass(const Cell* row) {
  if (!m_hook) return row;
  // The row needs at least count cells; the result is overwritten by the next Pass.
  std::copy_n(row, m_copy.size(), m_copy.begin());
  ThrowIfFailed(m_hook(m_copy));
  return m_copy.data();
}

}  // namespace answers

}  // namespace kelvo
