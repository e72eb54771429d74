/*
 * Writes a version's own live images into DEFAULT's plain tables and marks them in the history as
 * posted. Post first drops the edits that change nothing, then goes class by class: it checks for
 * a missed reconcile, reads the images and lets a DefaultWriter write them. Refusals are gathered
 * across the classes, and the whole post fails on them before an image is marked. The images must
 * be marked last with the moment taken before the writes, because a later reconcile recognises by
 * it what the version itself has posted. A separate query finds the attachments that belong to a
 * choice of parent rows.
 */
#include <algorithm>

#include "base/deadline.h"
#include "base/text.h"
#include "com/error_info.h"
#include "geodatabase/history/history_state.h"
#include "geodatabase/history/merging.h"
#include "geodatabase/history/parts.h"
#include "geodatabase/history/unique_keys.h"
#include "geodatabase/store/class_edits.h"
#include "geodatabase/store/observers.h"
#include "geodatabase/store/store.h"
#include "geodatabase/table.h"
#include "geometry/stored.h"

namespace kelvo {
namespace history {
namespace {

// The object id addresses the row in the plain table, the image its values in the history: a
// delete needs the first, an insert or update the second.
struct OwnImage {
  int64_t objectId, image;
  bool isDeleted;
};

// Sets that name the same class are joined. An unknown class fails the call, and a set without ids
// still makes an entry, which then posts nothing.
RowsByDataset ByDataset(const Catalogue& catalogue, const std::vector<RowSet>& rows) {
  RowsByDataset chosen;
  for (const RowSet& set : rows) {
    const DatasetEntryPtr entry = catalogue.Find(set.dataset);
    if (!entry) Fail(E_NOT_FOUND, Format("There is no class %s.", set.dataset));
    chosen[entry->id].AddAll(set.objectIds);
  }
  return chosen;
}

// Fails at the first row that DEFAULT has changed as well. Without `chosen` all rows count; with
// it, a collision outside the choice does not hold up a partial post.
void CheckReconciled(HistoryState& state, const ClassHistory& history, int64_t version, const IdSet* chosen) {
  const auto refuse = [&](int64_t id, std::string_view change) {
    if (chosen && !chosen->Contains(id)) return;
    Fail(E_NOT_RECONCILED,
         Format("Row %d of %s was %s in the default version since the last reconcile. Reconcile first.", id,
                history.name, change));
  };
  // The unary plus keeps SQLite from picking an index merely to deliver this order.
  SqliteStatement rows(state.store.Connection(),
                       "SELECT x.fid FROM " + ChangedOnBothSides(state, history) + " ORDER BY +x.fid", version);
  while (rows.Next()) refuse(rows.Integer(0), "changed");
  const Moment ancestor = AncestorOf(state.store.Connection(), version);
  // A twin has another object id in DEFAULT, so the query above, which joins both sides on the
  // same id, cannot find it. The choice holds the version's ids, hence `own` is the one tested.
  for (const auto& [twin, own] : TwinsInDefault(state, history, version, ancestor)) refuse(own, "added");
}

// Deletes first and new rows last, so that a unique value is free before another row takes it.
std::vector<OwnImage> ReadOwnImages(SqliteConnection& connection, const ClassHistory& history, int64_t version,
                                    const IdSet* chosen) {
  // Sorts deletes before updates before inserts: where the version deletes row 5 and gives its
  // unique code to a new row 9, the code is free by the time 9 is inserted. Images that were
  // posted or dropped are no longer own and stay out.
  SqliteStatement rows(connection, history.Sql(R"(
      SELECT fid, h_id, h_deleted FROM $H x WHERE h_version = ? AND h_to = $LIVE AND h_own
      ORDER BY h_deleted DESC, EXISTS (SELECT 1 FROM $T r WHERE r.$key = x.fid) DESC, h_id)"),
                       version);
  std::vector<OwnImage> images;
  while (rows.Next()) {
    if (!chosen || chosen->Contains(rows.Integer(0))) {
      images.push_back({rows.Integer(0), rows.Integer(1), rows.Integer(2) != 0});
    }
  }
  return images;
}

// Takes the recorded error, so it must be called before the next statement can record another.
// Without one the text is empty.
String ReasonOfFailure() {
  const std::optional<ErrorInfo> reason = TakeErrorInfo();
  return reason ? ErrorInfoText(*reason) : "";
}

// Tells for which columns a needless assignment would cost index work: the shape, the global id,
// full text fields and the members of any index.
bool IsIndexed(const TableInfo& info, int field) {
  const auto has = [&](const std::vector<int>& fields) { return std::ranges::count(fields, field) > 0; };
  return field == info.shape || field == info.globalId || has(info.fullText) ||
         std::ranges::any_of(info.indexes, has, &Index::fields);
}

// Writes images through the plain table, whose triggers write DEFAULT's own and keep its indexes. No UPSERT: the
// triggers of older spatial indexes do not stand it.
class DefaultWriter {
 public:
  // Prepares the statements once for the class. The columns fall into two groups: indexed ones,
  // which are compared before they are assigned, and the others, which are assigned without a
  // look.
  DefaultWriter(SqliteConnection& connection, const ClassHistory& history, const TableInfo& info)
      : m_connection(connection), m_history(history) {
    String columns, values, comparisons;
    for (const HistoryColumn& column : history.columns) {
      // SQLite computes generated columns itself and refuses a value for them.
      if (column.isGenerated) continue;
      columns += ", " + column.inTable;
      values += ", " + column.inImages;
      const String assignment = column.inTable + " = x." + column.inImages;
      if (IsIndexed(info, info.fields.Find(column.name))) {
        m_indexed.push_back(assignment);
        if (info.fields.Find(column.name) == info.shape) {
          // The size after the push is the column of the comparison in m_compare, whose column 0
          // is the constant 1: a shape that is the third indexed column is read from column 3.
          m_shapeComparison = static_cast<int>(m_indexed.size());
          m_shape.emplace(connection,
                          history.Sql("SELECT $image FROM $H WHERE h_id = ?", {{"image", column.inImages}}));
        }
        // IS NOT yields 0 or 1 even with nulls, and takes two nulls as equal.
        comparisons += ", x." + column.inImages + " IS NOT r." + column.inTable;
      } else {
        m_others.push_back(assignment);
      }
    }
    m_remove.emplace(connection, history.Sql("DELETE FROM $T WHERE $key = ?"));
    m_insert.emplace(connection, history.Sql("INSERT INTO $T($key $columns) SELECT fid $values FROM $H WHERE h_id = ?",
                                             {{"columns", columns}, {"values", values}}));
    // Gives no row when DEFAULT lacks the object id, which is how TryWrite tells an insert from an
    // update.
    m_compare.emplace(connection,
                      history.Sql("SELECT 1 $comparisons FROM $H x, $T r WHERE x.h_id = ? AND r.$key = x.fid",
                                  {{"comparisons", comparisons}}));
  }

