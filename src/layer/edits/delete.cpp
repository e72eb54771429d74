/*
 * Deletes rows by a condition, by object ids or by global ids. A condition goes to the store as
 * one filter and gives no single results. Ids go through a Deleter, which deletes row by row and
 * puts each result at the place of its id; global ids are first mapped to object ids and then take
 * the same way. A result that is still open at the end had no row: DeleteByID drops it, while
 * DeleteByGlobalID replaces it by one made from the text.
 */
#include <algorithm>

#include "com/error_info.h"
#include "geodatabase/each_row.h"
#include "layer/edits/edit_steps.h"
#include "layer/edits/network_edits.h"
#include "layer/edits/row_edits.h"
#include "layer/versioned_table.h"
#include "sql/expression.h"

namespace orvane {
namespace {

constexpr std::string_view kByFilter = "GraphicFeatureLayer::Delete";
constexpr std::string_view kById = "GraphicFeatureLayer::DeleteByID";
constexpr std::string_view kByGlobalId = "GraphicFeatureLayer::DeleteByGlobalID";

// Deletes rows by id, with one result for each id at its place. That of an id without a row stays open.
class Deleter {
 public:
  Deleter(const GraphicFeatureLayer& layer, const EditOptions& options, std::span<const int64_t> ids,
          const QueryFilter* filter)
      : m_layer(layer), m_options(options), m_ids(ids) {
    // Only the criteria are taken over. The offset and count of the client's filter are left out,
    // so paging does not limit a delete by ids.
    if (filter) {
      m_filter.where = filter->where;
      m_filter.geometry = filter->geometry;
      m_filter.relation = filter->relation;
      m_filter.pattern = filter->pattern;
      m_filter.time = filter->time;
      m_filter.text = filter->text;
    }
    m_filter.ids.emplace().AddAll(ids);
    m_filter.subFields = QuoteName(layer.HasGlobalIDField() ? layer.fields.globalIdPropName : layer.fields.oidPropName);
    // A repeated id keeps its first place. For the ids 5, 8, 5 the map has 5 at 0 and 8 at 1, and
    // Run later copies result 0 to place 2.
    for (size_t place = 0; place < ids.size(); ++place) m_firstPlace.emplace(ids[place], place);
  }

  // A failure has marked the successes as undone.
  HRESULT Run(EditOutcome* outcome) {
    PreparedQuery prepared;
    RETURN_IF_FAILED(Prepare(Access::Delete, &prepared));
    EditResults& results = outcome->results;
    // Sized before the first delete, since rows come in the order of the cursor and are put at
    // their places by index.
    results.resize(m_ids.size());
    HRESULT result = DeleteRows(prepared, &results);
    if (Succeeded(result) && prepared.isRestricted) result = RefuseRest(prepared.table, &results);
    // Done after a failure as well, so repeated ids say the same as their first place before the
    // successes are marked as undone.
    for (size_t place = 0; place < m_ids.size(); ++place) {
      if (const size_t first = m_firstPlace[m_ids[place]]; first != place) results[place] = results[first];
    }
    if (m_deleted > 0) outcome->editMoment = GetEditMoment(prepared.table);
    if (Succeeded(result)) return S_OK;
    LogStep(kById, "Error while deleting rows in Layer/ Table: %s.", m_layer.name);
    return RefuseAsUndone(result, &results);
  }

 private:
  HRESULT Prepare(Access access, PreparedQuery* prepared) const {
    // Deletion and the later search for leftovers differ only in the access asked for; version,
    // user and criteria stay the same.
    return PrepareQuery(m_layer, {LayerRequestOf(m_options), {}, m_filter}, EditByIdRules(access, kById), prepared);
  }

  HRESULT DeleteRows(const PreparedQuery& prepared, EditResults* results) {
    ComPtr<ICursor> rows;
    HRESULT read = prepared.table->OpenForUpdate(prepared.filter, rows.Out());
    if (Failed(read)) return LogFailure(read, kById);
    const int globalId = m_layer.HasGlobalIDField() ? rows->Find(m_layer.fields.globalIdPropName) : -1;
    ComPtr<IRow> row;
    while ((read = rows->Next(row.Out())) == S_OK) {
      // The global id is read before the row is deleted. The lookup relies on the filter to give
      // only wanted ids: an unknown one would be entered with place 0 and overwrite the result
      // there.
      const HRESULT deleted = DeleteRow(row, GlobalIdOfRow(row, globalId), &(*results)[m_firstPlace[row->Id()]]);
      if (Succeeded(deleted)) continue;
      if (m_options.rollbackOnFailure) return deleted;
      ClearErrorInfo();
    }
    if (Failed(read)) return LogFailure(read, kById);
    LogStep(kById, "Deleted %d rows in Layer/ Table: %s.", m_deleted, m_layer.name);
    return S_OK;
  }

