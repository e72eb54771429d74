#pragma once

#include <span>

#include "geodatabase/filter.h"
#include "sql/fields.h"

// Between JSON and the geodatabase's values: filters from requests, domains and subtypes to answers.
namespace kelvo {

struct IJSONArray;
struct IJSONObject;
struct TableInfo;

// Sets "where", "objectIds" (an array or a comma list), "geometry" with "geometryType", "inSR" and "spatialRel", and
// "outSR". Absent, null and empty members are passed over; an unreadable one is E_PARAMETER_VALUE, whose words name
// its key. The where clause is checked by the filter's search, as any other.
HRESULT ReadFilter(IJSONObject* input, IQueryFilter** filter);

// One number or two, milliseconds since 1970, null for an open end; anything else: S_FALSE.
HRESULT ReadTime(IJSONArray* values, ITimeValue** time);

// "type" ("codedValue" or "range"), "name", "description", "fieldType", then "codedValues": [{"name", "code"}] or
// "range": [low, high], then "mergePolicy" and "splitPolicy".
HRESULT WriteDomain(const Domain& domain, IJSONObject* object);

// "code", "name", and "defaultValues" and "domains" of exactly these fields. A domain that is the field's own is
// {"type": "inherited"}; with `domainNamesOnly` every domain is {"name"}. E_INVALIDARG for an unknown code or field.
HRESULT WriteSubtype(const TableInfo& info, int32_t code, std::span<const int> fields, bool domainNamesOnly,
                     IJSONObject* object);

// A value of such a field as features show it: DateOnly, TimeOnly and TimestampOffset become their ISO texts, all else
// stays.
Variant ValueForJSON(const Variant& value, FieldType type);

}  // namespace kelvo
