/*
 * Matches the errors of a new run against the rows already in the error tables, so that an error
 * seen again keeps its row. The constructor reads the stored rows of one class into a multimap,
 * Found flags the entry that it recognises or inserts a row, and DeleteMended deletes by what
 * stayed unflagged. It must therefore run after the last Found.
 */
#include "geodatabase/validation/known_errors.h"

#include "base/text.h"
#include "json/vocabulary.h"

namespace kelvo::errorTables {

KnownErrors::KnownErrors(const ErrorTables& tables, ITable* judged, QueryFilter visited)
    : m_tables(tables), m_judged(judged), m_visited(std::move(visited)) {
  QueryFilter filter{.where = Format("%s = %d AND %s = %d", NameOf(kFeatureClassId), judged->Id(), NameOf(kRuleType),
                                     RuleKind::Validation)};
  // Only a list of ids narrows the reading here; the rest of the visited filter is applied in
  // DeleteMended.
  if (m_visited.ids) {
    filter.keyField = NameOf(kFeatureObjectId);
    for (const int64_t id : *m_visited.ids) filter.keys.push_back(std::to_string(id));
  }
  for (const ErrorType type : kErrorTypes) {
    ForEachRow(tables[type], filter, [&](const Cell* row, int64_t id) {
      const bool isMarked = row[kIsException].i != 0 || row[kErrorStatus].i != ValidationErrorStatus::Open;
      m_errors.emplace(Key(row[kFeatureObjectId].i, row[kRuleId].i),
                       Error{type, id, String(row[kFeatureGlobalId].View()), isMarked});
    });
  }
}

// Two versions may each have written the same error: the marked one stays, else the older.
void KnownErrors::Found(const Finding& finding) {
  Error* kept = nullptr;
  for (auto [at, end] = m_errors.equal_range({*finding.objectId, finding.ruleId}); at != end; ++at) {
    Error& error = at->second;
    // A table of another program may give the id of a deleted row to a new one.
    const bool isOfOtherRow =
        !error.featureGlobalId.empty() && !finding.globalId.empty() && error.featureGlobalId != finding.globalId;
    if (isOfOtherRow || error.type != ErrorTypeOf(finding.shape.type)) continue;
    // Equal keys keep the order in which they were read, so the first match stays unless a marked
    // one follows an unmarked one. Its twins remain unfound and can be deleted as mended.
    if (!kept || (error.isMarked && !kept->isMarked)) kept = &error;
  }
  if (kept) {
    kept->isFound = true;
    m_tables.Renew(kept->id, finding);
  } else {
    m_tables.Insert(finding);
  }
}

void KnownErrors::DeleteMended() {
  IdSet rows;
  for (const auto& [key, error] : m_errors) {
    if (!error.isFound) rows.Add(key.first);
  }
  if (rows.IsEmpty()) return;
  const IdSet present = RowsAmong(rows, {}), visited = RowsAmong(rows, m_visited);
  std::map<ErrorType, IdSet> mended;
  for (const auto& [key, error] : m_errors) {
    // With errors unfound on rows 4, 5 and 6, where the filter meets only 4 and 6 is gone, those
    // of 4 and 6 go. The one of 5 stays, since its row was not judged.
    if (!error.isFound && (visited.Contains(key.first) || !present.Contains(key.first)))
      mended[error.type].Add(error.id);
  }
  for (auto& [type, ids] : mended) m_tables[type]->DeleteRows({.ids = std::move(ids)});
}

IdSet KnownErrors::RowsAmong(IdSet ids, const QueryFilter& filter) const {
  Selection rows{.table = m_judged, .ids = std::move(ids)};
  Restrict(rows, filter);
  return std::move(rows.ids);
}

}  // namespace kelvo::errorTables
