/*
 * Opens the tables of a network by role or source id and finds, reads and copies their rows.
 * Searches by GUID go through Holding, which makes a key filter on one column; RowsWith collects
 * the rows, and RowsNaming and FindRow narrow down its result. Failures that a client should see
 * go through Reject.
 */
#include "networks/network/tables.h"

#include <algorithm>

#include "base/text.h"
#include "com/error_info.h"
#include "geodatabase/each_row.h"
#include "networks/controller_object.h"

namespace kelvo::network {
namespace {

QueryFilter Holding(Column column, std::span<const Guid> ids) {
  QueryFilter filter{.keyField = String(column)};
  for (const Guid& id : ids) filter.keys.push_back(GuidText(id));
  return filter;
}

// The table must have a global id; the name of that column may differ between tables.
String GlobalIdColumn(ITable* table) {
  const TableInfoPtr info = table->Info();
  return info->fields[info->globalId].name;
}

}  // namespace

ComPtr<ITable> Tables::Open(ClassRole role) const {
  ComPtr<ITable> table = OpenClassOf(workspace, *control, role);
  if (!table) Reject(E_NOTIMPL, "The network has no table for that.");
  return table;
}

const ControllerClass* Tables::FindSource(int32_t sourceId) const {
  const auto found = std::ranges::find(control->classes, sourceId, &ControllerClass::sourceId);
  // Classes that are no sources have the id 0, so 0 must not match them. The pointer is good for
  // as long as the control is.
  return sourceId > 0 && found != control->classes.end() ? &*found : nullptr;
}

ComPtr<ITable> Tables::OpenSource(int32_t sourceId) const {
  const ControllerClass* source = FindSource(sourceId);
  if (!source) Reject(E_INVALIDARG, Format("The network has no source %d.", sourceId));
  return workspace->OpenTable(source->classId);
}

void Tables::CheckTerminal(int32_t sourceId, int32_t terminalId) const {
  const auto isIt = [&](const NetworkTerminal& one) { return one.sourceId == sourceId && one.id == terminalId; };
  // Terminal ids repeat between sources, so both numbers have to match. -1 passes before the
  // source is looked at.
  if (terminalId == -1 || std::ranges::any_of(control->terminals, isIt)) return;
  Reject(E_INVALIDARG, Format("%s has no terminal %d.", OpenSource(sourceId)->Name(), terminalId));
}

void Reject(HRESULT code, std::string_view text) {
  // Fail gets only the code, so the text has to be in place before it throws.
  SetErrorInfo({.description = String(text), .iid = kEditErrorId});
  Fail(code);
}

std::vector<Row> RowsWith(ITable* table, Column column, std::span<const Guid> ids) {
  std::vector<Row> rows;
  // All rows are collected before the caller sees one, so storing or deleting them cannot disturb
  // the search.
  ForEachRow(table, Holding(column, ids), [&](IRow* row) { rows.push_back(row); });
  std::ranges::sort(rows, {}, [](const Row& row) { return row->Id(); });
  return rows;
}

std::vector<Row> RowsNaming(ITable* table, Column source, Column feature, int32_t sourceId, const Guid& id) {
  std::vector<Row> rows = RowsWith(table, feature, {&id, 1});
  // The search goes by the feature's id alone, so rows that name the same id in another source are
  // dropped here.
  std::erase_if(rows, [&](const Row& row) { return NumberOf(row, source) != sourceId; });
  return rows;
}

Row FindRow(ITable* table, const Guid& globalId) {
  const std::vector<Row> rows = RowsWith(table, GlobalIdColumn(table), {&globalId, 1});
  // If several rows had the id, the one with the lowest object id would be taken.
  return rows.empty() ? nullptr : rows.front();
}

GuidSet FindExisting(ITable* table, std::span<const Guid> globalIds) {
  QueryFilter filter = Holding(GlobalIdColumn(table), globalIds);
  filter.subFields = QuoteName(filter.keyField);
  const ComPtr<ICursor> cursor = table->Search(filter);
  // The cursor brings only the id column, so the position is asked of the cursor and not of the
  // table.
  const int column = cursor->Find(GlobalIdColumn(table));
  GuidSet found;
  ForEachRow(*cursor, [&](const Cell* cells) { found.insert(GuidOf(cells[column].View()).value_or(kNullGuid)); });
  return found;
}

int32_t NumberOf(IRow* row, Column column) {
  const Variant value = row->GetFields().Find(column) < 0 ? Variant() : ValueIn(row, column);
  // A value that is no integer reads as -1 as well, while 0 stays 0.
  return value.IsInteger() ? static_cast<int32_t>(value.Integer()) : -1;
}

Guid GuidIn(IRow* row, Column column) { return GuidOf(ValueIn(row, column).Text()).value_or(kNullGuid); }

void PutNumber(IRow* row, Column column, int32_t number) { PutInto(row, column, number == -1 ? Variant() : number); }

Row CopyOf(IRow* row) {
  const ComPtr<ITable> table = row->GetTable();
  Row copy = table->CreateRow();
  const TableInfoPtr info = table->Info();
  for (int field = 0; field < info->fields.Count(); ++field) {
    // Maintained fields are left out, so the copy does not take over the global id of its model.
    if (!info->IsMaintained(field)) copy->PutRaw(field, ValueIn(row, info->fields[field].name));
  }
  return copy;
}

Guid GlobalIdOf(IRow* row) {
  // Found by type, since the column's name is not fixed.
  const Fields& fields = row->GetFields();
  return GuidIn(row, fields[fields.FindType(FieldType::GlobalID)].name);
}

}  // namespace kelvo::network
