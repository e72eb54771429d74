#pragma once

#include <span>

#include "base/time.h"
#include "sql/fields.h"

// Between JSON and the geodatabase's values: times from requests, domains and subtypes to answers.
namespace kelvo {

class IJSONArray;
class IJSONObject;
struct TableInfo;

// From one number or two, milliseconds since 1970, null for an open end; null from anything else.
ComPtr<ITimeValue> ReadTime(IJSONArray* values);

// "type" ("codedValue" or "range"), "name", "description", "fieldType", then "codedValues": [{"name", "code"}] or
// "range": [low, high], then "mergePolicy" and "splitPolicy".
void WriteDomain(const Domain& domain, IJSONObject* object);

// "code", "name", and "defaultValues" and "domains" of exactly these fields. A domain that is the field's own is
// {"type": "inherited"}; with `domainNamesOnly` every domain is {"name"}. E_INVALIDARG for an unknown code.
void WriteSubtype(const TableInfo& info, int32_t code, std::span<const int> fields, bool domainNamesOnly,
                  IJSONObject* object);

// A value of such a field as features show it: DateOnly, TimeOnly and TimestampOffset become their ISO texts, all else
// stays.
Variant ValueForJSON(const Variant& value, FieldType type);

}  // namespace kelvo
