/*
 * Deletes rows of a layer by condition, by object id or by global id. A condition goes to the
 * store in one call and yields no result per row, while the two calls with ids share Deleter,
 * which walks a cursor and fills one result for each place in the request. Places that it leaves
 * open are dropped by DeleteByID and filled by DeleteByGlobalID through ResultWithoutRow. Both
 * catch a failure first, so that the results can be put in order, and throw it again afterwards.
 */
#include <algorithm>

#include "base/request_errors.h"
#include "edit/rows/edit_steps.h"
#include "edit/rows/network_edits.h"
#include "edit/rows/row_edits.h"
#include "geodatabase/each_row.h"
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
      : m_layer(layer), m_options(options), m_ids(ids), m_filter(filter ? *filter : QueryFilter()) {
    // The caller's ids are taken out before HasCriterion looks, so that m_hasCriteria tells only
    // of other conditions; `ids` goes in after that.
    m_filter.ids.reset();
    m_hasCriteria = HasCriterion(m_filter) || m_filter.time;
    m_filter.ids.emplace().AddAll(ids);
    m_filter.subFields = QuoteName(layer.HasGlobalIDField() ? layer.fields.globalIdPropName : layer.fields.oidPropName);
    // emplace keeps the first place of a repeated id: for ids 7, 9, 7 the map holds 7 at 0 and 9
    // at 1, and Run later copies result 0 to place 2.
    for (size_t place = 0; place < ids.size(); ++place) m_firstPlace.emplace(ids[place], place);
  }

  void Run(EditOutcome& outcome) {
    const PreparedQuery prepared = Prepare(Access::Delete);
    EditResults& results = outcome.results;
    results.resize(m_ids.size());
    const HRESULT deleted = Guarded([&] {
      DeleteRows(prepared, results);
      if (prepared.isRestricted) RefuseRest(prepared.table, results);
    });
    // Comes after RefuseRest, so that a repeated id also gets a refusal found there.
    for (size_t place = 0; place < m_ids.size(); ++place) {
      if (const size_t first = m_firstPlace[m_ids[place]]; first != place) results[place] = results[first];
    }
    if (Failed(deleted)) {
      LogStep(kById, "Error while deleting rows in Layer/ Table: %s.", m_layer.name);
      // FailAsUndone does not return, so what follows is for edits that let rows fail alone.
      if (m_options.rollbackOnFailure) FailAsUndone(deleted, results);
      // Rows may fail alone, so none of them is the reason.
      MarkUndone(&results);
      Fail(deleted, ErrorOf(EditErrorKind::RolledBack).text);
    }
    if (m_deleted > 0) outcome.editMoment = GetEditMoment(prepared.table);
  }

 private:
  PreparedQuery Prepare(Access access) const {
    return PrepareQuery(m_layer, {LayerRequestOf(m_options), {}, m_filter}, EditByIdRules(access, kById));
  }

  void DeleteRows(const PreparedQuery& prepared, EditResults& results) {
    const auto rows = LogFailureOf(kById, [&] { return prepared.table->OpenForUpdate(prepared.filter->Value()); });
    const int globalId = m_layer.HasGlobalIDField() ? rows->Find(m_layer.fields.globalIdPropName) : -1;
    while (const ComPtr<IRow> row = LogFailureOf(kById, [&] { return rows->NextRow(); })) {
      // The global id is read as an argument, before DeleteRow removes the row. With
      // rollbackOnFailure SettleRow throws at the first row that fails, which ends the loop. The
      // rows must be among m_ids, since operator[] would enter an unknown id at place 0.
      SettleRow(DeleteRow(row, GlobalIdOfRow(row, globalId), &results[m_firstPlace[row->Id()]]), m_options);
    }
    LogStep(kById, "Deleted %d rows in Layer/ Table: %s.", m_deleted, m_layer.name);
  }

  HRESULT DeleteRow(IRow* row, String globalId, EditResult* result) {
    const int64_t id = row->Id();
    const HRESULT deleted = Guarded([&] { row->Delete(); });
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
    // What LogFailure found replaces the general words of FailedEdit, except for E_DATABASE, where
    // these stay.
    if (!reason.empty() && deleted != E_DATABASE) result->description = std::move(reason);
    return deleted;
  }

  // A client's criteria are tried only on rows that it may query: else the results would tell what hidden rows hold.
  ComPtr<ICursor> SearchRest(ITable* table) const {
    // Without criteria the search tells no more than that a row exists, so it needs no restriction
    // to what the user may query.
    if (!m_hasCriteria) return table->Search(m_filter);
    const PreparedQuery visible = Prepare(Access::Query);
    return visible.table->Search(visible.filter->Value());
  }

  // What is still there without a result was out of the user's reach.
  void RefuseRest(ITable* table, EditResults& results) {
    // Rows found here have outlived DeleteRows. One that failed to delete has its result already
    // and is passed over. Of ids 4 and 5 with 5 out of reach, 4 is gone, while 5 is found and
    // refused.
    const ComPtr<ICursor> rows = SearchRest(table);
    bool refused = false;
    const auto refuse = [&](const Cell*, int64_t id) {
      EditResult& result = results[m_firstPlace[id]];
      if (!IsOpen(result)) return;
      result = EditResult::Failure(ErrorOf(EditErrorKind::NotAccessible), id);
      refused = true;
    };
    LogFailureOf(kById, [&] { ForEachRow(*rows, refuse); });
    // Thrown inside the Guarded call of Run, which then marks the successes as undone.
    if (refused && m_options.rollbackOnFailure) Fail(E_FAIL);
  }

  const GraphicFeatureLayer& m_layer;
  const EditOptions& m_options;
  const std::span<const int64_t> m_ids;
  QueryFilter m_filter;
  bool m_hasCriteria = false;  // beside the ids
  std::unordered_map<int64_t, size_t> m_firstPlace;
  int64_t m_deleted = 0;
};

