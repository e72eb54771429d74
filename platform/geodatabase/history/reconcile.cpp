/*
 * Puts a version's own changes on the present DEFAULT and finds out which of them conflict.
 * Reconcile runs in two rounds over the classes: Rebase moves the images that collide to the new
 * moment, then, once the new ancestor is recorded, Settle merges them or reports them. Between the
 * rounds each ClassReconcile keeps its list of collisions, which could not be read again, because
 * the moved images no longer collide. Parts are reunited with their wholes after that, and
 * conflicts are recorded last. The SQL fragments and row queries at the end also serve a post, so
 * both judge a collision by the same rule.
 */
#include <algorithm>

#include "base/deadline.h"
#include "base/text.h"
#include "geodatabase/controllers.h"
#include "geodatabase/history/column_merge.h"
#include "geodatabase/history/history_state.h"
#include "geodatabase/history/image_index.h"
#include "geodatabase/history/merging.h"
#include "geodatabase/history/parts.h"
#include "geodatabase/schema/asset_tables.h"
#include "geodatabase/store/observers.h"

namespace kelvo::history {
namespace {

// A row that both sides have changed.
struct Collision : RowSides {
  // The flags follow from three images of the row: the version's, DEFAULT's present one and the
  // one that the version started from. `wasThere` is false both when that last one was a delete
  // and when there was none.
  bool isMineThere, isTheirsThere, wasThere, areEqual;
};

// SQL: whether two images have different values, apart from those that follow from others.
String Differ(HistoryState& state, const ClassHistory& history, std::string_view mine, std::string_view other) {
  const TableInfo& info = *state.store.GetCatalogue()->Find(history.id)->table;
  // Two columns a and b give 1 IN (0, x.a IS NOT d.a, x.b IS NOT d.b). The leading 0 keeps the
  // list valid, and the result false, when there is no column to compare.
  String differences;
  for (const HistoryColumn& column : history.columns) {
    const int field = info.fields.Find(column.name);
    if (column.isGenerated || (field >= 0 && info.IsMaintained(field))) continue;
    differences += Fill(", $x.$c IS NOT $d.$c", {{"x", mine}, {"d", other}, {"c", column.inImages}});
  }
  // A list, since a chain of ORs is too deep for SQLite in a wide class.
  return "1 IN (0" + differences + ")";
}

// Reads everything into memory first, since the callers then write to the same history table.
std::vector<Collision> ReadCollisions(HistoryState& state, const ClassHistory& history, int64_t version) {
  SqliteStatement rows(
      state.store.Connection(),
      Fill(R"(SELECT x.fid, x.h_id, d.h_id, o.h_id, NOT x.h_deleted, NOT d.h_deleted, o.h_deleted IS 0,
                       NOT ($differ) FROM $both)",
           {{"differ", Differ(state, history, "x", "d")}, {"both", ChangedOnBothSides(state, history)}}),
      version);
  std::vector<Collision> collisions;
  while (rows.Next()) {
    const auto flag = [&](int column) { return rows.Integer(column) != 0; };
    collisions.push_back(
        {{rows.Integer(0), rows.Integer(1), rows.Integer(2), rows.Integer(3)}, flag(4), flag(5), flag(6), flag(7)});
  }
  return collisions;
}

// Nothing is left of the branch's change once DEFAULT shows through.
bool IsSettled(const Collision& row) {
  // That holds when both sides have the row with equal values, when both have deleted it, or when
  // the version has deleted a row that was not there at its base. A row that the version has and
  // DEFAULT deleted is not settled.
  return row.isMineThere ? row.isTheirsThere && row.areEqual : !row.isTheirsThere || !row.wasThere;
}

// The names put the version's act first: DeleteUpdate is its delete against DEFAULT's change. A
// row that was not there before and that DEFAULT has also deleted again is no conflict, so the
// version's stays without a report.
ConflictCategory CategoryOf(const Collision& row) {
  if (!row.isMineThere) return ConflictCategory::DeleteUpdate;
  if (!row.isTheirsThere) return row.wasThere ? ConflictCategory::UpdateDelete : ConflictCategory::None;
  return ConflictCategory::UpdateUpdate;
}

// The version's changes of one class, put on the present DEFAULT.
class ClassReconcile {
 public:
  ClassReconcile(HistoryState& state, ClassHistoryPtr history, int64_t version, Moment moment)
      : m_state(state),
        m_history(std::move(history)),
        m_version(version),
        m_moment(moment),
        m_holdsFindings(HoldsFindings(*state.store.GetCatalogue(), *state.store.GetCatalogue()->Find(m_history->id))) {}

