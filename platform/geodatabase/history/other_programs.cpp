#include "geodatabase/history/other_programs.h"

#include <sqlite3.h>

#include <algorithm>
#include <unordered_set>

#include "base/caller.h"
#include "base/log.h"
#include "geodatabase/each_row.h"
#include "geodatabase/history/changed_tables.h"
#include "geodatabase/history/differences.h"
#include "geodatabase/history/history_state.h"
#include "geodatabase/history/part_links.h"
#include "geodatabase/history/remade_tables.h"
#include "geodatabase/history/unique_keys.h"
#include "geodatabase/schema/catalogue_tables.h"
#include "geodatabase/schema/global_ids.h"
#include "geodatabase/schema/key_triggers.h"
#include "geodatabase/schema/schema_batch.h"
#include "geodatabase/schema/table_layout.h"
#include "geodatabase/store/class_edits.h"
#include "geodatabase/store/criteria.h"
#include "geodatabase/store/dependent_rows.h"
#include "geodatabase/store/object_ids.h"
#include "geodatabase/store/other_writers.h"
#include "geodatabase/store/row_duties.h"
#include "geodatabase/store/row_writer.h"
#include "sql/store_functions.h"

namespace kelvo::history {
namespace {

// What follows is nobody's edit: no caller's rights count, and no edit log tells of it.
class AsNobody {
 public:
  explicit AsNobody(HistoryState& state) : m_state(state), m_caller(CurrentCaller()) {
    SetCaller({.isOwner = true});
    m_logs.swap(m_state.editLogs);
  }
  AsNobody(const AsNobody&) = delete;
  AsNobody& operator=(const AsNobody&) = delete;
  ~AsNobody() {
    m_logs.swap(m_state.editLogs);
    SetCaller(std::move(m_caller));
    m_state.writable.clear();
  }

 private:
  HistoryState& m_state;
  Caller m_caller;
  std::vector<EditLog*> m_logs;
};

// Those that are not whole yet wait for a later unit of work, and all for one that has the time.
void FindTablesInMaking(HistoryState& state) {
  for (const DatasetEntryPtr& entry : state.store.GetCatalogue()->datasets) {
    if (!IsRemade(*entry)) continue;
    // Our copying has kept the log busy.
    const auto isCopied = [&] { return !IsMarkedAsUnfinished(state.store, *entry) && HasCopyAhead(state, *entry); };
    const bool isTakenIn = state.store.TakesTablesIn() && (isCopied() || IsTableFinished(state.store, *entry));
    if (!isTakenIn) state.store.NoteInMaking(entry->id);
  }
}

// Where a server has ended while it made them, and nobody needs them any more.
void DropLeftCopies(HistoryState& state) {
  std::vector<int32_t> left;
  for (SqliteStatement copy(state.store.Connection(), R"(
      SELECT DISTINCT CAST(substr(name, length('kelvo_copy_') + 1) AS INTEGER) FROM sqlite_master
      WHERE type = 'table' AND name GLOB 'kelvo_copy_*')");
       copy.Next();) {
    const DatasetEntryPtr entry = state.store.GetCatalogue()->Find(copy.Integer(0));
    if (!entry || !state.store.IsInMaking(entry->id)) left.push_back(copy.Integer(0));
  }
  for (const int32_t dataset : left) schema::DropCopy(state.store.Connection(), dataset);
}

// Another program may have added a column or a key, which the triggers do not know yet, or built the table anew.
void FollowTables(HistoryState& state, bool isOlder) {
  SqliteConnection& connection = state.store.Connection();
  schema::CreateRowCounts(connection);
  if (schema::CreateCopiedIds(connection)) schema::ListOurTables(connection);
  FindTablesInMaking(state);
  FollowChangedTables(state);
  state.FollowCatalogue();
  const CataloguePtr catalogue = state.catalogue;
  const InsertTriggers triggers(connection);
  const NameTriggers names(connection);
  schema::SchemaBatch batch(connection);
  for (const DatasetEntryPtr& entry : catalogue->datasets) {
    if (!entry->table || !entry->table->registered || entry->isView || state.store.IsInMaking(entry->id)) continue;
    const bool hasGlobalIds = entry->table->globalId >= 0 && entry->table->objectId >= 0;
    const bool lacksTriggers = entry->lacksGlobalIdTriggers || (isOlder && hasGlobalIds);
    // Releases that made those of the ids as they are by now made the history's so, too.
    const bool lacksIds = lacksTriggers && !schema::GivesGlobalIds(*entry);
    const auto isComplete = [&] {
      if (schema::LacksKeyTriggers(connection, *entry)) return false;
      const ClassHistoryPtr history = state.HistoryOf(entry->id);
      if (!HasHistory(*entry)) return names.AreCurrent(*history);
      return history->IsComplete() && FindsRowsByOtherKeys(connection, *history) && triggers.CopyRowsOf(*history);
    };
    AttemptTable(connection, entry->name, [&] {
      if (state.remade.contains(entry->id) && hasGlobalIds) {
        // All its rows have their ids.
        schema::CreateGlobalIdTriggers(connection, *entry->table, entry->tableName);
      } else if (lacksTriggers) {
        schema::MendGlobalIds(connection, *entry);
      }
      if (isOlder || lacksIds || IsRemade(*entry) || !isComplete()) {
        state.store.History().Register(entry->id, entry->table->registration);
      }
      if (lacksIds) state.mended.push_back(entry->name);
      ForgetMaking(state.store.Options().file, entry->id);
    });
  }
  batch.Flush();
  DropLeftCopies(state);
  state.store.Refresh();
}

bool HasRows(Store& store, const DatasetEntry& entry, Moment seen) {
  if (!entry.table || !entry.table->registered || entry.isView || entry.table->objectId < 0) return false;
  if (store.IsInMaking(entry.id)) return false;
  if (!HasHistory(entry)) {
    return store.QueryInteger("SELECT 1 FROM kelvo_other_edit WHERE dataset = ? LIMIT 1", entry.id).has_value();
  }
  const String newer = Format("SELECT 1 FROM %s WHERE h_version = 0 AND h_from > ? LIMIT 1", ImagesOf(entry.id));
  return store.QueryInteger(newer, seen).has_value();
}

// One class with the rows that others have written.
class ClassFollower {
 public:
  ClassFollower(HistoryState& state, const DatasetEntryPtr& entry)
      : m_state(state), m_entry(entry), m_table(state.store.At({})->OpenTable(entry->id)) {}

