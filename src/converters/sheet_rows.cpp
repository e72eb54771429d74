#include "converters/sheet_rows.h"

#include <algorithm>

#include "geometry/plain_shape.h"

namespace orvane {
namespace {

// The first of "", "_1", "_2" … with which none of the names is that of a field.
String FreeSuffix(const Fields& fields, std::initializer_list<const char*> names) {
  String suffix;
  const auto isTaken = [&](const char* name) { return fields.Find(name + suffix) >= 0; };
  for (int number = 1; std::ranges::any_of(names, isTaken); ++number) suffix = Format("_%d", number);
  return suffix;
}

}  // namespace

SheetRows::SheetRows(const ExportedLayer& layer, bool describeCodes, Coordinates coordinates)
    : m_rows(layer, {.describeCodes = describeCodes}) {
  const Fields& source = m_rows.GetFields();
  const int shape = source.FindType(FieldType::Geometry);
  const bool hasPoints = shape >= 0 && source[shape].geometryType == GeometryType::Point;
  for (int i = 0; i < source.Count(); ++i) {
    if (source[i].type != FieldType::Geometry) {
      m_fields.Add(source[i]);
      m_positions.push_back(i);
    } else if (hasPoints && coordinates == Coordinates::InPlaceOfShape) {
      const String suffix = FreeSuffix(source, {"x", "y"});
      AddCoordinates(suffix, suffix);
    }
  }
  if (hasPoints && coordinates == Coordinates::AtEnd) {
    AddCoordinates(FreeSuffix(m_fields, {"x"}), FreeSuffix(m_fields, {"y"}));
  }
}

void SheetRows::AddCoordinates(const String& xSuffix, const String& ySuffix) {
  m_xColumn = m_fields.Count();
  m_fields.Add({.name = "x" + xSuffix, .type = FieldType::Double});
  m_fields.Add({.name = "y" + ySuffix, .type = FieldType::Double});
  m_positions.insert(m_positions.end(), 2, m_rows.GetFields().FindType(FieldType::Geometry));
}

void SheetRows::ReadPoint(std::string_view stored, Cell* x, Cell* y) {
  *x = *y = Cell();
  ReadPlainShape(stored, m_rows.GetProjector().get(), &m_point);
  if (m_point.IsEmpty()) return;
  if (m_point.VertexCount() > 1) Fail(E_FAIL, "Among its points is a shape that is none.");
  const Vertex place = m_point.VertexAt(0);
  *x = Cell::OfReal(place.x);
  *y = Cell::OfReal(place.y);
}

void SheetRows::ForEach(const ExportedRows::Visit& visit) {
  std::vector<Cell> cells(m_positions.size());
  m_rows.ForEach([&](const Cell* row) {
    for (size_t i = 0; i < cells.size(); ++i) cells[i] = row[m_positions[i]];
    if (m_xColumn >= 0) ReadPoint(cells[m_xColumn].View(), &cells[m_xColumn], &cells[m_xColumn + 1]);
    visit(cells.data());
  });
}

}  // namespace orvane
