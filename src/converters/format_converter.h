#pragma once

// The five converters, and the steps that they share.

#include "com/work.h"
#include "converters/conversion.h"

namespace orvane {

Converted ConvertToCSV(const Conversion& conversion);
Converted ConvertToExcel(const Conversion& conversion);
Converted ConvertToGeoJson(const Conversion& conversion);
Converted ConvertToKML(const Conversion& conversion);
Converted ConvertToShapefiles(const Conversion& conversion);

// A fresh folder for the files of the layers.
path CreateOutputFolder(const Conversion& conversion, std::string_view prefix);
// The archive lies beside the folder and has its name.
path ZipFolder(const path& folder);

// The names of all layers as words that can name files. Where two are the same, each has "L" and its layer id behind
// it.
std::vector<String> BuildUniqueOutputNames(const Conversion& conversion);

// Up to the first failure, whose words then name the layer.
void ForEachLayer(const Conversion& conversion, const Work<void(const ExportedLayer& layer, size_t place)>& work);

// Tells the client and the log what the format could not hold.
void Warn(const ExportedLayer& layer, std::string_view loss, Converted& result);
// The same, unless `count` is 0.
void WarnOfCutTexts(const Conversion& conversion, const ExportedLayer& layer, int64_t count, Converted& result);
void WarnOfInfiniteNumbers(const ExportedLayer& layer, int64_t count, Converted& result);

}  // namespace orvane
