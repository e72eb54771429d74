#pragma once

#include <string_view>

#include "base/sqlite.h"
#include "geometry/reference.h"

// Spatial references in a GeoPackage's own table, and with tolerances and vertical part in ours.
namespace kelvo {
struct DatasetEntry;
}

namespace kelvo::schema {

// For a class with shapes, whose entry has the catalogue's reference or none: the file says which it is, also when
// another program has saved other data over the table, and the catalogue adds its tolerances. The rows are served also
// without one: in degrees where they may be, else in an unreadable reference.
void CompleteReference(SqliteConnection& connection, DatasetEntry* entry);
// Whether the file says in which reference such coordinates are.
bool NamesReference(SqliteConnection& connection, int32_t srsId);
// The id of its row, which is added when there is none.
int32_t WriteSrs(SqliteConnection& connection, ISpatialReference* reference);

// Empty for null, and null for an empty or unreadable text.
String ReferenceText(ISpatialReference* reference);
ComPtr<ISpatialReference> ReferenceOfText(std::string_view text);

}  // namespace kelvo::schema
