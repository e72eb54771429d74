#include "sql/cell_text.h"

#include <cmath>
#include <limits>

#include "base/text.h"

namespace kelvo {

void AppendCellText(const Cell& cell, FieldType type, String* text) {
  if (cell.kind == Cell::Int) *text += std::to_string(cell.i);
  if (cell.kind == Cell::Text) *text += cell.View();
  if (cell.kind == Cell::Date) *text += DateText(ToDate(cell.i));
  if (cell.kind != Cell::Real) return;
  // A float that was widened would show digits that it never had.
  const bool isFloat = type == FieldType::Single && std::abs(cell.r) <= std::numeric_limits<float>::max();
  *text += isFloat ? NumberText(static_cast<float>(cell.r)) : NumberText(cell.r);
}

}  // namespace kelvo