  // Tries the rows in up to three passes, because a unique value may still be held by a row that
  // is written later. Only a refusal in the last pass counts.
  void Write(std::span<const OwnImage> rows) {
    std::vector<OwnImage> waiting;
    for (const OwnImage& row : rows) {
      if (!TryWrite(row)) waiting.push_back(row);
    }
    // Where values are passed on along a row of rows, the last one can take its own first.
    std::ranges::reverse(waiting);
    // Say row 1 wants the value of 2, row 2 that of 3, and 3 a free one. The first pass writes
    // just 3; this one, going backwards, writes 2 and then 1.
    std::erase_if(waiting, [&](const OwnImage& row) { return TryWrite(row); });
    IdSet exchanging;
    for (const OwnImage& row : waiting) exchanging.Add(row.objectId);
    // What still waits may be a ring, such as two rows that swap their values, which no order can
    // resolve. Their present values have to be given up first.
    if (!waiting.empty()) FreeUniqueValues(m_connection, m_history, exchanging);
    for (const OwnImage& row : waiting) {
      if (!TryWrite(row)) m_refused[ReasonOfFailure()].Add(row.objectId);
    }
    // Refusals of the earlier passes may have left their words behind although the row was written
    // in the end.
    ClearErrorInfo();
  }

  // By the constraint's words, those that DEFAULT does not take.
  const std::map<String, IdSet>& Refused() const { return m_refused; }

  // The change of the table's count of rows.
  int64_t Added() const { return m_added; }
  // Of the shapes that are new in DEFAULT.
  const Envelope& Box() const { return m_box; }
  // Where others may have gone: nowhere or anywhere.
  Envelope Gone() const {
    // The old shapes are not measured, so a single delete or replaced shape already widens this to
    // the entire plane.
    constexpr double kEndless = std::numeric_limits<double>::max();
    return m_tookShapes ? Envelope{-kEndless, -kEndless, kEndless, kEndless, nullptr} : Envelope();
  }

