/*
 * Reads the rows of a table before it is changed and fails on the first that the wanted
 * description could not hold. CheckPresentRows picks the fields whose demands differ, and
 * CheckValues tests each row's values for them, first in the table itself and then in its other
 * versions. Columns that become a GlobalID are also tested for repeated values, and new columns
 * for a missing default. Positions in both descriptions must agree, so `wanted` may add fields
 * only at the end.
 */
#include "plan/present_rows.h"

#include <algorithm>

#include "base/quoting.h"
#include "geodatabase/history.h"
#include "geodatabase/versions.h"
#include "plan/words.h"
#include "sql/conversions.h"

namespace kelvo::plan {
namespace {

// Any difference counts, a looser demand too; an alias or a default does not, since no stored
// value can contradict it. Domains are compared as pointers, so another object under the same name
// is a change. A field that becomes the subtype field is included because its values must then be
// codes of subtypes.
bool AsksMore(const TableInfo& present, const TableInfo& wanted, int position) {
  const Field &before = present.fields[position], &field = wanted.fields[position];
  const auto hasOtherDomain = [&](const Subtype& subtype) {
    return wanted.DomainOf(position, subtype.code) != present.DomainOf(position, subtype.code);
  };
  return field.type != before.type || field.nullable != before.nullable || field.length != before.length ||
         field.domain != before.domain || std::ranges::any_of(wanted.subtypes, hasOtherDomain) ||
         (position == wanted.subtypeField && position != present.subtypeField);
}

// Empty when the field can hold the value.
String Objection(const Field& before, const TableInfo& wanted, int position, int32_t subtype, const Variant& stored) {
  const Field& field = wanted.fields[position];
  // A GlobalID may be empty even when it is not nullable, which agrees with CheckNewFields, where
  // such a column counts as one that fills itself.
  if (stored.IsNothing()) {
    return field.nullable || field.type == FieldType::GlobalID ? "" : "no value, though it needs one";
  }
  const auto has = [&](const String& fault) { return Format("the value '%s', %s", stored.AsText(), fault); };
  const std::optional<Variant> value = FitValue(stored, field.type);
  if (!value) return has(Format("which is no %s", WordOf(kFieldTypes, field.type)));
  // Only a column that declares no type keeps such a number beside fractions.
  const bool isDeclaredAnew = field.type != before.type && !before.isLoose;
  if (isDeclaredAnew && CellKindOf(field.type) == Cell::Real && value->IsInteger()) {
    return has(Format("which %s would round", WordOf(kFieldTypes, field.type)));
  }
  // A length of 0 sets no limit. With a length of 5, "abcde" passes and "abcdef" is refused. The
  // two counts may differ in signedness, hence cmp_greater.
  if (field.type == FieldType::String && field.length > 0 &&
      std::cmp_greater(CountChars(value->Text()), field.length)) {
    return has(Format("which is longer than %d", field.length));
  }
  if (position == wanted.subtypeField && !wanted.FindSubtype(subtype)) return has("which is no subtype");
  // The domain depends on the row's subtype, so the same value can pass in one row and fail in
  // another.
  const DomainPtr domain = wanted.DomainOf(position, subtype);
  return domain && !Allows(*domain, *value) ? has(Format("outside the domain '%s'", domain->name)) : "";
}

void CheckValues(ITable* table, const TableInfo& wanted, const std::vector<int>& positions, std::string_view place) {
  const TableInfoPtr present = table->Info();
  const ComPtr<ICursor> rows = Check(place, [&] { return table->Search(); });
  while (const ComPtr<IRow> row = Check(place, [&] { return rows->NextRow(); })) {
    const auto valueOf = [&](int position) { return Check(place, [&] { return row->GetValue(position); }); };
    // The subtype field may itself be new and stand behind the present columns, where a row has no
    // value to read. Such rows, and rows whose code is null, are judged by the default subtype.
    const bool hasCode = wanted.subtypeField >= 0 && wanted.subtypeField < present->fields.Count();
    const Variant code = hasCode ? valueOf(wanted.subtypeField) : Variant();
    const auto subtype = code.IsNothing() ? wanted.defaultSubtype : static_cast<int32_t>(code.Integer());
    for (const int position : positions) {
      const String objection = Objection(present->fields[position], wanted, position, subtype, valueOf(position));
      if (objection.empty()) continue;
      FailAt(place, Format("In row %d of '%s' the field '%s' has %s.", row->Id(), present->name,
                           wanted.fields[position].name, objection));
    }
  }
}

// A post checks nothing again: what a version holds would else reach DEFAULT against the plan.
void CheckValuesInVersions(ITable* table, const TableInfo& wanted, const std::vector<int>& positions,
                           std::string_view place) {
  if (!IsVersioned(table->Info()->registration)) return;
  const auto versions = query<IVersion>(table->GetWorkspace());
  for (const VersionInfo& version : versions->ListVersions({.owner = {}, .name = {}, .includeHidden = true})) {
    // CheckPresentRows has read the table itself just before.
    if (version.isDefault) continue;
    const ComPtr<ITable> inVersion = Check(place, [&] { return OpenTableAt(table, version.name, -1); });
    CheckValues(inVersion, wanted, positions, Format("%s, in the version %s", place, version.name));
  }
}

// The store would make up a value.
void CheckNewFields(ITable* table, const TableInfo& wanted, std::string_view place) {
  // New fields start where the present ones end.
  for (int position = table->Info()->fields.Count(); position < wanted.fields.Count(); ++position) {
    const Field& field = wanted.fields[position];
    const bool fillsItself = field.type == FieldType::GlobalID || position == wanted.subtypeField;
    if (field.nullable || !field.defaultValue.IsNothing() || fillsItself) continue;
    // Rows are counted only for a field that would lack a value; an empty table passes.
    if (Check(place, [&] { return table->Count(); }) > 0)
      FailAt(place, Format("The new field '%s' needs a default for the rows that are there.", field.name));
  }
}

}  // namespace

void CheckPresentRows(ITable* table, const TableInfo& wanted, std::string_view place) {
  const TableInfoPtr present = table->Info();
  std::vector<int> positions;
  for (int position = 0; position < present->fields.Count(); ++position) {
    if (AsksMore(*present, wanted, position)) positions.push_back(position);
  }
  if (!positions.empty()) {
    CheckValues(table, wanted, positions, place);
    CheckValuesInVersions(table, wanted, positions, place);
  }
  // Repeated values show only when rows are compared with each other, which CheckValues does not
  // do.
  for (const int position : positions) {
    if (wanted.fields[position].type == FieldType::GlobalID) CheckIsKey(table, position, place);
  }
  CheckNewFields(table, wanted, place);
}

void CheckIsKey(ITable* table, int field, std::string_view place) {
  const TableInfoPtr info = table->Info();
  // The object id and the global id are keys by their nature and need no query.
  if (field == info->objectId || field == info->globalId) return;
  const String column = QuoteName(info->fields[field].name);
  // Groups the rows by value and asks for one group with more than one row. With 7, 7, 8, null and
  // null it gives 7; the nulls are left out by the where clause.
  const ComPtr<IRow> repeated = Check(place, [&] {
    return table
        ->Analyse({.groupBy = {column}, .having = "COUNT(*) > 1", .count = 1}, {.where = column + " IS NOT NULL"})
        ->NextRow();
  });
  if (!repeated) return;
  FailAt(place, Format("The key '%s' of '%s' has the value '%s' more than once.", info->fields[field].name, info->name,
                       repeated->GetValue(0).AsText()));
}

}  // namespace kelvo::plan
