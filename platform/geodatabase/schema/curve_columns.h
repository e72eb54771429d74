#pragma once

#include "geodatabase/schema/catalogue.h"

// GeoPackage lets a shape with arcs stand only in a column that is declared for curves, and wants each type of them
// announced.
namespace kelvo::schema {

// Whether shapes keep their arcs in the class.
bool TakesCurves(const DatasetEntry& entry);
// Before a shape of a type beyond the seven of plain GeoPackage ("MULTICURVE") is stored. A column of straight lines or
// polygons becomes one of curves.
void RegisterShapeType(SqliteConnection& connection, std::string_view table, std::string_view column,
                       std::string_view type);

}  // namespace kelvo::schema
