// One ".csv" file for each layer; several come as a zip.

#include "converters/format_converter.h"
#include "converters/sheet_rows.h"
#include "geodatabase/text_files.h"

namespace orvane {
namespace {

// It tells the workspace how to write the table, and is not handed out.
constexpr char kSchemaFile[] = "schema.ini";

HRESULT WriteSchema(const Conversion& conversion, const OutputFolder& folder, const String& name) {
  return WriteWholeFile(folder.place / kSchemaFile,
                        Format("[%s.csv]\r\nFormat=CSVDelimited\r\nColNameHeader=True\r\nCharacterSet=65001\r\n%s",
                               name, conversion.datesInSeconds ? "DateTimeFormat=yyyy-MM-ddTHH:mm:ss\r\n" : ""));
}

HRESULT WriteTable(const Conversion& conversion, const ExportedLayer& layer, const OutputFolder& folder,
                   const String& name) {
  SheetRows rows;
  ComPtr<ITable> table;
  ComPtr<IInsertCursor> cursor;
  RETURN_IF_FAILED(rows.Open(layer, conversion.domainDescriptions, SheetRows::Coordinates::AtEnd));
  RETURN_IF_FAILED(WriteSchema(conversion, folder, name));
  RETURN_IF_FAILED(folder.workspace->CreateClass({.name = name, .fields = rows.GetFields()}, nullptr, table.Out()));
  RETURN_IF_FAILED(table->OpenInsert(true, cursor.Out()));
  const auto lines = query<ITextInsert>(cursor);
  RETURN_IF_FAILED(rows.ForEach([&](const Cell* row) { return lines->InsertCells(row); }));
  return cursor->Flush();
}

}  // namespace

HRESULT ConvertToCSV(const Conversion& conversion, Converted* result) {
  OutputFolder folder;
  std::vector<String> names;
  RETURN_IF_FAILED(CreateOutputFolder(conversion, "_opx_Csv_", &folder));
  RETURN_IF_FAILED(BuildUniqueOutputNames(conversion, folder, &names));
  RETURN_IF_FAILED(ForEachLayer(conversion, [&](const ExportedLayer& layer, size_t place) {
    return WriteTable(conversion, layer, folder, names[place]);
  }));
  RETURN_IF_FAILED(RemoveTree(folder.place / kSchemaFile));
  if (names.size() != 1) return ZipFolder(folder, &result->file);
  result->file = folder.place / (names[0] + ".csv");
  return S_OK;
}

}  // namespace orvane