 private:
  // False when a constraint refuses the row.
  bool TryWrite(const OwnImage& row) {
    CheckDeadline();
    // Noted before the delete has run, and for classes without shapes too: the answer may be too
    // wide but not too narrow.
    m_tookShapes |= row.isDeleted;
    if (row.isDeleted) return Run(*m_remove, row.objectId, row, -1);
    m_compare->Bind(row.image);
    const bool isThere = m_compare->Next();
    // Has to be read here, since UpdateOfComparedRow resets the comparison. Testing m_shape first
    // also keeps the column number -1 of a class without shapes from being used.
    const bool hasNewShape = m_shape && (!isThere || m_compare->Integer(m_shapeComparison) != 0);
    if (!(isThere ? Run(UpdateOfComparedRow(), row.image, row, 0) : Run(*m_insert, row.image, row, 1))) return false;
    if (hasNewShape) NoteShape(row.image);
    // An inserted row takes no earlier shape away, so it adds to the new box alone.
    m_tookShapes |= hasNewShape && isThere;
    return true;
  }

  void NoteShape(int64_t image) {
    m_shape->Bind(image);
    // A malformed shape has no place.
    if (m_shape->Next() && !m_shape->IsNull(0)) m_box.Union(TryStoredEnvelope(m_shape->Blob(0)).value_or(Envelope()));
    m_shape->Reset();
  }

  // An indexed column is assigned only when it has changed: else each row would rewrite a page of each index, and
  // in a large table no two rows share one.
  SqliteStatement& UpdateOfComparedRow() {
    // Keeps one prepared UPDATE for each pattern of changed columns that has come up. With three
    // indexed columns of which the second differs, the pattern is {false, true, false}, and the
    // statement assigns that column and all the unindexed ones.
    std::vector<bool> changed;
    for (size_t i = 1; i <= m_indexed.size(); ++i) changed.push_back(m_compare->Integer(static_cast<int>(i)) != 0);
    m_compare->Reset();
    if (const auto known = m_updates.find(changed); known != m_updates.end()) return known->second;
    std::vector<String> assignments = m_others;
    for (size_t i = 0; i < changed.size(); ++i) {
      if (changed[i]) assignments.push_back(m_indexed[i]);
    }
    // UPDATE needs at least one assignment. Setting the key to itself changes no value but still
    // counts as one changed row, which Run relies on.
    if (assignments.empty()) assignments.push_back(m_history.Sql("$key = x.fid"));
    const String sql = m_history.Sql("UPDATE $T AS r SET $assignments FROM $H x WHERE x.h_id = ? AND r.$key = x.fid",
                                     {{"assignments", Join(assignments, ", ")}});
    // References into a std::map stay valid when more statements are added.
    return m_updates.try_emplace(std::move(changed), m_connection, sql).first->second;
  }

  // `added` is what a row that is written adds to the count.
  bool Run(SqliteStatement& statement, int64_t parameter, const OwnImage& row, int64_t added) {
    // E_FIELD_VALUE means that the row is refused and may be tried again; any other failure ends
    // the post with the row's number. The check inside fails with that same code, so an edit that
    // a trigger ignores is retried like a constraint's refusal.
    const HRESULT result = Guarded([&] {
      statement.Run(parameter);
      // A trigger of another program may pass over the row without a word. DEFAULT need not have one that is deleted.
      if (m_connection.Changes() == 0 && (!row.isDeleted || IsInDefault(row.objectId)))
        Fail(E_FIELD_VALUE, "a constraint or trigger ignores the edit");
    });
    if (result == E_FIELD_VALUE) return false;
    if (Failed(result))
      Fail(result, Format("Row %d of %s cannot be posted: %s", row.objectId, m_history.name, ReasonOfFailure()));
    // A delete that found nothing in DEFAULT has changed 0 rows and leaves the count alone.
    m_added += added * m_connection.Changes();
    return true;
  }

  bool IsInDefault(int64_t objectId) const {
    return QueryNumber(m_connection, m_history.Sql("SELECT 1 FROM $T WHERE $key = ?"), objectId) != 0;
  }