  // Each row that both sides have changed stays as the version has it.
  void Rebase() {
    // A colliding image ends at the new moment, and a copy that starts there and is based on it
    // takes its place. Own images that do not collide keep their old base.
    SqliteConnection& connection = m_state.store.Connection();
    IndexLiveImages(m_state, *m_history, m_version);
    // Has to precede the update below: an edit that changes nothing loses its h_own here and is
    // then ended together with the posted images.
    ForgetUnchanged(m_state, *m_history, m_version);
    // What was posted gives way to DEFAULT again.
    connection.Execute(m_history->Sql("UPDATE $H SET h_to = ? WHERE h_version = ? AND h_to = $LIVE AND NOT h_own"),
                       m_moment, m_version);
    m_collisions = ReadCollisions(m_state, *m_history, m_version);
    if (m_collisions.empty()) return;
    SqliteStatement end(connection, m_history->Sql("UPDATE $H SET h_to = ? WHERE h_id = ?"));
    SqliteStatement write(connection, m_history->Sql(R"(
      INSERT INTO $H(h_version, h_from, h_deleted, h_base, h_own, fid $columns)
      SELECT h_version, ?1, h_deleted, ?1, 1, fid $columns FROM $H WHERE h_id = ?2)",
                                                     {{"columns", m_history->Each(", $image")}}));
    for (const Collision& row : m_collisions) {
      CheckDeadline();
      end.Run(m_moment, row.mine);
      // A settled row gets no copy. With its image ended, DEFAULT's shows.
      if (!IsSettled(row)) write.Run(m_moment, row.mine);
    }
    std::erase_if(m_collisions, IsSettled);
    IndexNewImages(connection, *m_history, m_version, m_moment);
  }

  // For a post, which leaves the version on the DEFAULT that it knows: there it goes on showing what it has.
  void MergeFindings() {
    // Here an equal finding merely stops being the version's own, so it stays visible in the
    // version while the post passes over it. No conflicts come out, as a class with findings
    // reports none.
    m_collisions = ReadCollisions(m_state, *m_history, m_version);
    RowConflicts none;
    Settle(true, "h_own = 0", &none);
  }

  // Once the version stands on the present DEFAULT, so that rules see the rows beside this one as they are now.
  void Settle(bool byColumn, RowConflicts* conflicts) {
    // The copy that Rebase wrote starts at this very moment. Ended at it too, it spans no time,
    // and DEFAULT's image shows instead.
    Settle(byColumn, "h_to = " + std::to_string(m_moment), conflicts);
  }

 private:
  // `dropped` is what becomes of an image that adds nothing to DEFAULT's.
  void Settle(bool byColumn, std::string_view dropped, RowConflicts* conflicts) {
    if (m_collisions.empty()) return;
    // Opened in the version rather than in DEFAULT, so that the merge works on the row as the
    // version has it.
    const ComPtr<ITable> table = m_state.store.At({.branch = m_version})->OpenTable(m_history->id);
    ColumnMerge merge(*table, *m_history);
    SqliteStatement drop(m_state.store.Connection(),
                         m_history->Sql("UPDATE $H SET $dropped WHERE fid = ? AND h_version = ? AND h_to = $LIVE",
                                        {{"dropped", dropped}}));
    for (const Collision& row : m_collisions) {
      ConflictCategory category = CategoryOf(row);
      // A merge by column needs all three images to tell who changed what. Rows without one of
      // them keep the category found above. Findings are merged even when the caller asked for
      // whole rows.
      if ((byColumn || m_holdsFindings) && row.isMineThere && row.isTheirsThere && row.wasThere) {
        const MergeResult result = merge.Run(row);
        if (result != MergeResult::Conflict) category = ConflictCategory::None;
        // The merge has come out as DEFAULT's row, so the version's image would add nothing.
        if (result == MergeResult::Equal) drop.Run(row.objectId, m_version);
      }
      // A check of the version has taken it for a second one. The next check finds out.
      if (!row.isMineThere && merge.IsException(row.theirs)) drop.Run(row.objectId, m_version);
      if (category != ConflictCategory::None && !m_holdsFindings)
        (*conflicts)[{m_history->id, row.objectId}] = category;
    }
  }

  HistoryState& m_state;
  // Must stay declared before m_holdsFindings: members are initialised in this order, and that
  // one's initialiser reads m_history, the parameter having been moved from by then.
  const ClassHistoryPtr m_history;
  const int64_t m_version;
  const Moment m_moment;
  const bool m_holdsFindings;
  // Filled by Rebase or MergeFindings and used by Settle, which does nothing when it is empty.
  std::vector<Collision> m_collisions;
};

// Whether one of the two sides still has the row.
bool IsAnywhere(HistoryState& state, int64_t version, const std::pair<int32_t, int64_t>& row) {
  return QueryNumber(state.store.Connection(), state.HistoryOf(row.first)->Sql(R"(
      SELECT 1 FROM $T WHERE $key = ?1
      UNION ALL SELECT 1 FROM $H WHERE fid = ?1 AND h_version = ?2 AND h_to = $LIVE AND NOT h_deleted)"),
                     row.second, version) != 0;
}

