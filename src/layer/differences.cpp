/*
 * Collects the ids of rows inserted, updated and deleted between two moments. The field groups are
 * checked first, then one cursor for each kind of change runs over the same table, moments and
 * filter and fills its own list. Only updates are compared by value, to tell which groups changed
 * and whether the shape did.
 */
#include "layer/differences.h"

#include <algorithm>

#include "base/text.h"
#include "com/work.h"
#include "geodatabase/cursor.h"
#include "geodatabase/history.h"
#include "geodatabase/table.h"

namespace orvane {
namespace {

void ForEachChange(ITable* table, Change kind, const DifferenceRequest& request,
                   const std::optional<QueryFilter>& filter, const Work<void(IRow* row, IRow* before)>& visit) {
  const ComPtr<IDifferenceCursor> cursor =
      OpenDifferences(table, kind, request.from, request.to, filter ? &*filter : nullptr, Filtering::AsView);
  while (const auto changed = cursor->Next()) visit(changed->row, changed->before);
}

// The position is looked up in each row by itself, so both rows of a change need the field, but
// not at the same place.
Variant ValueByName(IRow* row, std::string_view name) {
  const int position = row->GetFields().Find(name);
  if (position < 0) Fail(E_NO_SUCH_FIELD);
  return row->GetValue(position);
}

// Stops at the first difference. An empty set gives false, which is how a shape that was not asked
// for counts as unchanged.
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
std::optional<QueryFilter> WithAllFields(IQueryFilter* filter) {
  // The compared fields may be missing from the caller's filter, and ValueByName fails on a
  // missing one. The copy leaves that filter as it was.
  if (!filter) return std::nullopt;
  QueryFilter copy = filter->Value();
  copy.subFields = "*";
  return copy;
}

}  // namespace

ChangedIds GetIdDifferences(ITable* table, const DifferenceRequest& request) {
  const TableInfoPtr info = table->Info();
  CheckGroups(info->fields, request);
  const std::optional<QueryFilter> filter = WithAllFields(request.filter);
  std::set<String> shapeField;
  if (request.returnGeometryUpdates && info->shape >= 0) shapeField.insert(info->fields[info->shape].name);

  ChangedIds found{.fromMoment = request.from, .toMoment = request.to};
  // Gives each group an entry, so one without changes is reported with an empty list.
  for (const auto& group : request.fieldGroups) found.fieldGroupUpdates[group.first];
  ForEachChange(table, Change::Insert, request, filter,
                [&](IRow* row, IRow*) { found.insertedIds.push_back(row->Id()); });
  ForEachChange(table, Change::Update, request, filter, [&](IRow* row, IRow* before) {
    found.updatedIds.push_back(row->Id());
    for (const auto& [group, names] : request.fieldGroups) {
      if (AnyDiffers(row, before, names)) found.fieldGroupUpdates[group].push_back(row->Id());
    }
    if (!found.hasGeometryUpdates) found.hasGeometryUpdates = AnyDiffers(row, before, shapeField);
  });
  ForEachChange(table, Change::Delete, request, filter,
                [&](IRow* row, IRow*) { found.deletedIds.push_back(row->Id()); });
  return found;
}

}  // namespace orvane