  // For all classes before any is followed, since that writes rows too.
  void FindRows(Moment seen) {
    if (HasHistory(*m_entry)) {
      TakeValuesOfNewColumns(seen);
      if (IsVersioned(m_entry->table->registration)) FreeTakenIds(seen);
      m_pairs = ReadDifferences(m_state, *m_state.HistoryOf(m_entry->id), 0, seen, kPresent);
      // To be counted at the end of the unit.
      m_state.unindexed[m_entry->id] = INT32_MAX;
      // No client can name such a row.
      std::erase_if(m_pairs, [](const ImagePair& pair) { return pair.objectId < 0; });
    } else {
      SqliteStatement noted(m_state.store.Connection(),
                            "SELECT fid, field, value FROM kelvo_other_edit WHERE dataset = ?", m_entry->id);
      while (noted.Next()) AddNote(noted);
    }
  }

  void Follow() {
    m_plan = m_table->GetWritePlan();
    ImagePairs old = m_pairs;
    std::erase_if(old, [](const ImagePair& pair) { return pair.before == 0; });
    for (const ImagePair& pair : m_pairs) {
      if (pair.before == 0) FollowRow(pair.objectId, nullptr);
    }
    if (!old.empty()) {
      const ComPtr<ICursor> before = OpenImages(*m_table, std::move(old), &ImagePair::before);
      ForEachRow(*before, [&](const Cell* cells, int64_t id) { FollowRow(id, cells); });
    }
    for (const auto& [id, keys] : m_notes) FollowRow(id, keys.Cells());
    if (!m_notes.empty()) m_state.store.Edits().NoteBulkChange(m_entry->id);
    if (m_state.remade.contains(m_entry->id)) TellWhatItHasCost();
  }

 private:
  // To refactor a field, that program fills a new column, drops the old one, and gives its name to the new one. The
  // triggers have copied the old one for as long as it was there.
  void TakeValuesOfNewColumns(Moment seen) {
    const ClassHistoryPtr history = m_state.HistoryOf(m_entry->id);
    m_state.store.Execute(history->Sql(R"(
        UPDATE $H SET fid = $H.fid $assignments FROM $T r WHERE r.$key = +$H.fid AND $H.h_version = 0 AND $H.h_from > ?
          AND $H.h_to = $LIVE AND NOT $H.h_deleted AND (0 $images) IS NOT (0 $values))",
                                       {{"assignments", history->Each(", $image = r.$column")},
                                        {"images", history->Each(", " + history->images + ".$image")},
                                        {"values", history->Each(", r.$column")}}),
                          seen);
  }

