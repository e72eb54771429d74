// One workbook with a sheet for each layer, and further sheets for a layer with more rows than one holds.

#include <algorithm>
#include <chrono>

#include "base/office.h"
#include "base/text_limits.h"
#include "converters/format_converter.h"
#include "converters/sheet_rows.h"
#include "layer/graphic_feature_layer.h"

namespace orvane {
namespace {

// "road_map_2_20240219T101500Z.xlsx" for two layers, the first of which is "road map".
String WorkbookName(const Conversion& conversion) {
  String name = SafeFileName(conversion.layers.front().layer->name);
  std::ranges::replace_if(name, [](char letter) { return letter == ' ' || letter == '.'; }, '_');
  if (conversion.layers.size() > 1) name += Format("_%d", conversion.layers.size());
  Calendar now;
  ToCalendar(Now(), &now);
  return Format("%s_%04d%02d%02dT%02d%02d%02dZ.xlsx", name, now.year, now.month, now.day, now.hour, now.minute,
                now.second);
}

// What there is room for of the layer's name, and the nanoseconds since 1970 in steps of 100.
String SheetName(const String& layerName) {
  const std::chrono::nanoseconds now = std::chrono::system_clock::now().time_since_epoch();
  const String suffix = Format("_%d", now.count() / 100 * 100);
  return String(FirstBytes(layerName, Workbook::kMostNameCharacters - suffix.size())) + suffix;
}

CellStyle StyleOf(FieldType type) {
  const Cell::Kind kind = CellKindOf(type);
  if (kind == Cell::Int) return CellStyle::whole;
  if (kind == Cell::Real) return CellStyle::decimal;
  return kind == Cell::Date ? CellStyle::dateTime : CellStyle::text;
}

// The sheets of one layer.
class LayerSheets {
 public:
  LayerSheets(Workbook& book, const String& name, const Fields& fields)
      : m_book(book), m_name(name), m_fields(fields) {}

  void StartSheet() {
    m_sheet = &m_book.AddSheet(SheetName(m_name));
    m_row = 0;
    for (uint16_t column = 0; column < m_fields.Count(); ++column) {
      m_sheet->SetText(m_row, column, m_fields[column].name, CellStyle::heading);
    }
  }

  void AddRow(const Cell* row) {
    if (m_row + 1 == Workbook::kMostRows) StartSheet();
    ++m_row;
    bool isCut = false;
    for (uint16_t column = 0; column < m_fields.Count(); ++column) {
      isCut |= !SetCell(column, row[column]);
    }
    m_cutRows += isCut;
  }

  int64_t CutRows() const { return m_cutRows; }

 private:
  // False when its text was cut.
  bool SetCell(uint16_t column, const Cell& cell) {
    const FieldType type = m_fields[column].type;
    const CellStyle style = StyleOf(type);
    if (cell.kind == Cell::Int) return m_sheet->SetInteger(m_row, column, cell.i, style);
    if (cell.kind == Cell::Date) return m_sheet->SetDate(m_row, column, ToDate(cell.i), style);
    if (cell.kind != Cell::Real) return m_sheet->SetText(m_row, column, cell.View(), style);
    return m_sheet->SetNumber(m_row, column, cell.r, style);
  }

  Workbook& m_book;
  const String& m_name;
  const Fields& m_fields;
  Workbook::Sheet* m_sheet = nullptr;
  // The last that was written.
  uint32_t m_row = 0;
  int64_t m_cutRows = 0;
};

}  // namespace

Converted ConvertToExcel(const Conversion& conversion) {
  Converted result{.file = conversion.folder / WorkbookName(conversion)};
  Workbook book;
  book.Create(result.file);
  ForEachLayer(conversion, [&](const ExportedLayer& layer, size_t) {
    SheetRows rows(layer, conversion.domainDescriptions, SheetRows::Coordinates::InPlaceOfShape);
    LayerSheets sheets(book, layer.layer->name, rows.GetFields());
    sheets.StartSheet();
    rows.ForEach([&](const Cell* row) { sheets.AddRow(row); });
    WarnOfCutTexts(conversion, layer, sheets.CutRows(), result);
  });
  book.Save();
  return result;
}

}  // namespace orvane