  SqliteConnection& m_connection;
  const ClassHistory& m_history;
  // The order of m_indexed is shared: entry i belongs to column i + 1 of m_compare and to element
  // i of the patterns in m_updates.
  std::vector<String> m_indexed, m_others;  // assignments
  std::optional<SqliteStatement> m_remove, m_insert, m_compare, m_shape;
  int m_shapeComparison = -1;
  std::map<std::vector<bool>, SqliteStatement> m_updates;
  std::map<String, IdSet> m_refused;
  int64_t m_added = 0;
  Envelope m_box;
  bool m_tookShapes = false;
};

// Gives the rows that it wrote, and says which it could not.
IdSet PostClass(HistoryState& state, const ClassHistory& history, int64_t version, const IdSet* chosen,
                std::vector<String>* refusals) {
  SqliteConnection& connection = state.store.Connection();
  const std::vector<OwnImage> images = ReadOwnImages(connection, history, version, chosen);
  if (images.empty()) return {};
  DefaultWriter writer(connection, history, *state.store.GetCatalogue()->Find(history.id)->table);
  writer.Write(images);
  for (const auto& [reason, ids] : writer.Refused()) {
    std::vector<String> numbers;
    for (const int64_t id : ids) numbers.push_back(std::to_string(id));
    const char* const rows = numbers.size() == 1 ? "Row" : "Rows";
    refusals->push_back(Format("%s %s of %s cannot be posted: %s.", rows, Join(numbers, ", "), history.name, reason));
  }
  state.store.Edits().NoteChange(history.id, writer.Added(), writer.Box(), writer.Gone());
  // Refused rows are among these ids as well. Post throws on any refusal before it marks a row, so
  // they are not taken for posted.
  IdSet posted;
  for (const OwnImage& row : images) posted.Add(row.objectId);
  return posted;
}

// The image stays live, so the version goes on showing it until the next reconcile ends it. The
// new h_base equals the h_from of what was written to DEFAULT, by which HasChanged in the
// reconcile leaves the version's own post out.
void MarkPosted(SqliteConnection& connection, const ClassHistory& history, int64_t version, Moment moment,
                const IdSet& posted) {
  SqliteStatement mark(
      connection, history.Sql("UPDATE $H SET h_own = 0, h_base = ? WHERE fid = ? AND h_version = ? AND h_to = $LIVE"));
  for (const int64_t id : posted) {
    CheckDeadline();
    mark.Run(moment, id, version);
  }
}

// The values that these rows have, or had last, in a column.
void AddKeys(SqliteConnection& connection, const ClassHistory& history, std::string_view field, const IdSet& ids,
             std::set<String, NoCaseLess>* keys) {
  // Looks through the images of all versions and times, so that a parent which is deleted or has
  // been given another key still yields its keys. A field without a history column is taken to be
  // the object id.
  const HistoryColumn* column = history.FindColumn(field);
  SqliteStatement values(connection, history.Sql(R"(
      SELECT $image FROM $H WHERE fid = ?1 AND $image IS NOT NULL
      UNION SELECT $column FROM $T WHERE $key = ?1 AND $column IS NOT NULL)",
                                                 {{"image", column ? column->inImages : "fid"},
                                                  {"column", column ? column->inTable : QuoteName(history.keyName)}}));
  for (const int64_t id : ids) {
    values.Bind(id);
    while (values.Next()) keys->emplace(values.Text(0));
  }
}

// Those that DEFAULT has never had.
RowsByDataset NewAmong(HistoryState& state, int64_t version, const RowsByDataset& rows) {
  RowsByDataset added;
  for (const auto& [dataset, ids] : rows) {
    for (const int64_t id : RowsNewToDefault(state, dataset, version)) {
      if (ids.Contains(id)) added[dataset].Add(id);
    }
  }
  return added;
}

// These rows are deleted in DEFAULT itself, hence the count goes down by their number.
void DropOtherProposals(HistoryState& state, int64_t version) {
  for (const auto& [dataset, ids] : FindOtherProposals(state, version)) {
    SqliteStatement remove(state.store.Connection(), state.HistoryOf(dataset)->Sql("DELETE FROM $T WHERE $key = ?"));
    for (const int64_t id : ids) remove.Run(id);
    state.store.Edits().NoteChange(dataset, -ids.Count(), {});
  }
}

void ShowInDefault(HistoryState& state, const RowsByDataset& rows) {
  for (const auto& [dataset, ids] : rows) {
    const ComPtr<ITable> table = state.store.At({})->OpenTable(dataset);
    if (!table->Entry()->controllers.empty()) ShowAgain(*table, ids);
  }
}

}  // namespace

void Post(HistoryState& state, int64_t version, const std::vector<RowSet>* rows) {
  state.BeginWriting(version);
  state.BeginWriting(0);
  // Comes first, so that an edit that was put back to its old values is neither checked for
  // collisions nor written.
  for (const ClassHistoryPtr& history : state.VersionedClasses()) ForgetUnchanged(state, *history, version);
  RowsByDataset chosen;
  if (rows) {
    chosen = ByDataset(*state.store.GetCatalogue(), *rows);
    AddModels(state, version, &chosen);
  }
  // What was sound in the version need not be in DEFAULT. The dirty areas of chosen rows also stay behind.
  const RowsByDataset shown =
      rows ? chosen : RowsToShowAgain(state, version, AncestorOf(state.store.Connection(), version));
  ShowInDefault(state, shown);
  // Has to be worked out before the writes: once DEFAULT has the rows, none of them would count as
  // new.
  RowsByDataset added = NewAmong(state, version, shown);
  const Moment moment = state.TakeMoment();
  const CataloguePtr catalogue = state.store.GetCatalogue();
  RowsByDataset posted;
  std::vector<String> refusals;
  for (const ClassHistoryPtr& history : state.VersionedClasses()) {
    if (rows && !chosen.contains(history->id)) continue;
    const IdSet* ids = rows ? &chosen[history->id] : nullptr;
    if (HoldsFindings(*catalogue, *catalogue->Find(history->id))) {
      // Classes with findings need no reconcile. Merging before PostClass matters, since a finding
      // that turns out equal to DEFAULT's loses its h_own and is then not written.
      MergeFindings(state, history, version, moment);
    } else {
      CheckReconciled(state, *history, version, ids);
    }
    IdSet written = PostClass(state, *history, version, ids, &refusals);
    if (!written.IsEmpty()) posted[history->id] = std::move(written);
  }
  // Thrown after the last class, so that one message names the refused rows of all of them.
  if (!refusals.empty()) Fail(E_NOT_POSTED, Join(refusals, " "));
  if (!rows) DropOtherProposals(state, version);
  CheckPostedParts(state, version, posted, rows != nullptr);
  for (const auto& [dataset, ids] : posted) {
    MarkPosted(state.store.Connection(), *state.HistoryOf(dataset), version, moment, ids);
  }
  // No undo reaches behind a post.
  state.store.Connection().Execute("UPDATE kelvo_session SET edit_start = ? WHERE version = ? AND lock = ?", moment,
                                   version, kWriteLock);
  // The version has not seen what this writes to DEFAULT.
  state.TakeMoment();
  // Runs on DEFAULT after its rows are written. Where a class has no new rows, `added` yields an
  // empty set.
  for (const auto& [dataset, ids] : shown) Receive(*state.store.At({})->OpenTable(dataset), ids, added[dataset]);
  ShowInDefault(state, shown);
}

}  // namespace history

