// One ".csv" file for each layer; several come as a zip.

#include "converters/format_converter.h"
#include "converters/sheet_rows.h"
#include "geodatabase/csv.h"

namespace orvane {
namespace {

void WriteTable(const Conversion& conversion, const ExportedLayer& layer, const path& file) {
  SheetRows rows(layer, conversion.domainDescriptions, SheetRows::Coordinates::AtEnd);
  CsvWriter writer(file, rows.GetFields(), conversion.datesInSeconds ? CsvDates::Seconds : CsvDates::Full);
  rows.ForEach([&](const Cell* row) { writer.Write(row); });
  writer.Close();
}

}  // namespace

Converted ConvertToCSV(const Conversion& conversion) {
  const path folder = CreateOutputFolder(conversion, "_opx_Csv_");
  const std::vector<String> names = BuildUniqueOutputNames(conversion);
  const auto fileOf = [&](size_t place) { return folder / (names[place] + ".csv"); };
  ForEachLayer(conversion,
               [&](const ExportedLayer& layer, size_t place) { WriteTable(conversion, layer, fileOf(place)); });
  return {.file = names.size() == 1 ? fileOf(0) : ZipFolder(folder)};
}

}  // namespace orvane
