#pragma once

// The five converters, and the steps that they share.

#include <functional>

#include "converters/conversion.h"
#include "geodatabase/workspace.h"

namespace orvane {

HRESULT ConvertToCSV(const Conversion& conversion, Converted* result);
HRESULT ConvertToExcel(const Conversion& conversion, Converted* result);
HRESULT ConvertToGeoJson(const Conversion& conversion, Converted* result);
HRESULT ConvertToKML(const Conversion& conversion, Converted* result);
HRESULT ConvertToShapefiles(const Conversion& conversion, Converted* result);

// A fresh folder for the files of the layers.
struct OutputFolder {
  path place;
  // Of text files.
  ComPtr<IWorkspace> workspace;
};
HRESULT CreateOutputFolder(const Conversion& conversion, std::string_view prefix, OutputFolder* folder);
// The archive lies beside the folder and has its name.
HRESULT ZipFolder(const OutputFolder& folder, path* archive);

// The layer's name as a word that can name a file.
HRESULT GetValidName(const OutputFolder& folder, const ExportedLayer& layer, String* name);
// The valid names of all layers. Where two are the same, each has "L" and its layer id behind it.
HRESULT BuildUniqueOutputNames(const Conversion& conversion, const OutputFolder& folder, std::vector<String>* names);

// Up to the first failure, whose words then name the layer.
HRESULT ForEachLayer(const Conversion& conversion,
                     const std::function<HRESULT(const ExportedLayer& layer, size_t place)>& work);

// Both tell the client and the log, unless `count` is 0.
void WarnOfCutTexts(const Conversion& conversion, const ExportedLayer& layer, int64_t count, Converted* result);
void WarnOfInfiniteNumbers(const ExportedLayer& layer, int64_t count, Converted* result);

}  // namespace orvane
