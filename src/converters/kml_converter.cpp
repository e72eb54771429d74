// One ".kmz" file for each layer, drawn as the map draws it; of several layers a zip. Tables are left out.

#include <algorithm>

#include "com/persist.h"
#include "converters/format_converter.h"
#include "geodatabase/fit_names.h"
#include "layer/graphic_feature_layer.h"
#include "layer/output_encoding.h"
#include "map/kml_export.h"

namespace orvane {
namespace {

HRESULT PutDatesInUtc(const GraphicFeatureLayer& layer, const Fields& fields, RowHook* hook) {
  TimeTransformers time;
  ComPtr<ITimeReference> utc;
  RETURN_IF_FAILED(CreateTimeReference("UTC", utc.Out()));
  RETURN_IF_FAILED(CreateTimeTransformers(layer, fields, utc, &time));
  *hook = [time](std::span<Cell> cells) { return time.Transform(cells); };
  return S_OK;
}

HRESULT ExportLayer(const ExportedLayer& layer, const path& file) {
  ComPtr<IUnknown> copy;
  RETURN_IF_FAILED(CloneOrShare(layer.layer->source.mapLayer, copy.Out()));
  const auto drawn = query<IMapLayer>(copy);
  RETURN_IF_FAILED(drawn->PutDataSource(layer.table));
  return ExportKmz(drawn, layer.filter, file.native(), std::bind_front(PutDatesInUtc, std::cref(*layer.layer)));
}

}  // namespace

HRESULT ConvertToKML(const Conversion& conversion, Converted* result) {
  if (std::ranges::all_of(conversion.layers, &GraphicFeatureLayer::IsTable, &ExportedLayer::layer)) {
    return Refuse(E_FAIL, "KML holds only layers with shapes.");
  }
  const bool isSeveral = conversion.layers.size() > 1;
  path folder;
  RETURN_IF_FAILED(CreateOutputFolder(conversion, "_opx_Kml_", &folder));
  RETURN_IF_FAILED(ForEachLayer(conversion, [&](const ExportedLayer& layer, size_t) {
    if (layer.layer->IsTable()) return S_OK;
    String name = FitFileName(layer.layer->name);
    // Clients know these names with their blank.
    if (isSeveral) name += Format("_ %d", layer.layer->id);
    result->file = folder / (name + ".kmz");
    return ExportLayer(layer, result->file);
  }));
  return isSeveral ? ZipFolder(folder, &result->file) : S_OK;
}

}  // namespace orvane