void RecordConflicts(SqliteConnection& connection, int64_t version, Moment moment, const RowConflicts& conflicts) {
  SqliteStatement record(connection,
                         "INSERT INTO kelvo_conflict(version, found, class, fid, category) VALUES (?, ?, ?, ?, ?)");
  for (const auto& [row, category] : conflicts) record.Run(version, moment, row.first, row.second, category);
}

// Whether DEFAULT has changed a class of the controller since `ancestor`. Of dirty areas only new ones count, which
// come with another rule too: a check takes them away.
bool HasChanged(HistoryState& state, const Control& control, int64_t version, Moment ancestor) {
  // Suppose the ancestor is 40 and the version posted a row at 50: DEFAULT's image starts at 50
  // and the version's posted one has the base 50, so it is left out. Another edit of DEFAULT at 60
  // has no such partner and counts. Posted images count even when ended, which matters because
  // Rebase has ended them by now.
  const auto hasChanged = [&](const ClassHistoryPtr& history) {
    const ControllerClass* member = control.FindClass(history->id);
    if (!member) return false;
    // New means that DEFAULT had no image of the dirty area, not even a deleted one, up to the
    // ancestor.
    const char* isNew =
        "AND NOT EXISTS (SELECT 1 FROM $H o WHERE o.fid = x.fid AND o.h_version = 0 AND o.h_from <= ?1)";
    // The version knows what it has posted itself.
    const String changes = history->Sql(R"(SELECT 1 FROM $H x WHERE h_version = 0 AND h_from > ?1 AND NOT EXISTS (
        SELECT 1 FROM $H p WHERE p.fid = x.fid AND p.h_version = ?2 AND NOT p.h_own AND p.h_base = x.h_from) )");
    const bool isDirtyAreas = member->role == ClassRole::DirtyAreas;
    return QueryNumber(state.store.Connection(), changes + (isDirtyAreas ? history->Sql(isNew) : ""), ancestor,
                       version) != 0;
  };
  return std::ranges::any_of(state.VersionedClasses(), hasChanged);
}

}  // namespace

void MergeFindings(HistoryState& state, const ClassHistoryPtr& history, int64_t version, Moment moment) {
  ClassReconcile(state, history, version, moment).MergeFindings();
}

String ChangedOnBothSides(HistoryState& state, const ClassHistory& history) {
  // The caller binds the version as ?1 and uses the aliases x (the version's), d (DEFAULT's) and o
  // (their common base). A later date alone is not enough: if DEFAULT changed a row after base 40
  // and put the old values back at 47, d equals o and the row does not collide. CROSS JOIN makes
  // SQLite start from the version's rows.
  return history.Sql(
      R"($H x
      CROSS JOIN $H d ON d.fid = x.fid AND d.h_version = 0 AND d.h_to = $LIVE AND d.h_from > x.h_base
      LEFT JOIN $H o ON o.h_id = $base
      WHERE x.h_version = ?1 AND x.h_to = $LIVE AND x.h_own AND (d.h_deleted IS NOT o.h_deleted OR $differ))",
      {{"base", history.ImageAt("x.fid", "0", "x.h_base")}, {"differ", Differ(state, history, "d", "o")}});
}

// Expects the aliases x for the version's image and o for its base. Deletes and rows without a
// base do not pass.
String LeavesRowAsItWas(HistoryState& state, const ClassHistory& history, Moment at) {
  const Catalogue& catalogue = *state.store.GetCatalogue();
  String unchanged = Format("NOT x.h_deleted AND o.h_deleted IS 0 AND NOT %s", Differ(state, history, "x", "o"));
  // The model of a 3D object is kept in other tables, so equal columns do not prove it unchanged:
  // the version must also have no own asset map for the object at that time.
  if (const DatasetEntryPtr maps = objects3d::FindAssetTables(catalogue, *catalogue.Find(history.id)).maps) {
    unchanged += Fill(R"( AND NOT EXISTS (SELECT 1 FROM $maps m WHERE m.$parent = x.$id
        AND m.h_version = x.h_version AND m.h_own AND m.h_from <= $m AND m.h_to > $m))",
                      {{"maps", ImagesOf(maps->id)},
                       {"parent", QuoteName("c_" + String(objects3d::kParentGlobalId))},
                       {"id", QuoteName("c_" + history.globalIdName)},
                       {"m", std::to_string(at)}});
  }
  return unchanged;
}

