#pragma once

#include <vector>

#include "geodatabase/feature_writers.h"

// What the JSON and the PBF writer share: which cells of a row become attributes, and as what.
namespace kelvo::answers {

struct Column {
  int position;
  FieldType type;
  String name;
};

// E_INVALIDARG for a position outside the fields.
std::vector<Column> ChooseColumns(const Fields& fields, const FeatureFormat& format);

// The text itself where it is no date.
Cell MomentOfText(const Cell& text);

// A layer may present a day or a time of day as a date.
inline Cell Presented(const Cell& cell, FieldType type) {
  return cell.kind == Cell::Text && type == FieldType::Date ? MomentOfText(cell) : cell;
}

// Runs the hook, if there is one, on a copy of the cells.
class HookedRow {
 public:
  HookedRow(RowHook hook, int count) : m_hook(std::move(hook)), m_copy(count) {}

  const Cell* Pass(const Cell* row);

 private:
  RowHook m_hook;
  std::vector<Cell> m_copy;
};

}  // namespace kelvo::answers
