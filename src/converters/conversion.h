#pragma once

// Layers in the formats of other programs. A converter reads the rows where they are, and only those of the filters
// that it is given: they hold all that the service keeps from the caller.

#include <set>
#include <string_view>
#include <vector>

#include "base/files.h"
#include "base/text.h"
#include "geodatabase/filter.h"
#include "geodatabase/table.h"
#include "module/platform.h"

namespace orvane {

class GraphicFeatureLayer;

struct ExportedLayer {
  const GraphicFeatureLayer* layer = nullptr;
  ComPtr<ITable> table;
  // Condition, area, fields and output reference. The datum transformations are in force while Convert runs.
  ComPtr<IQueryFilter> filter;
  // The names of those fields.
  std::set<String, NoCaseLess> fields;
};

struct Conversion {
  // A word of syncDataFormats.
  std::string_view format;
  // At least one.
  std::vector<ExportedLayer> layers{};
  // The output reference of them all; null for none.
  ComPtr<ISpatialReference> reference;
  // The converter's own, for its result and whatever else it needs; the caller removes it.
  path folder;
  bool datesInSeconds = false;
  // Coded values are written by their names.
  bool domainDescriptions = false;
};

struct Converted {
  // The one to hand out, which lies in the folder.
  path file;
  // What the format could not hold, in words for the client.
  std::vector<String> warnings{};
};

// E_NOTIMPL for a format without a converter.
Converted Convert(const Conversion& conversion);
// Of the file that comes of that many layers. Empty without a converter.
std::string_view ExtensionOfExport(std::string_view format, size_t layers);

}  // namespace orvane
