#include "converters/format_converter.h"

#include "base/archive.h"
#include "geodatabase/fit_names.h"
#include "host/host_log.h"
#include "layer/graphic_feature_layer.h"
#include "module/log.h"
#include "request/output_files.h"

namespace orvane {

path CreateOutputFolder(const Conversion& conversion, std::string_view prefix) {
  path folder = CreateUniqueFilePath(conversion.folder.native(), prefix, {});
  CreateFolder(folder);
  return folder;
}

path ZipFolder(const path& folder) {
  const std::vector<path> files = ListFolder(folder);
  path archive = folder.native() + ".zip";
  Zip(archive, files);
  return archive;
}

std::vector<String> BuildUniqueOutputNames(const Conversion& conversion) {
  const std::vector<ExportedLayer>& layers = conversion.layers;
  std::vector<String> names;
  for (const ExportedLayer& layer : layers) names.push_back(FitFileName(layer.layer->name));
  if (NameSet(names.begin(), names.end()).size() == names.size()) return names;
  for (size_t i = 0; i < layers.size(); ++i) names[i] += Format("L%d", layers[i].layer->id);
  return names;
}

void ForEachLayer(const Conversion& conversion, const Work<void(const ExportedLayer& layer, size_t place)>& work) {
  for (size_t place = 0; place < conversion.layers.size(); ++place) {
    const ExportedLayer& layer = conversion.layers[place];
    if (const HRESULT done = Guarded([&] { work(layer, place); }); Failed(done)) {
      Fail(done, Format("%s: %s", layer.layer->DataSourceTypeAndName(), TakeFailureText(done)));
    }
  }
}

void Warn(const ExportedLayer& layer, std::string_view loss, Converted& result) {
  result.warnings.push_back(Format("%s: %s.", layer.layer->DataSourceTypeAndName(), loss));
  LogWarning("FormatConverter::Convert", result.warnings.back());
}

void WarnOfCutTexts(const Conversion& conversion, const ExportedLayer& layer, int64_t count, Converted& result) {
  if (count == 0) return;
  Warn(layer, Format("in %d of its rows a text was too long for the format %s and was cut", count, conversion.format),
       result);
}

void WarnOfInfiniteNumbers(const ExportedLayer& layer, int64_t count, Converted& result) {
  if (count > 0) Warn(layer, Format("in %d of its rows an infinite number became null", count), result);
}

}  // namespace orvane
