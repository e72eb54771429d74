#pragma once

// Rows as the records of a ".dbf" file. They are spelt here because shapelib cuts texts inside a character, writes
// 1e30 as 1e23, and 1.5e-20 as 0.

#include <vector>

#include "sql/fields.h"

namespace kelvo::shapefile {

struct Column {
  // Among the cells of a row.
  int position = 0;
  String name;
  char type = 'C';
  int width = 0, decimals = 0;
};

// For all fields but shapes and blobs.
std::vector<Column> ColumnsOf(const Fields& fields);
// With the mark in front that says "not deleted". False when a text was cut; a number that does not fit is refused.
bool SpellRecord(const std::vector<Column>& columns, const Cell* row, String* record);

}  // namespace kelvo::shapefile
