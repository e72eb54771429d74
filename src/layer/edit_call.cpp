/*
 * Helpers that edit operations share: they find the moment an edit carries, turn edit options into
 * a layer request, narrow ids to those that may be updated and translate global ids into object
 * ids. The translation makes one search for the whole input.
 */
#include "layer/edit_call.h"

#include <unordered_map>

#include "geodatabase/each_row.h"
#include "geodatabase/versions.h"
#include "geodatabase/workspace.h"
#include "layer/queries.h"
#include "layer/versioning.h"
#include "sql/expression.h"

namespace orvane {
namespace {

bool IsDefaultVersion(IWorkspace* workspace) {
  const auto version = query<IVersion>(workspace);
  return version && version->GetInfo().isDefault;
}

}  // namespace

Moment GetEditMoment(ITable* table) {
  const Registration registration = table->Info()->registration;
  if (!RecordsEditMoments(registration)) return -1;
  const ComPtr<IWorkspace> workspace = table->GetWorkspace();
  if (registration == Registration::BranchVersioned && !IsDefaultVersion(workspace)) return -1;
  return workspace->GetMoment();
}

LayerRequest LayerRequestOf(const EditOptions& options) {
  return {.gdbVersion = options.gdbVersion, .userName = options.userName};
}

IdSet FindUpdatableIds(const GraphicFeatureLayer& layer, std::string_view method, const EditOptions& options,
                       std::span<const int64_t> ids) {
  IdSet wanted;
  wanted.AddAll(ids);
  return FilterAccessibleIds(layer, LayerRequestOf(options), EditByIdRules(Access::Update, method), wanted);
}

std::vector<int64_t> MapGlobalIdsToObjectIds(ITable* table, std::span<const String> globalIds) {
  // A place is overwritten only on a match, so the early return below needs no further work.
  std::vector<int64_t> objectIds(globalIds.size(), -1);
  const TableInfoPtr info = table->Info();
  if (info->globalId < 0) Fail(E_NO_GLOBAL_ID);
  const String& field = info->fields[info->globalId].name;
  QueryFilter filter{.subFields = QuoteName(field), .keyField = field};
  for (const String& text : globalIds) {
    if (GuidOf(text)) filter.keys.push_back(text);
  }
  if (filter.keys.empty()) return objectIds;

  const ComPtr<ICursor> rows = table->Search(std::move(filter));
  const int column = rows->Find(field);
  // Keyed by the parsed Guid, so the spelling of the input need not match that of the store.
  std::unordered_map<Guid, int64_t> found;
  ForEachRow(*rows, [&](const Cell* cells, int64_t id) {
    if (const std::optional<Guid> globalId = GuidOf(cells[column].View())) found.emplace(*globalId, id);
  });

  // Goes by the input and not by the rows, which keeps its order and serves repeated ids. If A is
  // the global id of row 7, the texts A, "x", A give 7, -1, 7.
  for (size_t i = 0; i < globalIds.size(); ++i) {
    const std::optional<Guid> globalId = GuidOf(globalIds[i]);
    if (const auto row = globalId ? found.find(*globalId) : found.end(); row != found.end()) objectIds[i] = row->second;
  }
  return objectIds;
}

}  // namespace orvane