// New rows have no base image to join and therefore remain the version's own.
void ForgetUnchanged(HistoryState& state, const ClassHistory& history, int64_t version) {
  state.store.Connection().Execute(history.Sql(R"(
      UPDATE $H AS x SET h_own = 0 FROM $H o
      WHERE x.h_version = ? AND x.h_to = $LIVE AND x.h_own AND o.h_id = $base AND $unchanged)",
                                               {{"base", history.ImageAt("x.fid", "0", "x.h_base")},
                                                {"unchanged", LeavesRowAsItWas(state, history)}}),
                                   version);
}

// Leaves out a controller none of whose classes DEFAULT has changed. For the others it gathers the
// version's own rows in all member classes but the dirty areas themselves.
RowsByDataset RowsToShowAgain(HistoryState& state, int64_t version, Moment ancestor) {
  RowsByDataset rows;
  // Holding the catalogue in the loop's head keeps it alive while its entries are visited.
  for (const CataloguePtr catalogue = state.store.GetCatalogue(); const DatasetEntryPtr& entry : catalogue->datasets) {
    const ControlPtr control = entry->control;
    if (!control || !control->Find(ClassRole::DirtyAreas) || !HasChanged(state, *control, version, ancestor)) continue;
    for (const ClassHistoryPtr& history : state.VersionedClasses()) {
      const ControllerClass* member = control->FindClass(history->id);
      if (!member || member->role == ClassRole::DirtyAreas) continue;
      SqliteStatement own(state.store.Connection(),
                          history->Sql("SELECT fid FROM $H WHERE h_version = ? AND h_to = $LIVE AND h_own"), version);
      while (own.Next()) rows[history->id].Add(own.Integer(0));
    }
  }
  return rows;
}

// A row that DEFAULT had once and deleted does not count as new, since its images remain under
// version 0. Classes that are not versioned have none.
IdSet RowsNewToDefault(HistoryState& state, int32_t dataset, int64_t version) {
  IdSet added;
  const ClassHistoryPtr history = state.HistoryOf(dataset);
  if (!IsVersioned(history->registration)) return added;
  SqliteStatement rows(state.store.Connection(), history->Sql(R"(
      SELECT fid FROM $H x WHERE h_version = ? AND h_to = $LIVE AND h_own AND NOT h_deleted
        AND NOT EXISTS (SELECT 1 FROM $T t WHERE t.$key = x.fid)
        AND NOT EXISTS (SELECT 1 FROM $H d WHERE d.fid = x.fid AND d.h_version = 0))"),
                       version);
  while (rows.Next()) added.Add(rows.Integer(0));
  return added;
}

Moment AncestorOf(SqliteConnection& connection, int64_t version) {
  return QueryNumber(connection, "SELECT " + AncestorAt("?1", "?2"), version, kPresent);
}

bool Reconcile(HistoryState& state, int64_t version, bool byColumn) {
  SqliteConnection& connection = state.store.Connection();
  state.store.History().CheckWrite({.branch = version});
  const Moment moment = state.TakeMoment();
  // All classes are rebased before any is settled, because a merge may look at rows of other
  // classes.
  std::vector<ClassReconcile> classes;
  for (const ClassHistoryPtr& history : state.VersionedClasses()) {
    classes.emplace_back(state, history, version, moment).Rebase();
  }
  // Must be read before the insert below, after which the same query gives the new moment.
  const Moment formerAncestor = AncestorOf(connection, version);
  connection.Execute("INSERT INTO kelvo_ancestor VALUES (?1, ?2, ?2)", version, moment);
  RowConflicts conflicts;
  for (ClassReconcile& of : classes) of.Settle(byColumn, &conflicts);
  RowsByDataset kept;
  for (const auto& [row, category] : conflicts) {
    // By column the box is DEFAULT's unless the version has changed it.
    const bool isWhole = category == ConflictCategory::UpdateDelete || !byColumn;
    if (isWhole && category != ConflictCategory::DeleteUpdate) kept[row.first].Add(row.second);
  }
  // The moment before this reconcile's own is the last one that shows the version as it was. A
  // category found here replaces the one from Settle.
  for (const auto& [row, category] : ReuniteParts(state, version, formerAncestor, kept, moment - 1))
    conflicts[row] = category;
  // A row that neither side has any more leaves nothing to choose between.
  std::erase_if(conflicts, [&](const auto& conflict) { return !IsAnywhere(state, version, conflict.first); });
  RecordConflicts(connection, version, moment, conflicts);
  const ComPtr<IWorkspace> own = state.store.At({.branch = version});
  // Takes the former ancestor, since measured from the new one DEFAULT would seem unchanged.
  for (const auto& [dataset, ids] : RowsToShowAgain(state, version, formerAncestor)) {
    const ComPtr<ITable> table = own->OpenTable(dataset);
    Receive(*table, ids, RowsNewToDefault(state, dataset, version));
    ShowAgain(*table, ids);
  }
  // An edit of DEFAULT later in this unit of work must not count as seen.
  state.TakeMoment();
  return !conflicts.empty();
}

}  // namespace kelvo::history
