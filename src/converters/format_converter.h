#pragma once

// The five converters, and the steps that they share.

#include <functional>

#include "converters/conversion.h"

namespace orvane {

HRESULT ConvertToCSV(const Conversion& conversion, Converted* result);
HRESULT ConvertToExcel(const Conversion& conversion, Converted* result);
HRESULT ConvertToGeoJson(const Conversion& conversion, Converted* result);
HRESULT ConvertToKML(const Conversion& conversion, Converted* result);
HRESULT ConvertToShapefiles(const Conversion& conversion, Converted* result);

// A fresh folder for the files of the layers.
HRESULT CreateOutputFolder(const Conversion& conversion, std::string_view prefix, path* folder);
// The archive lies beside the folder and has its name.
HRESULT ZipFolder(const path& folder, path* archive);

// The names of all layers as words that can name files. Where two are the same, each has "L" and its layer id behind
// it.
std::vector<String> BuildUniqueOutputNames(const Conversion& conversion);

// Up to the first failure, whose words then name the layer.
HRESULT ForEachLayer(const Conversion& conversion,
                     const std::function<HRESULT(const ExportedLayer& layer, size_t place)>& work);

// Both tell the client and the log, unless `count` is 0.
void WarnOfCutTexts(const Conversion& conversion, const ExportedLayer& layer, int64_t count, Converted* result);
void WarnOfInfiniteNumbers(const ExportedLayer& layer, int64_t count, Converted* result);

}  // namespace orvane
