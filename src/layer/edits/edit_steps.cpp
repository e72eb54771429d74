/*
 * Holds the checks and lookups that network edits run before they touch a row, and the step that
 * turns a partly done edit into a refusal. Global ids go from text to object ids, and those then
 * pass the access filter, so a caller ends up with rows that both exist and are within the user's
 * reach. Refusals leave their words in the error info, from which a later step can build its
 * result.
 */
#include "layer/edits/edit_steps.h"

#include <algorithm>

#include "com/error_info.h"
#include "geodatabase/each_row.h"
#include "layer/queries.h"
#include "module/results.h"
#include "sql/expression.h"

namespace orvane {

LayerRequest LayerRequestOf(const EditOptions& options) {
  return {.gdbVersion = options.gdbVersion, .userName = options.userName};
}

HRESULT RefuseOperation(const GraphicFeatureLayer& layer, std::string_view operation) {
  return Refuse(E_OPERATION_NOT_SUPPORTED, Message(Msg::OperationNotSupported, layer.name, operation));
}

HRESULT CheckEditable(const GraphicFeatureLayer& layer, EditKind kind) {
  // The kind is the index into this array, so the words must keep the order of EditKind's values,
  // and a new kind needs its word at the matching place.
  constexpr const char* kWords[] = {"create", "update", "delete", "calculate", "append"};
  return TakesEdits(layer, kind) ? S_OK : RefuseOperation(layer, kWords[static_cast<size_t>(kind)]);
}

HRESULT FindUpdatableIds(const GraphicFeatureLayer& layer, std::string_view method, const EditOptions& options,
                         std::span<const int64_t> ids, IdSet* updatable) {
  IdSet wanted;
  wanted.AddAll(ids);
  return FilterAccessibleIds(layer, LayerRequestOf(options), EditByIdRules(Access::Update, method), wanted, updatable);
}

HRESULT MapGlobalIdsToObjectIds(ITable* table, std::span<const String> globalIds, std::vector<int64_t>* objectIds) {
  // Filled first, so that malformed texts, absent rows and early returns leave -1 in their places.
  objectIds->assign(globalIds.size(), -1);
  const TableInfoPtr info = table->Info();
  if (info->globalId < 0) return E_NO_GLOBAL_ID;
  const String& field = info->fields[info->globalId].name;
  QueryFilter filter{.subFields = QuoteName(field), .keyField = field};
  for (const String& text : globalIds) {
    if (GuidOf(text)) filter.keys.push_back(text);
  }
  if (filter.keys.empty()) return S_OK;

  ComPtr<ICursor> rows;
  RETURN_IF_FAILED(table->Search(MakeFilter(std::move(filter)), true, rows.Out()));
  const int column = rows->Find(field);
  // Keyed by the parsed value, so two spellings that parse to the same GUID meet here.
  std::unordered_map<Guid, int64_t> found;
  RETURN_IF_FAILED(ForEachRow(rows, [&](const Cell* cells, int64_t id) {
    if (const std::optional<Guid> globalId = GuidOf(cells[column].View())) found.emplace(*globalId, id);
    return S_OK;
  }));

  // Walks the input and not the rows, which keeps its order and its duplicates: for {A, junk, A}
  // with A in row 7 the answer is {7, -1, 7}.
  for (size_t i = 0; i < globalIds.size(); ++i) {
    const std::optional<Guid> globalId = GuidOf(globalIds[i]);
    if (const auto row = globalId ? found.find(*globalId) : found.end(); row != found.end()) {
      (*objectIds)[i] = row->second;
    }
  }
  return S_OK;
}

HRESULT FindNamedRows(const GraphicFeatureLayer& layer, const EditOptions& options, Access access, ITable* table,
                      std::span<const String> globalIds, IdSet* objectIds) {
  std::vector<int64_t> ids;
  IdSet existing;
  RETURN_IF_FAILED(MapGlobalIdsToObjectIds(table, globalIds, &ids));
  existing.AddAll(ids);
  RETURN_IF_FAILED(FilterAccessibleIds(layer, LayerRequestOf(options), EditByIdRules(access), existing, objectIds));
  for (size_t i = 0; i < ids.size(); ++i) {
    // The first id that did not come through the filter is the one named, whether its row is
    // absent or withheld.
    if (objectIds->Contains(ids[i])) continue;
    SetErrorInfo({.description = Format("%s has no row %s.", layer.name, globalIds[i]), .iid = kEditErrorId});
    return E_NO_SUCH_ROW;
  }
  return S_OK;
}

String GlobalIdOfRow(IRow* row, int field) {
  Variant value;
  return field >= 0 && row->GetValue(field, &value) == S_OK ? String(value.Text()) : String();
}

HRESULT RefuseAsUndone(HRESULT failure, EditResults* results) {
  const EditError undone = ErrorOf(EditErrorKind::RolledBack);
  // A result that already has the rolled-back code tells of another edit's failure, so it is
  // passed over as a reason.
  const auto isAtFault = [&](const EditResult& result) {
    return !result.succeeded && result.code != undone.code && !result.description.empty();
  };
  const auto reason = std::ranges::find_if(*results, isAtFault);
  const String text = reason == results->end() ? undone.text : reason->description;
  MarkUndone(results);
  return Refuse(failure, text);
}

}  // namespace orvane
