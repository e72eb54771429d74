#include "converters/conversion.h"

#include <algorithm>

#include "base/text.h"
#include "converters/format_converter.h"
#include "json/vocabulary.h"

namespace orvane {
namespace {

struct Converter {
  std::string_view format;
  Converted (*convert)(const Conversion& conversion);
  std::string_view extension;
  // Where several layers come as an archive.
  std::string_view extensionOfSeveral = extension;
};

constexpr Converter kConverters[] = {
    {"CSV", ConvertToCSV, ".csv", ".zip"},     {"SHAPEFILE", ConvertToShapefiles, ".zip"},
    {"GeoJson", ConvertToGeoJson, ".geojson"}, {"KML", ConvertToKML, ".kmz", ".zip"},
    {"Excel", ConvertToExcel, ".xlsx"},
};

const Converter* FindConverter(std::string_view format) {
  const auto* found = std::ranges::find(kConverters, format, &Converter::format);
  return found == std::end(kConverters) ? nullptr : found;
}

}  // namespace

Converted Convert(const Conversion& conversion) {
  if (const Converter* converter = FindConverter(conversion.format)) return converter->convert(conversion);
  Fail(E_NOTIMPL, Format("There is no converter for the dataFormat %s.", conversion.format));
}

std::string_view ExtensionOfExport(std::string_view format, size_t layers) {
  const Converter* converter = FindConverter(format);
  return !converter ? "" : layers == 1 ? converter->extension : converter->extensionOfSeveral;
}

}  // namespace orvane
