#pragma once

// A layer as a KMZ file: a zip that holds "doc.kml", with a style for each class of the layer's renderer and a
// placemark for each row.

#include <functional>
#include <string_view>

#include "geodatabase/feature_writers.h"
#include "geodatabase/filter.h"

namespace kelvo {

class IMapLayer;

// Says what is done to each row with these fields before it is written.
using HookMaker = std::function<RowHook(const Fields& fields)>;

// The filter's fields and rows, in WGS 84 by the datum scope in force. The filter carries all that is kept from the
// caller: neither the layer's definition nor its hidden fields are applied again. The file is complete or absent.
void ExportKmz(IMapLayer* layer, const QueryFilter& filter, std::string_view file, const HookMaker& makeHook);

}  // namespace kelvo