  // A row may have the id that a version has given to one of its own. That one makes way, or a post would take the two
  // for one.
  void FreeTakenIds(Moment seen) {
    const ClassHistoryPtr history = m_state.HistoryOf(m_entry->id);
    const HistoryColumn* globalId = history->FindColumn(history->globalIdName);
    if (!globalId) return;
    std::vector<std::pair<int64_t, String>> taken;
    for (SqliteStatement row(m_state.store.Connection(),
                             history->Sql(R"(
        SELECT DISTINCT v.fid, v.$image FROM $H d CROSS JOIN $H v ON v.fid = d.fid AND v.h_version > 0
        WHERE d.h_version = 0 AND d.h_from > ? AND d.h_to = $LIVE AND NOT d.h_deleted AND v.$image <> d.$image
          AND NOT EXISTS (SELECT 1 FROM $H x WHERE x.fid = v.fid AND x.h_version = 0 AND x.$image = v.$image))",
                                          {{"image", globalId->inImages}}),
                             seen);
         row.Next();) {
      taken.emplace_back(row.Integer(0), row.Text(1));
    }
    for (const auto& [id, guid] : taken) {
      const int64_t free = DrawIds(m_state.store, *m_entry, 1);
      m_state.store.Execute(history->Sql("UPDATE $H SET fid = ? WHERE fid = ? AND h_version > 0 AND $image = ?",
                                         {{"image", globalId->inImages}}),
                            free, id, guid);
      for (const auto& [dataset, field] : ColumnsOfObjectIds(m_state, *history)) {
        const ClassHistoryPtr related = m_state.HistoryOf(dataset);
        const HistoryColumn* key = related->FindColumn(field);
        if (!key || !IsVersioned(related->registration)) continue;
        // Only the versions that have the row can mean it.
        m_state.store.Execute(related->Sql("UPDATE $H SET $image = ?1 WHERE $image = ?2 AND h_version IN "
                                           "(SELECT h_version FROM $rows WHERE fid = ?1)",
                                           {{"image", key->inImages}, {"rows", history->images}}),
                              free, id);
      }
    }
  }

  void AddNote(const SqliteStatement& note) {
    const Fields& fields = m_entry->table->fields;
    RowValues& keys = m_notes.try_emplace(note.Integer(0), fields.Count()).first->second;
    const int field = fields.Find(note.Text(1));
    if (field >= 0) keys.Put(field, ReadCell(sqlite3_column_value(note.Handle(), 2), fields[field].type));
  }

  // A row that cannot be followed, for a malformed shape perhaps, must not keep the others from it.
  void FollowRow(int64_t id, const Cell* before) {
    try {
      TryRow(id, before);
    } catch (const HResultError& failure) {
      if (!m_state.store.Connection().InTransaction()) throw;
      FormattingLogger(kLogDegraded, "Store", failure.code)
          .Log("Row %d of %s, which another program has written, could not be followed: %s", id, m_entry->name,
               failure.text);
    }
  }

  void TryRow(int64_t id, const Cell* before) {
    if (std::optional<RowValues> after = FindRow(*m_table, m_plan->layout, id)) {
      MendRow(*m_table, *m_plan, id, before, &*after);
      FollowChange(*m_table, *m_plan, {m_table.Get(), id, m_notes.empty() ? before : nullptr, after->Cells(), true});
    } else if (before) {
      FollowDelete(id, before);
    }
  }

  void TellWhatItHasCost() {
    const auto newRows = std::ranges::count(m_pairs, 0, &ImagePair::before);
    m_state.toTell.push_back(
        Format("Another program has written the table %s anew. ", m_entry->name) +
        (HasHistory(*m_entry)
             ? Format("New rows: %d. Attachments and related rows that went with former ones: %d.", newRows, m_lost)
             : "It has no history that could tell which of its rows are new."));
  }

