/*
 * Appends a cell in readable form; dates share the integer member with whole numbers, so the kind
 * decides the reading.
 */
#include "sql/cell_text.h"

#include "base/text.h"

namespace kelvo {

void AppendCellText(const Cell& cell, String* text) {
  if (cell.kind == Cell::Int) *text += std::to_string(cell.i);
  if (cell.kind == Cell::Text) *text += cell.View();
  if (cell.kind == Cell::Date) *text += DateText(ToDate(cell.i));
  if (cell.kind == Cell::Real) *text += NumberText(cell.r);
}

}  // namespace kelvo
