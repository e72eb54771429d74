#include "layer/differences.h"

#include <functional>

#include "base/text.h"
#include "geodatabase/cursor.h"
#include "geodatabase/history.h"
#include "geodatabase/table.h"

namespace orvane {
namespace {

using Visit = std::function<HRESULT(int64_t id, IRow* row, IRow* before)>;

HRESULT ForEachChange(ITable* table, Change kind, const DifferenceRequest& request, IQueryFilter* filter,
                      const Visit& visit) {
  ComPtr<IDifferenceCursor> cursor;
  RETURN_IF_FAILED(OpenDifferences(table, kind, request.from, request.to, filter, cursor.Out(), Filtering::AsView));
  for (;;) {
    int64_t id = -1;
    ComPtr<IRow> row, before;
    // Rows cost far more than their ids, and only those of updates are ever compared.
    const bool compares = kind == Change::Update && (request.returnGeometryUpdates || !request.fieldGroups.empty());
    const HRESULT next = compares ? cursor->Next(&id, row.Out(), before.Out()) : cursor->Next(&id, nullptr, nullptr);
    if (next != S_OK) return Failed(next) ? next : S_OK;
    RETURN_IF_FAILED(visit(id, row, before));
  }
}

Visit AddIdTo(std::vector<int64_t>& ids) {
  return [&ids](int64_t id, IRow*, IRow*) {
    ids.push_back(id);
    return S_OK;
  };
}

HRESULT ValueByName(IRow* row, std::string_view name, Variant* value) {
  const int position = row->GetFields().Find(name);
  return position < 0 ? E_NO_SUCH_FIELD : row->GetValue(position, value);
}

HRESULT AnyDiffers(IRow* row, IRow* before, const std::set<String>& names, bool* differs) {
  *differs = false;
  for (const String& name : names) {
    Variant now, earlier;
    RETURN_IF_FAILED(ValueByName(row, name, &now));
    RETURN_IF_FAILED(ValueByName(before, name, &earlier));
    bool same = false;
    RETURN_IF_FAILED(SameValue(now, earlier, &same));
    *differs = !same;
    if (*differs) break;
  }
  return S_OK;
}

HRESULT CheckGroups(const Fields& fields, const DifferenceRequest& request) {
  for (const auto& [group, names] : request.fieldGroups) {
    for (const String& name : names) {
      if (fields.Find(name) < 0) return Refuse(E_INVALIDARG, Format("Field '%s' of '%s' is unknown.", name, group));
    }
  }
  return S_OK;
}

// The same criteria, for rows with all their fields.
ComPtr<IQueryFilter> WithAllFields(IQueryFilter* filter) {
  if (!filter) return nullptr;
  ComPtr<IQueryFilter> copy = MakeFilter(filter->Value());
  copy->Value().subFields = "*";
  return copy;
}

}  // namespace

HRESULT GetIdDifferences(ITable* table, const DifferenceRequest& request, ChangedIds* changes) {
  const TableInfoPtr info = table->Info();
  RETURN_IF_FAILED(CheckGroups(info->fields, request));
  const ComPtr<IQueryFilter> filter = WithAllFields(request.filter);
  std::set<String> shapeField;
  if (request.returnGeometryUpdates && info->shape >= 0) shapeField.insert(info->fields[info->shape].name);

  ChangedIds found{.fromMoment = request.from, .toMoment = request.to};
  for (const auto& group : request.fieldGroups) found.fieldGroupUpdates[group.first];
  const auto noteUpdate = [&](int64_t id, IRow* row, IRow* before) {
    found.updatedIds.push_back(id);
    for (const auto& [group, names] : request.fieldGroups) {
      bool differs = false;
      RETURN_IF_FAILED(AnyDiffers(row, before, names, &differs));
      if (differs) found.fieldGroupUpdates[group].push_back(id);
    }
    return found.hasGeometryUpdates ? S_OK : AnyDiffers(row, before, shapeField, &found.hasGeometryUpdates);
  };
  RETURN_IF_FAILED(ForEachChange(table, Change::Insert, request, filter, AddIdTo(found.insertedIds)));
  RETURN_IF_FAILED(ForEachChange(table, Change::Update, request, filter, noteUpdate));
  RETURN_IF_FAILED(ForEachChange(table, Change::Delete, request, filter, AddIdTo(found.deletedIds)));
  *changes = std::move(found);
  return S_OK;
}

}  // namespace orvane
