#include "geodatabase/json_requests.h"

#include <cmath>

#include "base/request_errors.h"
#include "base/text.h"
#include "com/error_info.h"
#include "geodatabase/table_info.h"
#include "geometry/encoding.h"
#include "json/document.h"
#include "json/vocabulary.h"
#include "sql/conversions.h"
#include "sql/moments.h"

namespace kelvo {

namespace {

constexpr CodeText kSplitPolicies[] = {{0, "kelvoSplitDefault"}, {1, "kelvoSplitDuplicate"}, {2, "kelvoSplitByRatio"}};
constexpr CodeText kMergePolicies[] = {{0, "kelvoMergeDefault"}, {1, "kelvoMergeSum"}, {2, "kelvoMergeWeighted"}};

// A filter as far as it has been read, with what later members need of earlier ones.
struct Reading {
  QueryFilter filter;
  GeometryType geometryType = GeometryType::Any;
  ComPtr<ISpatialReference> inputReference;
};

HRESULT ReadWhere(const Variant& value, Reading* reading) {
  if (value.Object()) return E_INVALIDARG;
  reading->filter.where = value.AsText();
  return S_OK;
}

HRESULT ReadObjectIds(const Variant& value, Reading* reading) {
  std::vector<int64_t> ids;
  const auto add = [&](const Variant& id) {
    const std::optional<int64_t> number = id.IsInteger() ? id.Integer() : ParseInteger(id.Text());
    if (number) ids.push_back(*number);
    return number ? S_OK : E_INVALIDARG;
  };
  if (const auto array = query<IJSONArray>(value.Object())) {
    for (int32_t i = 0; i < array->Count(); ++i) {
      Variant id;
      RETURN_IF_FAILED(array->GetVariant(i, &id));
      RETURN_IF_FAILED(add(id));
    }
  } else if (value.IsText()) {
    for (const String& id : Split(value.Text(), ",[]")) RETURN_IF_FAILED(add(id));
  } else {
    RETURN_IF_FAILED(add(value));
  }
  reading->filter.ids.emplace().AddAll(ids);
  return S_OK;
}

HRESULT ReadGeometry(const Variant& value, Reading* reading) {
  Shape shape;
  const auto object = query<IJSONObject>(value.Object());
  RETURN_IF_FAILED(object ? ReadShape(object, reading->geometryType, &shape)
                          : ParseShape(value.Text(), reading->geometryType, &shape));
  if (!shape.reference) shape.reference = reading->inputReference;
  reading->filter.geometry = std::move(shape);
  return S_OK;
}

struct FilterMember {
  const char* key;
  HRESULT (*read)(const Variant& value, Reading* reading);
};

constexpr FilterMember kFilterMembers[] = {
    {"where", ReadWhere},
    {"objectIds", ReadObjectIds},
    {"geometryType", [](const Variant& value, Reading* to) { return ParseType(value.Text(), &to->geometryType); }},
    {"inSR", [](const Variant& value, Reading* to) { return ReadReference(value, to->inputReference.Out()); }},
    {"geometry", ReadGeometry},
    {"spatialRel", [](const Variant& value, Reading* to) { return ParseType(value.Text(), &to->filter.relation); }},
    {"outSR", [](const Variant& value, Reading* to) { return ReadReference(value, to->filter.outputReference.Out()); }},
};

// False for what is neither null nor a moment.
bool ReadEnd(IJSONArray* values, int32_t index, std::optional<Date>* end) {
  if (values->Kind(index) == JSONKind::null) return true;
  double milliseconds = 0;
  if (values->Get(index, &milliseconds) != S_OK) return false;
  if (!(milliseconds >= kFirstMoment && milliseconds <= kLastMoment)) return false;
  *end = ToDate(std::llround(milliseconds));
  return true;
}

HRESULT WriteCodes(const Domain& domain, IJSONObject* object) {
  ComPtr<IJSONArray> codes;
  RETURN_IF_FAILED(object->AddArray("codedValues", codes.Out()));
  for (const CodedValue& coded : domain.codes) {
    ComPtr<IJSONObject> entry;
    RETURN_IF_FAILED(codes->AddObject(entry.Out()));
    RETURN_IF_FAILED(entry->Add(c_name, coded.name));
    RETURN_IF_FAILED(entry->Add(c_code, ValueForJSON(coded.code, domain.fieldType)));
  }
  return S_OK;
}

HRESULT WriteRange(const Domain& domain, IJSONObject* object) {
  ComPtr<IJSONArray> range;
  RETURN_IF_FAILED(object->AddArray("range", range.Out()));
  RETURN_IF_FAILED(range->Add(ValueForJSON(domain.low, domain.fieldType)));
  return range->Add(ValueForJSON(domain.high, domain.fieldType));
}

HRESULT WriteSubtypeDomain(const Field& field, const Domain& domain, bool nameOnly, IJSONObject* domains) {
  ComPtr<IJSONObject> entry;
  RETURN_IF_FAILED(domains->AddObject(field.name, entry.Out()));
  if (nameOnly) return entry->Add(c_name, domain.name);
  const bool isInherited = field.domain && EqualNoCase(field.domain->name, domain.name);
  return isInherited ? entry->Add(c_type, "inherited") : WriteDomain(domain, entry);
}

}  // namespace

HRESULT ReadFilter(IJSONObject* input, IQueryFilter** filter) {
  if (!input || !filter) return E_POINTER;
  *filter = nullptr;
  Reading reading;
  for (const FilterMember& member : kFilterMembers) {
    Variant value;
    const HRESULT found = input->GetVariant(member.key, &value);
    const bool isGiven = !value.IsNothing() && !(value.IsText() && Trim(value.Text()).empty());
    if (Failed(found) || (isGiven && Failed(member.read(value, &reading)))) {
      return RefuseParameter(E_PARAMETER_VALUE, member.key);
    }
  }
  return MakeFilter(std::move(reading.filter)).CopyTo(filter);
}

HRESULT ReadTime(IJSONArray* values, ITimeValue** time) {
  if (!time) return E_POINTER;
  *time = nullptr;
  const int32_t count = values ? values->Count() : 0;
  std::optional<Date> start, end;
  if (count < 1 || count > 2 || !ReadEnd(values, 0, &start) || !ReadEnd(values, count - 1, &end)) return S_FALSE;
  if ((!start && !end) || (start && end && ToMoment(*end) < ToMoment(*start))) return S_FALSE;
  return CreateTimeValue(start, end, time);
}

HRESULT WriteDomain(const Domain& domain, IJSONObject* object) {
  if (!object) return E_POINTER;
  const bool isRange = domain.type == DomainType::Range;
  RETURN_IF_FAILED(object->Add(c_type, isRange ? "range" : "codedValue"));
  RETURN_IF_FAILED(object->Add(c_name, domain.name));
  RETURN_IF_FAILED(object->Add(c_description, domain.description));
  RETURN_IF_FAILED(object->Add("fieldType", TextOf(fieldTypes, static_cast<int32_t>(domain.fieldType))));
  RETURN_IF_FAILED(isRange ? WriteRange(domain, object) : WriteCodes(domain, object));
  RETURN_IF_FAILED(object->Add("mergePolicy", TextOf(kMergePolicies, static_cast<int32_t>(domain.merge))));
  return object->Add("splitPolicy", TextOf(kSplitPolicies, static_cast<int32_t>(domain.split)));
}

HRESULT WriteSubtype(const TableInfo& info, int32_t code, std::span<const int> fields, bool domainNamesOnly,
                     IJSONObject* object) {
  if (!object) return E_POINTER;
  const Subtype* subtype = info.FindSubtype(code);
  if (!subtype) return Refuse(E_INVALIDARG, Format("%s has no subtype %d.", info.name, code));
  ComPtr<IJSONObject> defaults, domains;
  RETURN_IF_FAILED(object->Add(c_code, code));
  RETURN_IF_FAILED(object->Add(c_name, subtype->name));
  RETURN_IF_FAILED(object->AddObject("defaultValues", defaults.Out()));
  RETURN_IF_FAILED(object->AddObject("domains", domains.Out()));
  for (const int position : fields) {
    if (position < 0 || position >= info.fields.Count()) return E_INVALIDARG;
    const Field& field = info.fields[position];
    if (field.type == FieldType::Geometry) continue;
    const Variant value = position == info.subtypeField ? Variant(code) : info.DefaultOf(position, code);
    RETURN_IF_FAILED(defaults->Add(field.name, ValueForJSON(value, field.type)));
    const DomainPtr domain = info.DomainOf(position, code);
    if (domain) RETURN_IF_FAILED(WriteSubtypeDomain(field, *domain, domainNamesOnly, domains));
  }
  return S_OK;
}

Variant ValueForJSON(const Variant& value, FieldType type) {
  if (value.IsNothing()) return Variant::Null();
  const bool isIso = type == FieldType::DateOnly || type == FieldType::TimeOnly || type == FieldType::TimestampOffset;
  String text;
  Cell cell;
  return isIso && Succeeded(VariantToCell(value, type, &text, &cell)) && !cell.IsNull() ? Variant(text) : value;
}

}  // namespace kelvo
