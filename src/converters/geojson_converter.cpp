// One FeatureCollection that holds the features of all layers, one layer after the other.

#include <algorithm>
#include <cmath>
#include <span>

#include "converters/exported_rows.h"
#include "converters/format_converter.h"
#include "geodatabase/feature_writers.h"
#include "json/writer.h"
#include "module/logged_step.h"
#include "request/output_files.h"
#include "writers/cursor_answers.h"

namespace orvane {
namespace {

constexpr char kConvert[] = "GeoJsonFormatConverter::Convert";

bool HasInfiniteNumber(std::span<const Cell> row) {
  return std::ranges::any_of(row, [](const Cell& cell) { return cell.kind == Cell::Real && std::isinf(cell.r); });
}

void WriteFeatures(const Conversion& conversion, const ExportedLayer& layer, JSONWriter& writer, Converted& result) {
  const ExportedRows::Options options{.describeCodes = conversion.domainDescriptions, .withBlobs = true};
  ExportedRows rows = Logged([&] { return ExportedRows(layer, options); }, kConvert,
                             "Failed to get cursor for dataset: %s", layer.table->Name());
  const ShapeParameters shapes{.returnZ = true, .multipatchOption = MultipatchOption::EmbedMaterials};
  // Rows of two layers may have the same id.
  FeatureFormat format{
      .shape = ShapeOutputFor(*layer.layer, shapes, rows.Reference()), .writeBlobs = true, .writeId = false};
  format.shape.format = ShapeFormat::GeoJson;
  format.shape.projector = rows.GetProjector();
  FeatureJSON features(writer, rows.GetFields(), format);
  int64_t infinite = 0;
  const auto writeRow = [&](const Cell* row) {
    infinite += HasInfiniteNumber({row, static_cast<size_t>(rows.GetFields().Count())});
    features.Write(row);
  };
  Logged([&] { rows.ForEach(writeRow); }, kConvert, "Failed to write row for dataset: %s", layer.table->Name());
  WarnOfInfiniteNumbers(layer, infinite, result);
}

}  // namespace

Converted ConvertToGeoJson(const Conversion& conversion) {
  Converted result{.file = CreateUniqueFilePath(conversion.folder.native(), "_opx_GeoJson_", "geojson")};
  const ComPtr<IStream> stream = Logged([&] { return CreateFile(result.file.native()); }, kConvert,
                                        "Failed to create geoJson file: %s", result.file.native());
  JSONWriter writer(stream);
  writer.StartObject();
  writer.Write(c_type, "FeatureCollection");
  ISpatialReference* const reference = conversion.reference;
  if (!reference || reference->CurrentCode() != kWgs84) AppendCrs(reference, writer.Raw("crs"));
  writer.StartArray(c_features);
  ForEachLayer(conversion,
               [&](const ExportedLayer& layer, size_t) { WriteFeatures(conversion, layer, writer, result); });
  writer.EndArray();
  writer.EndObject();
  writer.Finish();
  ThrowIfFailed(stream->Commit());
  return result;
}

}  // namespace orvane
