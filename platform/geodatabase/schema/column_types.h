#pragma once

#include <string_view>

#include "sql/fields.h"

// Field types and the types of a GeoPackage's columns.
namespace kelvo::schema {

// The declared type of the column that holds such a field.
String ColumnType(const Field& field);
// Sets type and length from the declared type of a column that holds no shapes.
void ReadColumnType(std::string_view declared, Field* field);
// Any for the names that stand for several kinds.
GeometryType GeometryTypeOfColumn(std::string_view declared);
// Whether a column of that type of numbers has room for those of the other, and for more.
bool IsWider(FieldType type, FieldType other);
// The length of a field of that type that names none.
int32_t UsualLength(FieldType type);

}  // namespace kelvo::schema
