/*
 * Translates between JSON and the time values, domains and subtypes of the geodatabase. ReadTime
 * checks a request's time and creates the time value, or returns null for one it refuses. The
 * writers fill an object that the caller supplies, and each value they put passes through
 * ValueForJSON, which settles how dates are spelled.
 */
#include "geodatabase/json_requests.h"

#include <cmath>

#include "base/text.h"
#include "geodatabase/table_info.h"
#include "json/document.h"
#include "json/vocabulary.h"
#include "sql/conversions.h"
#include "sql/moments.h"

namespace kelvo {

namespace {

constexpr CodeText kSplitPolicies[] = {{0, "kelvoSplitDefault"}, {1, "kelvoSplitDuplicate"}, {2, "kelvoSplitByRatio"}};
constexpr CodeText kMergePolicies[] = {{0, "kelvoMergeDefault"}, {1, "kelvoMergeSum"}, {2, "kelvoMergeWeighted"}};

// False for what is neither null nor a moment.
bool ReadEnd(IJSONArray* values, int32_t index, std::optional<Date>* end) {
  // Null is valid and leaves the end empty, which means open.
  if (values->Kind(index) == JSONKind::null) return true;
  double milliseconds = 0;
  // The negated comparison also refuses NaN. The bound keeps llround within 64 bits, which reach
  // to about 9.2e18.
  if (!values->Get(index, &milliseconds) || !(std::abs(milliseconds) < 1e18)) return false;
  const Moment moment = std::llround(milliseconds);
  if (!IsNearCalendar(moment)) return false;
  *end = ToDate(moment);
  return true;
}

void WriteCodes(const Domain& domain, IJSONObject* object) {
  const ComPtr<IJSONArray> codes = object->AddArray("codedValues");
  for (const CodedValue& coded : domain.codes) {
    const ComPtr<IJSONObject> entry = codes->AddObject();
    entry->Put(c_name, coded.name);
    entry->Put(c_code, ValueForJSON(coded.code, domain.fieldType));
  }
}

void WriteRange(const Domain& domain, IJSONObject* object) {
  const ComPtr<IJSONArray> range = object->AddArray("range");
  range->Put(ValueForJSON(domain.low, domain.fieldType));
  range->Put(ValueForJSON(domain.high, domain.fieldType));
}

// Writes only the name if asked to, and otherwise a full description unless the field's own domain
// has the same name, regardless of case; that one is marked as inherited.
void WriteSubtypeDomain(const Field& field, const Domain& domain, bool nameOnly, IJSONObject* entry) {
  if (nameOnly) return entry->Put(c_name, domain.name);
  const bool isInherited = field.domain && EqualNoCase(field.domain->name, domain.name);
  isInherited ? entry->Put(c_type, "inherited") : WriteDomain(domain, entry);
}

}  // namespace

ComPtr<ITimeValue> ReadTime(IJSONArray* values) {
  const int32_t count = values->Count();
  std::optional<Date> start, end;
  // With a single value, count - 1 is 0, so it is read as both start and end and gives an instant.
  // Two values give a span.
  if (count < 1 || count > 2 || !ReadEnd(values, 0, &start) || !ReadEnd(values, count - 1, &end)) return nullptr;
  // Refuses a time open at both ends, such as [null] or [null, null], and one that ends before it
  // starts. Equal ends pass.
  if ((!start && !end) || (start && end && ToMoment(*end) < ToMoment(*start))) return nullptr;
  ComPtr<ITimeValue> time;
  ThrowIfFailed(CreateTimeValue(start, end, time.Out()));
  return time;
}

void WriteDomain(const Domain& domain, IJSONObject* object) {
  const bool isRange = domain.type == DomainType::Range;
  object->Put(c_type, isRange ? "range" : "codedValue");
  object->Put(c_name, domain.name);
  object->Put(c_description, domain.description);
  object->Put("fieldType", TextOf(fieldTypes, static_cast<int32_t>(domain.fieldType)));
  isRange ? WriteRange(domain, object) : WriteCodes(domain, object);
  object->Put("mergePolicy", TextOf(kMergePolicies, static_cast<int32_t>(domain.merge)));
  object->Put("splitPolicy", TextOf(kSplitPolicies, static_cast<int32_t>(domain.split)));
}

void WriteSubtype(const TableInfo& info, int32_t code, std::span<const int> fields, bool domainNamesOnly,
                  IJSONObject* object) {
  const Subtype* subtype = info.FindSubtype(code);
  // Checked before the first Put, so an unknown code leaves the object untouched.
  if (!subtype) Fail(E_INVALIDARG, Format("%s has no subtype %d.", info.name, code));
  object->Put(c_code, code);
  object->Put(c_name, subtype->name);
  const ComPtr<IJSONObject> defaults = object->AddObject("defaultValues"), domains = object->AddObject("domains");
  for (const int position : fields) {
    const Field& field = info.fields[position];
    if (field.type == FieldType::Geometry) continue;
    // The subtype field's default is the code itself, so a new row gets the subtype described
    // here.
    const Variant value = position == info.subtypeField ? Variant(code) : info.DefaultOf(position, code);
    defaults->Put(field.name, ValueForJSON(value, field.type));
    // Fields without a domain get no entry, whereas defaults has one for each field written, null
    // if need be.
    if (const DomainPtr domain = info.DomainOf(position, code))
      WriteSubtypeDomain(field, *domain, domainNamesOnly, domains->AddObject(field.name));
  }
}

Variant ValueForJSON(const Variant& value, FieldType type) {
  if (value.IsNothing()) return Variant::Null();
  const bool isIso = type == FieldType::DateOnly || type == FieldType::TimeOnly || type == FieldType::TimestampOffset;
  String text;
  // VariantToCell fills text as it converts. Where a value cannot be converted, or turns out null,
  // it is returned unchanged.
  const std::optional<Cell> cell = isIso ? VariantToCell(value, type, &text) : std::nullopt;
  return cell && !cell->IsNull() ? Variant(text) : value;
}

}  // namespace kelvo
