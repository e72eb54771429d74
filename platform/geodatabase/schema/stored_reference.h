#pragma once

#include <string_view>

#include "base/sqlite.h"
#include "geometry/reference.h"

// Spatial references in a GeoPackage's own table, and with tolerances and vertical part in ours.
namespace kelvo::schema {

// The unknown reference for an id or a definition that means nothing to us: the rows can be served all the same.
HRESULT ReadSrs(SqliteConnection& connection, int32_t srsId, ComPtr<ISpatialReference>* reference);
// The id of its row, which is added when there is none.
HRESULT WriteSrs(SqliteConnection& connection, ISpatialReference* reference, int32_t* srsId);

// Empty for null, and null for an empty or unreadable text.
String ReferenceText(ISpatialReference* reference);
ComPtr<ISpatialReference> ReferenceOfText(std::string_view text);

}  // namespace kelvo::schema
