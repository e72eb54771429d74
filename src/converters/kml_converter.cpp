// One ".kmz" file for each layer, drawn as the map draws it; of several layers a zip. Tables are left out.

#include <algorithm>

#include "converters/format_converter.h"
#include "geodatabase/fit_names.h"
#include "layer/graphic_feature_layer.h"
#include "map/kml_export.h"

namespace orvane {
namespace {

void ExportLayer(const ExportedLayer& layer, const path& file) {
  const ComPtr<IMapLayer> copy = layer.layer->source.mapLayer->MakeCopy();
  copy->PutDataSource(layer.table);
  ExportKmz(copy, layer.filter->Value(), file.native());
}

}  // namespace

Converted ConvertToKML(const Conversion& conversion) {
  if (std::ranges::all_of(conversion.layers, &GraphicFeatureLayer::IsTable, &ExportedLayer::layer)) {
    Fail(E_INVALIDARG, "KML holds only layers with shapes.");
  }
  const bool isSeveral = conversion.layers.size() > 1;
  const path folder = CreateOutputFolder(conversion, "_opx_Kml_");
  Converted result;
  ForEachLayer(conversion, [&](const ExportedLayer& layer, size_t) {
    if (layer.layer->IsTable()) return Warn(layer, "KML holds no tables, so it was left out", result);
    String name = FitFileName(layer.layer->name);
    // Clients know these names with their blank.
    if (isSeveral) name += Format("_ %d", layer.layer->id);
    result.file = folder / (name + ".kmz");
    ExportLayer(layer, result.file);
  });
  if (isSeveral) result.file = ZipFolder(folder);
  return result;
}

}  // namespace orvane
