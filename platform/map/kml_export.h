#pragma once

// A layer as a KMZ file: a zip that holds "doc.kml", with a style for each class of the layer's renderer and a
// placemark for each row.

#include <string_view>

#include "geodatabase/filter.h"

namespace kelvo {

class IMapLayer;

// The filter's fields and rows, in WGS 84 by the datum scope in force. The filter carries all that is kept from the
// caller, and says how the dates are stored: neither the layer's definition nor its hidden fields are applied again.
// The file is complete or absent.
void ExportKmz(IMapLayer* layer, const QueryFilter& filter, std::string_view file);

}  // namespace kelvo
