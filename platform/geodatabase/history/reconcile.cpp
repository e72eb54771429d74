#include <algorithm>

#include "base/text.h"
#include "geodatabase/controllers.h"
#include "geodatabase/history/history_state.h"
#include "geodatabase/history/image_index.h"
#include "geodatabase/history/merging.h"
#include "geodatabase/history/parts.h"
#include "geodatabase/store/observers.h"

namespace kelvo::history {
namespace {

// A row that both sides have changed.
struct Collision {
  int64_t objectId, mine, theirs, base;
  bool isMineThere, isTheirsThere, wasThere;
  bool areEqual;
  // One column was changed by both, to different values.
  bool clashes;
};

// SQL over the images x (mine), d (theirs) and o (the base).
struct ColumnRules {
  String differ, clash, merged;
};

ColumnRules RulesOf(const ClassHistory& history, const TableInfo& info) {
  const auto is = [&](const HistoryColumn& column, int field) {
    return field >= 0 && EqualNoCase(info.fields[field].name, column.name);
  };
  const HistoryColumn* shape = info.shape >= 0 ? history.FindColumn(info.fields[info.shape].name) : nullptr;
  String differences, clashes, merged;
  for (const HistoryColumn& column : history.columns) {
    // Every edit changes who edited and when: as a column like any other it would make every collision a conflict.
    const bool isStamp = info.tracking.enabled && (EqualNoCase(column.name, info.tracking.editor) ||
                                                   EqualNoCase(column.name, info.tracking.edited));
    const bool followsShape = shape && (is(column, info.length) || is(column, info.area));
    const Placeholders names = {{"c", column.inImages}, {"leader", followsShape ? shape->inImages : column.inImages}};
    merged += Fill(isStamp ? ", x.$c" : ", iif(x.$leader IS o.$leader, d.$c, x.$c)", names);
    if (isStamp || followsShape || column.isGenerated) continue;
    differences += Fill(", x.$c IS NOT d.$c", names);
    clashes += Fill(", x.$c IS NOT o.$c AND d.$c IS NOT o.$c AND x.$c IS NOT d.$c", names);
  }
  // Lists, since a chain of ORs is too deep for SQLite in a wide class.
  return {"1 IN (0" + differences + ")", "1 IN (0" + clashes + ")", merged};
}

std::vector<Collision> ReadCollisions(SqliteConnection& connection, const ClassHistory& history,
                                      const ColumnRules& rules, int64_t version) {
  Query rows(connection,
             Fill(R"(SELECT x.fid, x.h_id, d.h_id, o.h_id, NOT x.h_deleted, NOT d.h_deleted, o.h_deleted IS 0,
                       NOT ($differ), $clash FROM $both)",
                  {{"differ", rules.differ}, {"clash", rules.clash}, {"both", ChangedOnBothSides(history)}}),
             version);
  std::vector<Collision> collisions;
  while (rows.Next()) {
    const auto flag = [&](int column) { return rows.Integer(column) != 0; };
    collisions.push_back({rows.Integer(0), rows.Integer(1), rows.Integer(2), rows.Integer(3), flag(4), flag(5), flag(6),
                          flag(7), flag(8)});
  }
  return collisions;
}

// Nothing is left of the branch's change once DEFAULT shows through.
bool IsSettled(const Collision& row) {
  return row.isMineThere ? row.isTheirsThere && row.areEqual : !row.isTheirsThere || !row.wasThere;
}

ConflictCategory CategoryOf(const Collision& row, bool merges) {
  if (!row.isMineThere) return ConflictCategory::DeleteUpdate;
  if (!row.isTheirsThere) return row.wasThere ? ConflictCategory::UpdateDelete : ConflictCategory::None;
  return merges && !row.clashes ? ConflictCategory::None : ConflictCategory::UpdateUpdate;
}

void ReconcileClass(HistoryState& state, const ClassHistory& history, int64_t version, Moment moment, bool byColumn,
                    RowConflicts* conflicts) {
  SqliteConnection& connection = state.store.Connection();
  // What was posted gives way to DEFAULT again.
  ThrowIfFailed(connection.Execute(
      history.Sql("UPDATE $H SET h_to = ? WHERE h_version = ? AND h_to = $LIVE AND NOT h_own"), moment, version));
  const DatasetEntryPtr entry = state.store.GetCatalogue()->Find(history.id);
  const ColumnRules rules = RulesOf(history, *entry->table);
  const std::vector<Collision> collisions = ReadCollisions(connection, history, rules, version);
  if (collisions.empty()) return;

  Query end(connection, history.Sql("UPDATE $H SET h_to = ? WHERE h_id = ?"));
  // Merged with itself an image stays whole.
  Query write(connection, history.Sql(R"(
      INSERT INTO $H(h_version, h_from, h_deleted, h_base, h_own, fid $columns)
      SELECT x.h_version, ?1, x.h_deleted, ?1, 1, x.fid $merged FROM $H x, $H d, $H o
      WHERE x.h_id = ?2 AND d.h_id = ?3 AND o.h_id = ?4)",
                                      {{"columns", history.Each(", $image")}, {"merged", rules.merged}}));
  const bool mayConflict = !HoldsFindings(*state.store.GetCatalogue(), *entry);
  for (const Collision& row : collisions) {
    ThrowIfFailed(end.Run(moment, row.mine));
    if (IsSettled(row)) continue;
    const bool merges = mayConflict && byColumn && row.isMineThere && row.isTheirsThere && row.wasThere;
    ThrowIfFailed(write.Run(moment, row.mine, merges ? row.theirs : row.mine, merges ? row.base : row.mine));
    if (const ConflictCategory category = CategoryOf(row, merges); mayConflict && category != ConflictCategory::None) {
      (*conflicts)[{history.id, row.objectId}] = category;
    }
  }
  IndexNewImages(connection, history, version, moment);
}

