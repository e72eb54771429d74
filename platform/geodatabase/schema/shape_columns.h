#pragma once

#include "geodatabase/schema/catalogue.h"
#include "geometry/stored.h"

// GeoPackage lets a shape of several parts, or one with arcs, stand only in a column that is declared for them, and
// wants each type of curves announced. Other programs go by that: in a column of single polygons they take the island
// of a shape that they edit for a hole.
namespace kelvo::schema {

// Whether shapes keep their arcs in the class.
bool TakesCurves(const DatasetEntry& entry);
// Before a shape is stored. Where the column, which is of `columnType`, is not declared for it, it becomes one that is
// ("MULTIPOLYGON", "MULTICURVE"). The rows that it has stay as they are.
void AdmitShape(SqliteConnection& connection, std::string_view table, std::string_view column,
                std::string_view columnType, const StoredHeader& shape);

}  // namespace kelvo::schema