  void FollowDelete(int64_t id, const Cell* before) {
    std::vector<RowAddress> dependents;
    const auto isTakenOver = [this](int field, const Cell& key) { return IsTakenOver(field, key); };
    if (!HasMoved(before)) AddDependentRows(*m_table, before, &dependents, isTakenOver);
    for (const RowAddress& row : dependents) m_lost += DeleteRow(*row.table, row.id);
    FollowChange(*m_table, *m_plan, {m_table.Get(), id, before, nullptr, true});
  }

  // A table that was written anew has the same rows under other object ids. Their parts go with the global id.
  bool HasMoved(const Cell* before) const {
    const int globalId = m_entry->table->globalId;
    if (globalId < 0 || before[globalId].IsNull()) return false;
    return m_state.store
        .QueryInteger(Format("SELECT 1 FROM %s WHERE %s = ?", QuoteName(m_entry->tableName),
                             QuoteName(m_entry->table->fields[globalId].name)),
                      before[globalId].View())
        .has_value();
  }

  // A changed row of new data is a new one, which may have the number by which the town knows it. Such a column has no
  // index: to look up each key would hold the lock for minutes, so all are read once.
  bool IsTakenOver(int field, const Cell& key) {
    const TableInfo& info = *m_entry->table;
    if (field == info.globalId || field == info.objectId) return false;
    const auto [keys, isNew] = m_keys.try_emplace(field);
    const auto textOf = [](const Cell& cell) { return WithKey("", cell).keys; };
    if (isNew) {
      const ComPtr<ICursor> rows = m_table->Search({.subFields = QuoteName(info.fields[field].name)}, false);
      ForEachRow(*rows, [&](const Cell* cells) {
        for (String& text : textOf(cells[0])) keys->second.insert(std::move(text));
      });
    }
    return std::ranges::any_of(textOf(key), [&](const String& text) { return keys->second.contains(text); });
  }

  HistoryState& m_state;
  DatasetEntryPtr m_entry;
  ComPtr<ITable> m_table;
  std::shared_ptr<const WritePlan> m_plan;
  ImagePairs m_pairs;
  std::map<int64_t, RowValues> m_notes;              // the keys of deleted rows
  std::map<int, std::unordered_set<String>> m_keys;  // of the rows that stand there, by their field
  size_t m_lost = 0;                                 // what went with deleted rows
};

void FollowRows(HistoryState& state, Moment seen) {
  const CataloguePtr catalogue = state.store.GetCatalogue();
  std::vector<ClassFollower> written;
  for (const DatasetEntryPtr& entry : catalogue->datasets) {
    if (state.remade.contains(entry->id) || HasRows(state.store, *entry, seen))
      written.emplace_back(state, entry).FindRows(seen);
  }
  for (ClassFollower& follower : written) follower.Follow();
  state.store.Execute("DELETE FROM kelvo_other_edit");
}

}  // namespace

std::optional<std::unique_lock<std::mutex>> PrepareToFollow(HistoryState& state) {
  static std::mutex s_copying;
  std::unique_lock turn(s_copying, std::defer_lock);
  const auto isRemade = [](const DatasetEntryPtr& entry) { return IsRemade(*entry); };
  if (std::ranges::none_of(state.store.GetCatalogue()->datasets, isRemade)) return turn;
  if (!turn.try_lock()) return std::nullopt;
  state.store.Refresh();
  const CataloguePtr catalogue = state.store.GetCatalogue();
  for (const DatasetEntryPtr& entry : catalogue->datasets) {
    if (!IsRemade(*entry) || HasCopyAhead(state, *entry) || !IsTableFinished(state.store, *entry)) continue;
    // What fails will fail again inside the unit, which tells of it.
    Ignore(Guarded([&] { CopyAhead(state, *entry); }));
  }
  return turn;
}

void FollowOtherPrograms(HistoryState& state) {
  const AsNobody scope(state);
  SqliteConnection& connection = state.store.Connection();
  const bool isOlder = state.store.GetCatalogue()->format < schema::kCatalogueFormat;
  if (isOlder) {
    schema::UpdateCatalogueTables(connection);
    state.store.NoteSchemaChange();
  }
  const int64_t tablesSeen = QueryNumber(connection, "SELECT tables_seen FROM kelvo_geodatabase");
  const Catalogue& catalogue = *state.store.GetCatalogue();
  if (tablesSeen != catalogue.schemaCookie || catalogue.lacksTriggers) FollowTables(state, isOlder);
  FollowRows(state, QueryNumber(connection, "SELECT seen FROM kelvo_geodatabase"));
}

}  // namespace kelvo::history
