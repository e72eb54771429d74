/*
 * Maps field types to the declared column types of a GeoPackage and back, by searching fixed
 * tables from the top, so the order of their rows decides the result. ColumnType goes from field
 * to declaration, ReadColumnType and GeometryTypeOfColumn go back. The way back is not exact: an
 * XML field is written as TEXT, and TEXT is read as String.
 */
#include "geodatabase/schema/column_types.h"

#include <algorithm>

#include "base/text.h"

namespace kelvo::schema {
namespace {

// A length of 0 means that the type itself sets none.
struct TypeRow {
  FieldType type;
  std::string_view column;
  int32_t length;
};

// The first row of a field type is what we write, the first of a column type what we read.
constexpr TypeRow kTypes[] = {
    {FieldType::SmallInteger, "SMALLINT", 2},
    {FieldType::SmallInteger, "TINYINT", 2},
    {FieldType::SmallInteger, "BOOLEAN", 2},
    {FieldType::Integer, "MEDIUMINT", 4},
    {FieldType::BigInteger, "INTEGER", 8},
    {FieldType::OID, "INTEGER", 8},
    {FieldType::Single, "FLOAT", 4},
    {FieldType::Double, "DOUBLE", 8},
    {FieldType::String, "TEXT", 0},
    {FieldType::XML, "TEXT", 0},
    {FieldType::Date, "DATETIME", 8},
    {FieldType::Date, "TIMESTAMP", 8},
    {FieldType::Blob, "BLOB", 0},
    {FieldType::Raster, "BLOB", 0},
    {FieldType::GUID, "TEXT(38)", 38},
    {FieldType::GlobalID, "TEXT(38)", 38},
    {FieldType::DateOnly, "DATE", 8},
    {FieldType::TimeOnly, "TEXT", 8},
    {FieldType::TimestampOffset, "TEXT", 10},
};

// For the types that GeoPackage does not know: by a part of the name, as SQLite itself does it.
constexpr std::pair<std::string_view, FieldType> kAffinities[] = {
    {"POINT", FieldType::Blob},  {"INT", FieldType::BigInteger}, {"REAL", FieldType::Double},
    {"FLOA", FieldType::Double}, {"DOUB", FieldType::Double},    {"NUM", FieldType::Double},
    {"DEC", FieldType::Double},  {"BLOB", FieldType::Blob},
};

// The first row of a geometry type is the one ColumnType writes, so a polyline column becomes
// MULTILINESTRING. Moving LINESTRING above it would change the columns of new tables.
constexpr std::pair<std::string_view, GeometryType> kGeometryTypes[] = {
    {"POINT", GeometryType::Point},
    {"MULTIPOINT", GeometryType::Multipoint},
    {"MULTILINESTRING", GeometryType::Polyline},
    {"LINESTRING", GeometryType::Polyline},
    {"CIRCULARSTRING", GeometryType::Polyline},
    {"COMPOUNDCURVE", GeometryType::Polyline},
    {"CURVE", GeometryType::Polyline},
    {"MULTICURVE", GeometryType::Polyline},
    {"MULTIPOLYGON", GeometryType::Polygon},
    {"POLYGON", GeometryType::Polygon},
    {"CURVEPOLYGON", GeometryType::Polygon},
    {"SURFACE", GeometryType::Polygon},
    {"MULTISURFACE", GeometryType::Polygon},
};

// Whole names come first, then parts of names: BIGINT has no row of its own and becomes BigInteger
// through INT. POINT must stand before INT in kAffinities because it contains it.
FieldType FieldTypeOfColumn(std::string_view name) {
  for (const TypeRow& row : kTypes) {
    if (row.column == name) return row.type;
  }
  for (const auto& [part, type] : kAffinities) {
    if (name.find(part) != std::string_view::npos) return type;
  }
  return FieldType::String;
}

}  // namespace

String ColumnType(const Field& field) {
  if (field.type == FieldType::Geometry) {
    for (const auto& [name, type] : kGeometryTypes) {
      if (type == field.geometryType) return String(name);
    }
    return "GEOMETRY";
  }
  if (field.type == FieldType::String && field.length > 0) return Format("TEXT(%d)", field.length);
  for (const TypeRow& row : kTypes) {
    if (row.type == field.type) return String(row.column);
  }
  Fail(E_INVALIDARG, Format("The field '%s' has no known type.", field.name));
}

// The name is cut at the parenthesis, so "text(50)" gives String with length 50, and the TEXT(38)
// of a GUID comes back as String with length 38.
void ReadColumnType(std::string_view declared, Field* field) {
  const auto [name, size] = SplitOnce(declared, '(');
  field->type = FieldTypeOfColumn(ToUpper(Trim(name)));
  field->length = field->type == FieldType::String
                      ? static_cast<int32_t>(std::clamp<int64_t>(LeadingInteger(size), 0, INT32_MAX))
                      : UsualLength(field->type);
}

GeometryType GeometryTypeOfColumn(std::string_view declared) {
  for (const auto& [name, type] : kGeometryTypes) {
    if (EqualNoCase(name, declared)) return type;
  }
  return GeometryType::Any;
}

// The order of kNumbers is the rule. A type that is no number is found at the end, which makes the
// result false on either side; equal types are not wider.
bool IsWider(FieldType type, FieldType other) {
  constexpr FieldType kNumbers[] = {FieldType::SmallInteger, FieldType::Integer, FieldType::BigInteger,
                                    FieldType::Single, FieldType::Double};
  const auto wider = std::ranges::find(kNumbers, type), narrower = std::ranges::find(kNumbers, other);
  return wider != std::end(kNumbers) && narrower < wider;
}

int32_t UsualLength(FieldType type) {
  for (const TypeRow& row : kTypes) {
    if (row.type == type) return row.length;
  }
  return 0;
}

}  // namespace kelvo::schema