  HRESULT DeleteRow(IRow* row, String globalId, EditResult* result) {
    // Taken first, as the result needs it after the row is gone.
    const int64_t id = row->Id();
    const HRESULT deleted = row->Delete();
    if (Succeeded(deleted)) {
      *result = EditResult::Success(id, std::move(globalId));
      result->description = "Delete succeeded.";
      ++m_deleted;
      return S_OK;
    }
    String reason;
    Ignore(LogFailure(deleted, kById, &reason));
    LogStep(kById, "Error while deleting Feature/ Object with ObjectID: %lld for Layer/ Table: %s", id, m_layer.name);
    *result = FailedEdit(EditErrorKind::NotDeleted, deleted, id, std::move(globalId));
    // The logged reason replaces the general text, except for E_DATABASE, which keeps it.
    if (!reason.empty() && deleted != E_DATABASE) result->description = std::move(reason);
    return deleted;
  }

  // A client's criteria are tried only on rows that it may query: else the results would tell what hidden rows hold.
  HRESULT SearchRest(ITable* table, ICursor** rows) const {
    const bool hasCriteria = !m_filter.where.IsEmpty() || m_filter.geometry || m_filter.time || !m_filter.text.empty();
    // Ids alone are searched in the plain table, so rows hidden from the user are found and
    // refused. With criteria such rows are not found, and their results stay open.
    if (!hasCriteria) return table->Search(MakeFilter(m_filter), true, rows);
    PreparedQuery visible;
    RETURN_IF_FAILED(Prepare(Access::Query, &visible));
    return visible.table->Search(visible.filter, true, rows);
  }

  // What is still there without a result was out of the user's reach.
  HRESULT RefuseRest(ITable* table, EditResults* results) {
    ComPtr<ICursor> rows;
    RETURN_IF_FAILED(SearchRest(table, rows.Out()));
    bool refused = false;
    const HRESULT read = ForEachRow(rows, [&](const Cell*, int64_t id) {
      EditResult& result = (*results)[m_firstPlace[id]];
      // Rows whose deletion failed are still there too, and keep the reason they already have.
      if (!IsOpen(result)) return S_OK;
      result = EditResult::Failure(ErrorOf(EditErrorKind::NotAccessible), id);
      refused = true;
      return S_OK;
    });
    if (Failed(read)) return LogFailure(read, kById);
    // E_FAIL makes Run mark the successes as undone. Without rollback the refusals stay single
    // results.
    return refused && m_options.rollbackOnFailure ? E_FAIL : S_OK;
  }

