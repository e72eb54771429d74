#pragma once

// The rows of one layer for formats that are nothing but a table: a point becomes two columns, other shapes are left
// out.

#include "converters/exported_rows.h"

namespace orvane {

class SheetRows {
 public:
  // Where x and y stand, and how they give way to fields of those names.
  enum class Coordinates {
    // Each with the first number that frees its own name: "x_1", "y".
    AtEnd,
    // Both with the first number that frees both: "x_1", "y_1".
    InPlaceOfShape,
  };

  SheetRows(const ExportedLayer& layer, bool describeCodes, Coordinates coordinates);

  const Fields& GetFields() const { return m_fields; }
  void ForEach(const ExportedRows::Visit& visit);

 private:
  void AddCoordinates(const String& xSuffix, const String& ySuffix);
  void ReadPoint(std::string_view stored, Cell* x, Cell* y);

  ExportedRows m_rows;
  Fields m_fields;
  // Of each field among those of `m_rows`. The coordinates have that of the shape.
  std::vector<int> m_positions;
  // -1 without coordinates; y follows it.
  int m_xColumn = -1;
  Shape m_point;
};

}  // namespace orvane