using namespace history;

// Gives nothing when the class has no attachments, but an empty set when it has some and the rows
// are DEFAULT's own. Attachments that the version has deleted count as well, since h_deleted is
// not tested.
std::optional<RowSet> GetAttachmentsToPost(ITable* table, const IdSet& parents) {
  HistoryState& state = table->GetStore().History().State();
  SqliteConnection& connection = state.store.Connection();
  const TableInfoPtr info = table->Info();
  const DatasetEntryPtr link = state.store.GetCatalogue()->Find(info->attachments);
  if (!link || !link->relationship) return std::nullopt;
  const ClassHistoryPtr files = state.HistoryOf(link->relationship->destination);
  RowSet found{.dataset = files->name, .objectIds = {}};
  const int64_t version = VersionOfRows(*info, table->Owner().State());
  const HistoryColumn* parentKey = files->FindColumn(link->relationship->originForeignKey);
  if (version == 0 || !parentKey) return found;
  // Parent keys are compared as text without regard to case.
  std::set<String, NoCaseLess> keys;
  AddKeys(connection, *state.HistoryOf(info->id), link->relationship->originKey, parents, &keys);
  SqliteStatement changed(connection,
                          files->Sql("SELECT fid, $parent FROM $H WHERE h_version = ? AND h_to = $LIVE AND h_own",
                                     {{"parent", parentKey->inImages}}),
                          version);
  while (changed.Next()) {
    if (keys.contains(changed.Text(1))) found.objectIds.Add(changed.Integer(0));
  }
  return found;
}

}  // namespace kelvo