  const GraphicFeatureLayer& m_layer;
  const EditOptions& m_options;
  const std::span<const int64_t> m_ids;
  QueryFilter m_filter;
  std::unordered_map<int64_t, size_t> m_firstPlace;
  int64_t m_deleted = 0;
};

// Of a text for which the delete by object id had no result.
EditResult ResultWithoutRow(const String& text, int64_t objectId) {
  // An empty text and one that is no GUID are errors. A GUID without a row counts as a success,
  // since the row is gone as wanted; its object id is -1 if the mapping found none.
  if (text.empty()) return FailedEdit(EditErrorKind::GlobalIdEmpty, E_INVALIDARG);
  if (!GuidOf(text)) return InvalidGlobalId(text);
  EditResult result = EditResult::Success(objectId, text);
  result.description = "The feature did not exist or got deleted due to data model behavior.";
  return result;
}

// The store deletes all that a filter finds, so the rows of a page are named.
HRESULT KeepToPage(const GraphicFeatureLayer& layer, PreparedQuery* prepared) {
  QueryFilter& filter = prepared->filter->Value();
  // An offset of 0 with a negative count means no paging, and the filter can be used as it is.
  if (filter.offset == 0 && filter.count < 0) return S_OK;
  filter.subFields = QuoteName(layer.fields.oidPropName);
  ComPtr<ICursor> rows;
  IdSet page;
  RETURN_IF_FAILED(prepared->table->Search(prepared->filter, true, rows.Out()));
  RETURN_IF_FAILED(ForEachRow(rows, [&](const Cell*, int64_t id) { page.Add(id); }));
  // The criteria have done their work, so the new filter has the ids alone. Offset 10 and count 5
  // leave at most five ids, those after the first ten rows.
  prepared->filter = MakeFilter({.ids = std::move(page)});
  return S_OK;
}

}  // namespace

HRESULT Delete(const GraphicFeatureLayer& layer, std::string_view definitionExpression, QueryFilter filter,
               const EditOptions& options, EditOutcome* outcome) {
  *outcome = {};
  RETURN_IF_FAILED(CheckEditable(layer, EditKind::Delete));
  if (layer.membership.role == ClassRole::Associations) {
    return Refuse(E_NOTIMPL, "Associations are deleted by their ids or by their ends, not by a condition.");
  }
  const LayerQuery query{LayerRequestOf(options), String(definitionExpression), std::move(filter)};
  PreparedQuery prepared;
  RETURN_IF_FAILED(PrepareQuery(layer, query, {.access = Access::Delete, .method = kByFilter}, &prepared));
  // Comes after the preparation, so the page is counted among the rows that this user may delete.
  RETURN_IF_FAILED(KeepToPage(layer, &prepared));
  if (const HRESULT deleted = prepared.table->DeleteRows(prepared.filter); Failed(deleted)) {
    return LogFailure(deleted, kByFilter);
  }
  LogStep(kByFilter, "Deleted rows for Layer/ Table: %s.", layer.name);
  outcome->editMoment = GetEditMoment(prepared.table);
  return S_OK;
}

HRESULT DeleteByID(const GraphicFeatureLayer& layer, std::span<const int64_t> ids, const QueryFilter* filter,
                   const EditOptions& options, EditOutcome* outcome) {
  const ElapsedTimeLogger timer(kById, "", kLogSummary, LogCode::Detail);
  *outcome = {};
  if (ids.empty()) return S_OK;
  RETURN_IF_FAILED(CheckEditable(layer, EditKind::Delete));
  const HRESULT result = Deleter(layer, options, ids, filter).Run(outcome);
  // The list can be shorter than the ids, so a caller matches results by object id and not by
  // place.
  std::erase_if(outcome->results, IsOpen);
  return result;
}

HRESULT DeleteByGlobalID(const GraphicFeatureLayer& layer, std::span<const String> globalIds,
                         const EditOptions& options, EditOutcome* outcome) {
  *outcome = {};
  if (!layer.HasGlobalIDField() || !layer.versioning.supportsApplyEditsWithGlobalIds) return E_FAIL;
  const ElapsedTimeLogger timer(kByGlobalId, "", kLogSummary, LogCode::Detail);
  if (globalIds.empty()) return S_OK;
  if (IsWrittenByNetwork(layer)) return DeleteSourcesOrAssociations(layer, globalIds, options, outcome);
  RETURN_IF_FAILED(CheckEditable(layer, EditKind::Delete));
  ComPtr<ITable> table;
  RETURN_IF_FAILED(GetTableInVersionAndMoment(layer, kByGlobalId, options.gdbVersion, -1, table.Out()));
  std::vector<int64_t> ids;
  RETURN_IF_FAILED(MapGlobalIdsToObjectIds(table, globalIds, &ids));

  // Texts without a row are all -1 here. The Deleter treats them as one repeated id, and each of
  // their results stays open.
  const HRESULT deleted = Deleter(layer, options, ids, nullptr).Run(outcome);
  EditResults& results = outcome->results;
  // Nothing has been dropped yet, so places still match the texts. If the preparation failed there
  // are no results and the loop does nothing.
  for (size_t place = 0; place < results.size(); ++place) {
    if (IsOpen(results[place])) results[place] = ResultWithoutRow(globalIds[place], ids[place]);
    if (results[place].globalId.empty()) results[place].globalId = globalIds[place];
  }
  if (Failed(deleted)) {
    // Run has marked its own successes, but the loop above may have added new ones.
    MarkUndone(&results);
    return deleted;
  }
  // A text that is empty or no GUID does not make Run fail, so it is noticed only here. With
  // rollback, one such text undoes the whole call.
  const bool allGone = std::all_of(results.begin(), results.end(), [](const EditResult& one) { return one.succeeded; });
  return allGone || !options.rollbackOnFailure ? S_OK : RefuseAsUndone(E_INVALIDARG, &results);
}

}  // namespace orvane
