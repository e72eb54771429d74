#include "plan/present_rows.h"

#include <algorithm>

#include "base/quoting.h"
#include "geodatabase/history.h"
#include "geodatabase/versions.h"
#include "plan/words.h"
#include "sql/conversions.h"

namespace kelvo::plan {
namespace {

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
String Objection(const TableInfo& wanted, int position, int32_t subtype, const Variant& stored) {
  const Field& field = wanted.fields[position];
  if (stored.IsNothing()) {
    return field.nullable || field.type == FieldType::GlobalID ? "" : "no value, though it needs one";
  }
  const auto has = [&](const String& fault) { return Format("the value '%s', %s", stored.AsText(), fault); };
  const std::optional<Variant> value = FitValue(stored, field.type);
  if (!value) return has(Format("which is no %s", WordOf(kFieldTypes, field.type)));
  if (field.type == FieldType::String && field.length > 0 &&
      std::cmp_greater(CountChars(value->Text()), field.length)) {
    return has(Format("which is longer than %d", field.length));
  }
  if (position == wanted.subtypeField && !wanted.FindSubtype(subtype)) return has("which is no subtype");
  const DomainPtr domain = wanted.DomainOf(position, subtype);
  return domain && !Allows(*domain, *value) ? has(Format("outside the domain '%s'", domain->name)) : "";
}

void CheckValues(ITable* table, const TableInfo& wanted, const std::vector<int>& positions, std::string_view place) {
  const TableInfoPtr present = table->Info();
  ComPtr<ICursor> rows;
  Check(place, table->Search(nullptr, true, rows.Out()));
  ComPtr<IRow> row;
  for (;;) {
    const HRESULT next = rows->Next(row.Out());
    Check(place, next);
    if (next == S_FALSE) return;
    Variant code, value;
    if (wanted.subtypeField >= 0 && wanted.subtypeField < present->fields.Count()) {
      Check(place, row->GetValue(wanted.subtypeField, &code));
    }
    const auto subtype = code.IsNothing() ? wanted.defaultSubtype : static_cast<int32_t>(code.Integer());
    for (const int position : positions) {
      Check(place, row->GetValue(position, &value));
      const String objection = Objection(wanted, position, subtype, value);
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
  ComPtr<IWorkspace> workspace;
  std::vector<VersionInfo> versions;
  Check(place, table->GetWorkspace(workspace.Out()));
  Check(place, query<IVersion>(workspace)->ListVersions({.owner = {}, .name = {}, .includeHidden = true}, &versions));
  for (const VersionInfo& version : versions) {
    if (version.isDefault) continue;
    ComPtr<ITable> inVersion;
    Check(place, OpenTableAt(table, version.name, -1, inVersion.Out()));
    CheckValues(inVersion, wanted, positions, Format("%s, in the version %s", place, version.name));
  }
}

// The store would make up a value.
void CheckNewFields(ITable* table, const TableInfo& wanted, std::string_view place) {
  for (int position = table->Info()->fields.Count(); position < wanted.fields.Count(); ++position) {
    const Field& field = wanted.fields[position];
    const bool fillsItself = field.type == FieldType::GlobalID || position == wanted.subtypeField;
    if (field.nullable || !field.defaultValue.IsNothing() || fillsItself) continue;
    int64_t rows = 0;
    Check(place, table->Count(nullptr, &rows));
    if (rows > 0) FailAt(place, Format("The new field '%s' needs a default for the rows that are there.", field.name));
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
  for (const int position : positions) {
    if (wanted.fields[position].type == FieldType::GlobalID) CheckIsKey(table, position, place);
  }
  CheckNewFields(table, wanted, place);
}

void CheckIsKey(ITable* table, int field, std::string_view place) {
  const TableInfoPtr info = table->Info();
  if (field == info->objectId || field == info->globalId) return;
  const String column = QuoteName(info->fields[field].name);
  ComPtr<ICursor> repeated;
  Check(place, table->Analyse(MakeFilter({.where = column + " IS NOT NULL"}),
                              {.groupBy = {column}, .having = "COUNT(*) > 1", .count = 1}, repeated.Out()));
  ComPtr<IRow> row;
  Check(place, repeated->Next(row.Out()));
  if (!row) return;
  Variant value;
  Check(place, row->GetValue(0, &value));
  FailAt(place, Format("The key '%s' of '%s' has the value '%s' more than once.", info->fields[field].name, info->name,
                       value.AsText()));
}

}  // namespace kelvo::plan
