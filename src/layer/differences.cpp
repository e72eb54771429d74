#include "layer/differences.h"

#include <algorithm>

#include "base/text.h"
#include "com/work.h"
#include "geodatabase/cursor.h"
#include "geodatabase/history.h"
#include "geodatabase/table.h"

namespace orvane {
namespace {

// Rows cost far more than their ids, and only those of updates are ever compared.
void ForEachChange(ITable* table, Change kind, const DifferenceRequest& request, IQueryFilter* filter,
                   const Work<void(int64_t id, IRow* row, IRow* before)>& visit) {
  const bool compares = kind == Change::Update && (request.returnGeometryUpdates || !request.fieldGroups.empty());
  ComPtr<IDifferenceCursor> cursor;
  ThrowIfFailed(OpenDifferences(table, kind, request.from, request.to, filter, cursor.Out(), Filtering::AsView));
  for (;;) {
    int64_t id = -1;
    ComPtr<IRow> row, before;
    const HRESULT next = compares ? cursor->Next(&id, row.Out(), before.Out()) : cursor->Next(&id, nullptr, nullptr);
    ThrowIfFailed(next);
    if (next != S_OK) return;
    visit(id, row, before);
  }
}

Variant ValueByName(IRow* row, std::string_view name) {
  const int position = row->GetFields().Find(name);
  if (position < 0) Fail(E_NO_SUCH_FIELD);
  return row->GetValue(position);
}

bool AnyDiffers(IRow* row, IRow* before, const std::set<String>& names) {
  return std::ranges::any_of(names, [&](const String& name) {
    bool same = false;
    ThrowIfFailed(SameValue(ValueByName(row, name), ValueByName(before, name), &same));
    return !same;
  });
}

void CheckGroups(const Fields& fields, const DifferenceRequest& request) {
  for (const auto& [group, names] : request.fieldGroups) {
    for (const String& name : names) {
      if (fields.Find(name) < 0) Fail(E_INVALIDARG, Format("Field '%s' of '%s' is unknown.", name, group));
    }
  }
}

// The same criteria, for rows with all their fields.
ComPtr<IQueryFilter> WithAllFields(IQueryFilter* filter) {
  if (!filter) return nullptr;
  ComPtr<IQueryFilter> copy = MakeFilter(filter->Value());
  copy->Value().subFields = "*";
  return copy;
}

}  // namespace

ChangedIds GetIdDifferences(ITable* table, const DifferenceRequest& request) {
  const TableInfoPtr info = table->Info();
  CheckGroups(info->fields, request);
  const ComPtr<IQueryFilter> filter = WithAllFields(request.filter);
  std::set<String> shapeField;
  if (request.returnGeometryUpdates && info->shape >= 0) shapeField.insert(info->fields[info->shape].name);

  ChangedIds found{.fromMoment = request.from, .toMoment = request.to};
  for (const auto& group : request.fieldGroups) found.fieldGroupUpdates[group.first];
  ForEachChange(table, Change::Insert, request, filter,
                [&](int64_t id, IRow*, IRow*) { found.insertedIds.push_back(id); });
  ForEachChange(table, Change::Update, request, filter, [&](int64_t id, IRow* row, IRow* before) {
    found.updatedIds.push_back(id);
    for (const auto& [group, names] : request.fieldGroups) {
      if (AnyDiffers(row, before, names)) found.fieldGroupUpdates[group].push_back(id);
    }
    if (!found.hasGeometryUpdates) found.hasGeometryUpdates = AnyDiffers(row, before, shapeField);
  });
  ForEachChange(table, Change::Delete, request, filter,
                [&](int64_t id, IRow*, IRow*) { found.deletedIds.push_back(id); });
  return found;
}

}  // namespace orvane
