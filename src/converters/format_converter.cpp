#include "converters/format_converter.h"

#include "base/archive.h"
#include "geodatabase/fit_names.h"
#include "geodatabase/text_files.h"
#include "host/host_log.h"
#include "layer/graphic_feature_layer.h"
#include "layer/time_fields.h"
#include "module/log.h"
#include "request/output_files.h"
#include "sql/date_zone.h"

namespace orvane {

HRESULT CreateOutputFolder(const Conversion& conversion, std::string_view prefix, OutputFolder* folder) {
  folder->place = CreateUniqueFilePath(conversion.folder.native(), prefix, {});
  return CreateWorkspace(kTextFolderFactory, folder->place.native(), folder->workspace.Out());
}

HRESULT ZipFolder(const OutputFolder& folder, path* archive) {
  std::vector<path> files;
  RETURN_IF_FAILED(ListFolder(folder.place, &files));
  *archive = folder.place.native() + ".zip";
  return Zip(*archive, files);
}

HRESULT GetValidName(const OutputFolder& folder, const ExportedLayer& layer, String* name) {
  return FitTableName(folder.workspace, layer.layer->name, name);
}

HRESULT BuildUniqueOutputNames(const Conversion& conversion, const OutputFolder& folder, std::vector<String>* names) {
  const std::vector<ExportedLayer>& layers = conversion.layers;
  for (const ExportedLayer& layer : layers) RETURN_IF_FAILED(GetValidName(folder, layer, &names->emplace_back()));
  if (NameSet(names->begin(), names->end()).size() == names->size()) return S_OK;
  for (size_t i = 0; i < layers.size(); ++i) (*names)[i] += Format("L%d", layers[i].layer->id);
  return S_OK;
}

HRESULT ForEachLayer(const Conversion& conversion,
                     const std::function<HRESULT(const ExportedLayer& layer, size_t place)>& work) {
  for (size_t place = 0; place < conversion.layers.size(); ++place) {
    const ExportedLayer& layer = conversion.layers[place];
    DateZoneScope dates;
    EnterZoneOfDates(*layer.layer, &dates);
    if (const HRESULT done = work(layer, place); Failed(done)) {
      return Refuse(done, Format("%s: %s", layer.layer->DataSourceTypeAndName(), TakeFailureText(done)));
    }
  }
  return S_OK;
}

namespace {

void Warn(const ExportedLayer& layer, int64_t count, const String& loss, Converted* result) {
  if (count == 0) return;
  result->warnings.push_back(Format("%s: in %d of its rows %s.", layer.layer->DataSourceTypeAndName(), count, loss));
  LogWarning("FormatConverter::Convert", result->warnings.back());
}

}  // namespace

void WarnOfCutTexts(const Conversion& conversion, const ExportedLayer& layer, int64_t count, Converted* result) {
  Warn(layer, count, Format("a text was too long for the format %s and was cut", conversion.format), result);
}

void WarnOfInfiniteNumbers(const ExportedLayer& layer, int64_t count, Converted* result) {
  Warn(layer, count, "an infinite number became null", result);
}

}  // namespace orvane