void RecordConflicts(SqliteConnection& connection, int64_t version, Moment moment, const RowConflicts& conflicts) {
  Query record(connection, "INSERT INTO kelvo_conflict(version, found, class, fid, category) VALUES (?, ?, ?, ?, ?)");
  for (const auto& [row, category] : conflicts)
    ThrowIfFailed(record.Run(version, moment, row.first, row.second, category));
}

// Two edits that are each sound may break a rule together. So when DEFAULT has changed a class of a controller since
// `ancestor`, the controller sees the version's own rows again.
void ShowOwnRowsAgain(HistoryState& state, const Control& control, int64_t version, Moment ancestor) {
  SqliteConnection& connection = state.store.Connection();
  std::vector<ClassHistoryPtr> classes = state.VersionedClasses();
  std::erase_if(classes, [&](const ClassHistoryPtr& history) {
    const ControllerClass* member = control.FindClass(history->id);
    return !member || member->role == ClassRole::DirtyAreas;
  });
  const auto hasChanged = [&](const ClassHistoryPtr& history) {
    return QueryNumber(connection, history->Sql("SELECT 1 FROM $H WHERE h_version = 0 AND h_from > ?"), ancestor) != 0;
  };
  if (std::ranges::none_of(classes, hasChanged)) return;
  for (const ClassHistoryPtr& history : classes) {
    IdSet own;
    Query rows(connection, history->Sql("SELECT fid FROM $H WHERE h_version = ? AND h_to = $LIVE AND h_own"), version);
    while (rows.Next()) own.Add(rows.Integer(0));
    ComPtr<Table> table;
    ThrowIfFailed(state.store.At({.branch = version})->OpenTable(history->id, &table));
    ThrowIfFailed(ShowAgain(*table, own));
  }
}

}  // namespace

String ChangedOnBothSides(const ClassHistory& history) {
  return history.Sql(R"($H x
      CROSS JOIN $H d ON d.fid = x.fid AND d.h_version = 0 AND d.h_to = $LIVE AND d.h_from > x.h_base
      LEFT JOIN $H o ON o.h_id = $base
      WHERE x.h_version = ?1 AND x.h_to = $LIVE AND x.h_own)",
                     {{"base", history.ImageAt("x.fid", "0", "x.h_base")}});
}

Moment AncestorOf(SqliteConnection& connection, int64_t version) {
  return QueryNumber(connection, "SELECT " + AncestorAt("?1", "?2"), version, kPresent);
}

bool Reconcile(HistoryState& state, int64_t version, bool byColumn) {
  SqliteConnection& connection = state.store.Connection();
  ThrowIfFailed(state.store.History().CheckWrite({.branch = version}));
  const Moment moment = state.TakeMoment();
  const RowsByDataset models = ReplacedModels(state, version);
  RowConflicts conflicts;
  for (const ClassHistoryPtr& history : state.VersionedClasses()) {
    ReconcileClass(state, *history, version, moment, byColumn, &conflicts);
  }
  const Moment formerAncestor = AncestorOf(connection, version);
  ThrowIfFailed(connection.Execute("INSERT INTO kelvo_ancestor VALUES (?1, ?2, ?2)", version, moment));
  for (const auto& [row, category] : ReuniteParts(state, version, formerAncestor, models)) conflicts[row] = category;
  RecordConflicts(connection, version, moment, conflicts);
  for (const CataloguePtr catalogue = state.store.GetCatalogue(); const DatasetEntryPtr& entry : catalogue->datasets) {
    if (entry->control && entry->control->Find(ClassRole::DirtyAreas)) {
      ShowOwnRowsAgain(state, *entry->control, version, formerAncestor);
    }
  }
  // An edit of DEFAULT later in this unit of work must not count as seen.
  state.TakeMoment();
  return !conflicts.empty();
}

}  // namespace kelvo::history