// Of a text for which the delete by object id had no result.
EditResult ResultWithoutRow(const String& text, int64_t objectId) {
  // Only a well-formed id without a row counts as a success, since nothing is left to delete. An
  // empty or malformed text is a failure, and with rollbackOnFailure it fails the whole edit.
  if (text.empty()) return FailedEdit(EditErrorKind::GlobalIdEmpty, E_INVALIDARG);
  if (!GuidOf(text)) return InvalidGlobalId(text);
  EditResult result = EditResult::Success(objectId, text);
  result.description = "The feature did not exist or got deleted due to data model behavior.";
  return result;
}

// The store deletes all that a filter finds, so the rows of a page are named.
void KeepToPage(const GraphicFeatureLayer& layer, PreparedQuery& prepared) {
  QueryFilter& filter = prepared.filter->Value();
  // Offset 0 with a negative count means no paging. With offset 10 and count 5 the page is
  // searched first, and the ids found replace the whole filter.
  if (filter.offset == 0 && filter.count < 0) return;
  filter.subFields = QuoteName(layer.fields.oidPropName);
  IdSet page;
  ForEachRow(*prepared.table->Search(filter), [&](const Cell*, int64_t id) { page.Add(id); });
  prepared.filter = MakeFilter({.ids = std::move(page)});
}

}  // namespace

void Delete(const GraphicFeatureLayer& layer, std::string_view definitionExpression, QueryFilter filter,
            const EditOptions& options, EditOutcome& outcome) {
  CheckEditable(layer, EditKind::Delete);
  if (layer.membership.role == ClassRole::Associations) {
    Fail(RefuseRequest(E_NOTIMPL, "Associations are deleted by their ids or by their ends, not by a condition."));
  }
  const LayerQuery query{LayerRequestOf(options), String(definitionExpression), std::move(filter)};
  PreparedQuery prepared = PrepareQuery(layer, query, {.access = Access::Delete, .method = kByFilter});
  // Works on the prepared filter, so the page is taken from the rows that PrepareQuery allows for
  // deletion.
  KeepToPage(layer, prepared);
  LogFailureOf(kByFilter, [&] { prepared.table->DeleteRows(prepared.filter->Value()); });
  LogStep(kByFilter, "Deleted rows for Layer/ Table: %s.", layer.name);
  outcome.editMoment = GetEditMoment(prepared.table);
}

void DeleteByID(const GraphicFeatureLayer& layer, std::span<const int64_t> ids, const QueryFilter* filter,
                const EditOptions& options, EditOutcome& outcome) {
  const ElapsedTimeLogger timer(kById, "", kLogSummary, LogCode::Detail);
  if (ids.empty()) return;
  CheckEditable(layer, EditKind::Delete);
  const HRESULT deleted = Guarded([&] { Deleter(layer, options, ids, filter).Run(outcome); });
  // From here on the results are no longer parallel to `ids`: for 7, 8, 9 where 8 has no row,
  // those of 7 and 9 remain.
  std::erase_if(outcome.results, IsOpen);
  ThrowIfFailed(deleted);
}

void DeleteByGlobalID(const GraphicFeatureLayer& layer, std::span<const String> globalIds, const EditOptions& options,
                      EditOutcome& outcome) {
  if (!layer.HasGlobalIDField() || !layer.versioning.supportsApplyEditsWithGlobalIds) Fail(E_FAIL);
  const ElapsedTimeLogger timer(kByGlobalId, "", kLogSummary, LogCode::Detail);
  if (globalIds.empty()) return;
  if (IsWrittenByNetwork(layer)) return DeleteSourcesOrAssociations(layer, globalIds, options, outcome);
  CheckEditable(layer, EditKind::Delete);
  // Holds one id for each global id, at the same place; the loop below relies on that.
  const std::vector<int64_t> ids = MapGlobalIdsToObjectIds(OpenTable(layer, kByGlobalId, options), globalIds);

  const HRESULT deleted = Guarded([&] { Deleter(layer, options, ids, nullptr).Run(outcome); });
  EditResults& results = outcome.results;
  for (size_t place = 0; place < results.size(); ++place) {
    // After a failure an open place may also be a row that was not reached. Its success is taken
    // back by MarkingUndone below.
    if (IsOpen(results[place])) results[place] = ResultWithoutRow(globalIds[place], ids[place]);
    if (results[place].globalId.empty()) results[place].globalId = globalIds[place];
  }
  // ThrowIfFailed stands inside so that successes filled in above are marked too. Deleter does not
  // count a malformed text as a failure, so the check for rollbackOnFailure is made here over all
  // results.
  MarkingUndone(results, [&] {
    ThrowIfFailed(deleted);
    if (options.rollbackOnFailure && !std::ranges::all_of(results, &EditResult::succeeded)) {
      FailAsUndone(E_INVALIDARG, results);
    }
  });
}

}  // namespace orvane
