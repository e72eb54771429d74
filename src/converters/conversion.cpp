#include "converters/conversion.h"

#include "base/text.h"
#include "com/error_info.h"
#include "converters/format_converter.h"
#include "json/vocabulary.h"

namespace orvane {
namespace {

constexpr std::pair<std::string_view, decltype(&ConvertToCSV)> kConverters[] = {
    {names::SyncDataFormat::CSV, ConvertToCSV},         {names::SyncDataFormat::SHAPEFILE, ConvertToShapefiles},
    {names::SyncDataFormat::GeoJson, ConvertToGeoJson}, {names::SyncDataFormat::KML, ConvertToKML},
    {names::SyncDataFormat::Excel, ConvertToExcel},
};

}  // namespace

HRESULT Convert(const Conversion& conversion, Converted* result) {
  for (const auto& converter : kConverters) {
    if (converter.first == conversion.format) return Guarded([&] { return converter.second(conversion, result); });
  }
  return Refuse(E_NOTIMPL, Format("There is no converter for the dataFormat %s.", conversion.format));
}

}  // namespace orvane
