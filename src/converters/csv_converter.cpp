// One ".csv" file for each layer; several come as a zip.

#include "converters/format_converter.h"
#include "converters/sheet_rows.h"
#include "geodatabase/csv.h"

namespace orvane {
namespace {

HRESULT WriteTable(const Conversion& conversion, const ExportedLayer& layer, const path& file) {
  SheetRows rows;
  RETURN_IF_FAILED(rows.Open(layer, conversion.domainDescriptions, SheetRows::Coordinates::AtEnd));
  CsvWriter writer;
  const CsvDates dates = conversion.datesInSeconds ? CsvDates::Seconds : CsvDates::Full;
  RETURN_IF_FAILED(writer.Create(file, rows.GetFields(), dates));
  RETURN_IF_FAILED(rows.ForEach([&](const Cell* row) { return writer.Write(row); }));
  return writer.Close();
}

}  // namespace

HRESULT ConvertToCSV(const Conversion& conversion, Converted* result) {
  path folder;
  RETURN_IF_FAILED(CreateOutputFolder(conversion, "_opx_Csv_", &folder));
  const std::vector<String> names = BuildUniqueOutputNames(conversion);
  RETURN_IF_FAILED(ForEachLayer(conversion, [&](const ExportedLayer& layer, size_t place) {
    result->file = folder / (names[place] + ".csv");
    return WriteTable(conversion, layer, result->file);
  }));
  return names.size() == 1 ? S_OK : ZipFolder(folder, &result->file);
}

}  // namespace orvane
