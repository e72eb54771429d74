#include "geodatabase/history/changed_tables.h"

#include <sqlite3.h>

#include <algorithm>

#include "base/log.h"
#include "base/text.h"
#include "geodatabase/history/first_rows.h"
#include "geodatabase/history/history_state.h"
#include "geodatabase/schema/catalogue_tables.h"
#include "geodatabase/schema/column_types.h"
#include "geodatabase/schema/global_ids.h"
#include "geodatabase/schema/schema_batch.h"
#include "geodatabase/schema/table_definition.h"
#include "geodatabase/schema/table_layout.h"

namespace kelvo::history {
namespace {

void Tell(std::string_view text) { ServerLogger::LogMessage(kLogDegraded, "Store", 0, text); }

// What one table does not allow must keep neither the others nor the next edit from going on.
template <class Work>
void Attempt(SqliteConnection& connection, std::string_view table, Work&& work) {
  connection.Execute("SAVEPOINT kelvo_table");
  try {
    work();
  } catch (const HResultError& failure) {
    Tell(Format("The table %s, which another program has changed, stays as it is: %s", table, failure.text));
    connection.Execute("ROLLBACK TO kelvo_table");
  }
  connection.Execute("RELEASE kelvo_table");
}

// SQLite renames and drops no column while any view is out of date. They are made again when they are needed.
void DropBranchViews(HistoryState& state) {
  std::vector<String> views;
  for (SqliteStatement all(state.store.Connection(),
                           "SELECT name FROM sqlite_temp_master WHERE type = 'view' AND name GLOB 'kelvo_v*'");
       all.Next();) {
    views.emplace_back(all.Text(0));
  }
  for (const String& view : views) state.store.Connection().Execute("DROP VIEW temp." + QuoteName(view));
  state.branchViews.clear();
}

void FollowTableNames(SqliteConnection& connection) {
  struct Renamed {
    int64_t id;
    String before, after;
  };
  std::vector<Renamed> renamed;
  for (SqliteStatement tables(connection, R"(
      SELECT DISTINCT d.id, d.table_name, t.tbl_name FROM kelvo_dataset d JOIN sqlite_master t ON t.type = 'trigger'
        AND t.name IN (printf('kelvo_ids_%d_insert', d.id), printf('kelvo_note_%d_INSERT', d.id))
      WHERE t.tbl_name <> d.table_name COLLATE NOCASE
        AND lower(d.table_name) NOT IN (SELECT lower(name) FROM sqlite_master WHERE type IN ('table', 'view')))");
       tables.Next();) {
    renamed.push_back({tables.Integer(0), String(tables.Text(1)), String(tables.Text(2))});
  }
  for (const Renamed& table : renamed) {
    connection.Execute(R"(
        UPDATE OR IGNORE kelvo_dataset SET table_name = ?3, name = iif(name = ?2, ?3, name),
          alias = iif(alias = ?2, ?3, alias), model_name = iif(model_name = ?2, ?3, model_name) WHERE id = ?1)",
                       table.id, table.before, table.after);
    Tell(Format("Another program has renamed the table %s to %s.", table.before, table.after));
  }
}

void RenameField(SqliteConnection& connection, const ClassHistory& history, std::string_view before,
                 std::string_view after) {
  static constexpr std::string_view kPlaces[] = {
      "kelvo_field SET name = ?2 WHERE dataset = ?3 AND name",
      "kelvo_subtype_field SET field = ?2 WHERE dataset = ?3 AND field",
      "kelvo_rule SET field = ?2 WHERE dataset = ?3 AND field",
      "kelvo_dataset SET global_id_field = ?2 WHERE id = ?3 AND global_id_field",
      "kelvo_dataset SET length_field = ?2 WHERE id = ?3 AND length_field",
      "kelvo_dataset SET area_field = ?2 WHERE id = ?3 AND area_field",
      "kelvo_dataset SET subtype_field = ?2 WHERE id = ?3 AND subtype_field",
      "kelvo_dataset SET creator_field = ?2 WHERE id = ?3 AND creator_field",
      "kelvo_dataset SET created_field = ?2 WHERE id = ?3 AND created_field",
      "kelvo_dataset SET editor_field = ?2 WHERE id = ?3 AND editor_field",
      "kelvo_dataset SET edited_field = ?2 WHERE id = ?3 AND edited_field",
      "kelvo_relationship SET origin_key = ?2 WHERE origin = ?3 AND origin_key",
      "kelvo_relationship SET destination_key = ?2 WHERE destination = ?3 AND destination_key",
      "kelvo_relationship SET origin_foreign_key = ?2 WHERE ?3 = iif(destination_foreign_key <> '', dataset, "
      "destination) AND origin_foreign_key",
      "kelvo_relationship SET destination_foreign_key = ?2 WHERE dataset = ?3 AND destination_foreign_key",
  };
  for (const std::string_view place : kPlaces) {
    connection.Execute(Format("UPDATE OR REPLACE %s = ?1 COLLATE NOCASE", place), before, after, history.id);
  }
  // Unless that program has done so: then the row under the former name is another column's.
  connection.Execute(R"(
      UPDATE OR IGNORE gpkg_data_columns SET column_name = ?2 WHERE column_name = ?1 AND table_name = ?3 AND (
        ?1 COLLATE NOCASE NOT IN (SELECT name FROM pragma_table_info(?3)) OR EXISTS (
          SELECT 1 FROM kelvo_field f WHERE f.dataset = ?4 AND f.name = ?2 AND f.alias = coalesce(title, f.alias)
            AND coalesce(f.domain, '') = coalesce(constraint_name, '') COLLATE NOCASE)))",
                     before, after, history.tableName, history.id);
  std::vector<std::pair<int64_t, String>> rules;
  for (SqliteStatement all(connection, "SELECT id, expression FROM kelvo_rule WHERE dataset = ?", history.id);
       all.Next();) {
    rules.emplace_back(all.Integer(0), schema::RenameInSql(all.Text(1), before, after));
  }
  for (const auto& [id, expression] : rules) {
    connection.Execute("UPDATE kelvo_rule SET expression = ? WHERE id = ?", expression, id);
  }
}

std::vector<String> ImageTables(const ClassHistory& history) {
  std::vector<String> tables{history.images};
  if (history.hasFirstRows) tables.push_back(FirstRowsOf(history.images));
  return tables;
}

// Our triggers go with the table. They stay where a column was renamed for itself.
bool IsWrittenAnew(const DatasetEntry& entry) { return entry.ourTriggers.empty(); }

void FollowColumnNames(HistoryState& state, const DatasetEntry& entry, const InsertTriggers& triggers) {
  if (entry.table->registration == Registration::NotVersioned) return;
  SqliteConnection& connection = state.store.Connection();
  if (IsWrittenAnew(entry) || triggers.CopyRowsOf(*state.HistoryOf(entry.id))) return;
  const ClassHistory history = ClassHistory::Read(connection, entry.id);
  std::vector<std::pair<String, String>> renamed;
  for (const HistoryColumn& column : history.columns) {
    if (column.isKept) continue;
    // They may have a column of that name, which was another's.
    for (const String& table : ImageTables(history)) {
      schema::ChangeColumnType(connection, table, "c_" + column.name, column.affinity);
    }
    if (column.formerImage.empty()) continue;
    // "c_name", with its quotes.
    const String former = Replace(column.formerImage.substr(1, column.formerImage.size() - 2), "\"\"", "\"").substr(2);
    // The ids of the first rows can be drawn again only under the name that they had.
    if (EqualNoCase(former, history.globalIdName)) WriteAllFirstImages(connection, history);
    renamed.emplace_back(former, column.name);
  }
  // In two steps, since one may have the name that another had.
  const auto passing = [](size_t i) { return Format("kelvo renamed %d", i); };
  for (size_t i = 0; i < renamed.size(); ++i) RenameField(connection, history, renamed[i].first, passing(i));
  for (size_t i = 0; i < renamed.size(); ++i) {
    const auto& [before, after] = renamed[i];
    RenameField(connection, history, passing(i), after);
    Tell(Format("Another program has renamed the column %s of %s to %s.", before, history.name, after));
  }
}

// The images' column would turn the text "007" into a number. That of a renamed one is made later.
void ChangeImages(SqliteConnection& connection, const ClassHistory& history, const String& name) {
  const HistoryColumn* column = history.FindColumn(name);
  if (!column || !column->isKept) return;
  for (const String& table : ImageTables(history)) {
    schema::ChangeColumnType(connection, table, "c_" + column->name, column->affinity);
    // As the table has them now: to SQLite a number in a column of texts differs from its text.
    connection.Execute(Format("UPDATE %1 SET %2 = %2 WHERE %2 IS NOT NULL", table, column->inImages));
  }
}

// Rows are related by whole numbers and texts alone.
bool IsKey(SqliteConnection& connection, const DatasetEntry& entry, const String& field) {
  return QueryNumber(connection, R"(
      SELECT count(*) FROM kelvo_relationship WHERE ?1 IN (dataset, origin, destination) AND ?2 COLLATE NOCASE IN
        (origin_key, origin_foreign_key, destination_key, destination_foreign_key))",
                     entry.id, field) != 0;
}

// Values of another kind would be read as null, or refused. A field of texts shows them all and stays one, and so does
// any field that rules may compute with.
void FollowColumnTypes(HistoryState& state, const DatasetEntry& entry) {
  SqliteConnection& connection = state.store.Connection();
  const TableInfo& info = *entry.table;
  if (!info.rules.empty()) return;
  Fields changed;
  for (SqliteStatement row(connection, "SELECT name, type FROM pragma_table_info(?) WHERE type NOT IN ('', 'NUM')",
                           entry.tableName);
       row.Next();) {
    const int position = info.fields.Find(row.Text(0));
    if (position < 0 || position == info.shape || position == info.subtypeField || info.IsMaintained(position))
      continue;
    Field declared, expected;
    declared.name = row.Text(0);
    schema::ReadColumnType(row.Text(1), &declared);
    schema::ReadColumnType(schema::ColumnType(info.fields[position]), &expected);
    const Cell::Kind before = CellKindOf(expected.type), after = CellKindOf(declared.type);
    if (before == Cell::Text || before == after) continue;
    if (after == Cell::Text || !IsKey(connection, entry, declared.name)) changed.Add(std::move(declared));
  }
  for (const Field& field : changed) {
    connection.Execute(
        "UPDATE kelvo_field SET type = ?, length = ?, domain = NULL, default_value = NULL WHERE dataset = ? AND name = "
        "?",
        field.type, field.length, entry.id, field.name);
    connection.Execute(
        "UPDATE kelvo_subtype_field SET domain = NULL, default_value = NULL WHERE dataset = ? AND field = ?", entry.id,
        field.name);
    if (info.registration != Registration::NotVersioned)
      ChangeImages(connection, *state.HistoryOf(entry.id), field.name);
    Tell(Format("Another program has changed the type of the column %s of %s.", field.name, entry.name));
  }
}

// Of the one field of that type, as the catalogue has it. Empty when there is none.
String NameBefore(SqliteConnection& connection, const DatasetEntry& entry, FieldType type) {
  constexpr std::string_view kFind = "SELECT name FROM kelvo_field WHERE dataset = ? AND type = ?";
  return connection.QueryValue<String>(kFind, entry.id, type).value_or("");
}

// A layer that is saved over itself gets a key named "fid", and its object ids may become a plain column.
void FollowKey(SqliteConnection& connection, const DatasetEntry& entry) {
  const String& key = entry.table->fields[entry.table->objectId].name;
  const String former = NameBefore(connection, entry, FieldType::OID);
  if (former.empty() || EqualNoCase(former, key)) return;
  if (entry.table->fields.Find(former) < 0) {
    if (!IsWrittenAnew(entry)) return;
    connection.Execute(
        Format("ALTER TABLE %s RENAME COLUMN %s TO %s", QuoteName(entry.tableName), QuoteName(key), QuoteName(former)));
    return;
  }
  const auto run = [&](std::string_view sql) {
    return Fill(sql, {{"T", QuoteName(entry.tableName)}, {"key", QuoteName(key)}, {"former", QuoteName(former)}});
  };
  const bool areIds = QueryNumber(connection, run(R"(
      SELECT count($former) = count(DISTINCT $former) AND ifnull(min($former), 1) > 0
        AND total(typeof($former) NOT IN ('integer', 'null')) = 0 FROM $T)")) != 0;
  if (!areIds) Fail(E_FIELD_VALUE, Format("%s does not hold an id of its own for each row.", former));
  connection.Execute(run(R"(
      UPDATE $T SET $key = -$key WHERE $key > 0;
      UPDATE $T SET $key = coalesce($former, (SELECT ifnull(max($former), 0) FROM $T) - $key);
      ALTER TABLE $T DROP COLUMN $former;
      ALTER TABLE $T RENAME COLUMN $key TO $former;)"));
}

// The same for the shapes, whose column becomes "geom".
void FollowShapes(SqliteConnection& connection, const DatasetEntry& entry) {
  if (entry.table->shape < 0 || !IsWrittenAnew(entry)) return;
  const String former = NameBefore(connection, entry, FieldType::Geometry);
  if (former.empty() || entry.table->fields.Find(former) >= 0) return;
  schema::RenameShapeColumn(connection, entry, former);
}

// A row that is as it was under its object id is the same one.
void FollowGlobalIds(HistoryState& state, const DatasetEntry& entry) {
  if (entry.table->globalId >= 0) return;
  SqliteConnection& connection = state.store.Connection();
  const ClassHistory before = ClassHistory::Read(connection, entry.id);
  if (before.globalIdName.empty()) return;
  const String column = QuoteName(before.globalIdName);
  connection.Execute(before.Sql("ALTER TABLE $T ADD COLUMN $column TEXT(38)", {{"column", column}}));
  if (entry.table->registration != Registration::NotVersioned) {
    WriteAllFirstImages(connection, before);
    connection.Execute(before.Sql(R"(
        UPDATE $T AS t SET $column = (SELECT h.$image FROM $H h WHERE h.fid = t.$key AND h.h_version = 0
          AND h.h_to = $LIVE AND NOT h.h_deleted AND (0 $images) IS (0 $values)))",
                                  {{"column", column},
                                   {"image", QuoteName("c_" + before.globalIdName)},
                                   {"images", before.Each(", h.$image")},
                                   {"values", before.Each(", t.$column")}}));
  }
  schema::FormGuids(connection, before.tableName,
                    {.name = before.globalIdName, .type = FieldType::GlobalID, .length = 38});
  connection.Execute(
      before.Sql("CREATE UNIQUE INDEX $name ON $T($column)",
                 {{"name", QuoteName("index_" + before.tableName + "_" + before.globalIdName)}, {"column", column}}));
  schema::MendDefinition(connection, before.tableName, entry.table->fields);
}

// Makes the store's catalogue show what `work` has changed, if anything.
template <class Work>
void Publish(HistoryState& state, Work&& work) {
  SqliteConnection& connection = state.store.Connection();
  const auto count = [&] {
    return std::pair(sqlite3_total_changes(connection.Handle()), QueryNumber(connection, "PRAGMA schema_version"));
  };
  const auto before = count();
  work();
  if (count() == before) return;
  schema::RaiseCatalogueVersion(connection);
  state.store.NoteSchemaChange();
  state.store.Refresh();
}

template <class Follow>
void ForEachTable(HistoryState& state, Follow&& follow) {
  state.FollowCatalogue();
  const CataloguePtr catalogue = state.catalogue;
  for (const DatasetEntryPtr& entry : catalogue->datasets) {
    if (!entry->table || !entry->table->registered || entry->isView || entry->table->objectId < 0) continue;
    Attempt(state.store.Connection(), entry->name, [&] { follow(*entry); });
  }
}

}  // namespace

void FollowChangedTables(HistoryState& state) {
  SqliteConnection& connection = state.store.Connection();
  DropBranchViews(state);
  Publish(state, [&] { FollowTableNames(connection); });
  // First of all, since no row can be written where a definition and its indexes do not agree.
  Publish(state, [&] {
    schema::SchemaBatch batch(connection);
    const schema::StoredDefinitions definitions = schema::ReadDefinitions(connection);
    ForEachTable(state, [&](const DatasetEntry& entry) {
      schema::MendDefinition(connection, definitions, entry.tableName, entry.table->fields);
    });
    batch.Flush();
  });
  Publish(state, [&] {
    const InsertTriggers triggers(connection);
    ForEachTable(state, [&](const DatasetEntry& entry) { FollowColumnNames(state, entry, triggers); });
  });
  // By the names that the fields have by now.
  Publish(state, [&] {
    ForEachTable(state, [&](const DatasetEntry& entry) {
      FollowColumnTypes(state, entry);
      FollowShapes(connection, entry);
      FollowKey(connection, entry);
    });
  });
  Publish(state, [&] {
    ForEachTable(state, [&](const DatasetEntry& entry) { FollowGlobalIds(state, entry); });
    // By itself, since neither may undo the other.
    ForEachTable(state, [&](const DatasetEntry& entry) { schema::MendSpatialIndex(connection, entry); });
  });
}

CataloguePtr WithoutLostClaims(const CataloguePtr& catalogue) {
  std::shared_ptr<Catalogue> shown;
  for (size_t i = 0; i < catalogue->datasets.size(); ++i) {
    const DatasetEntry& entry = *catalogue->datasets[i];
    if (!entry.table || !entry.table->registered || entry.isView) continue;
    const bool lostHistory = entry.table->registration != Registration::NotVersioned &&
                             std::ranges::count(entry.ourTriggers, ImagesOf(entry.id) + "_insert") == 0;
    const bool lostAttachments = entry.table->attachments >= 0 && entry.table->globalId < 0;
    if (!lostHistory && !lostAttachments) continue;
    auto info = std::make_shared<TableInfo>(*entry.table);
    if (lostHistory) {
      info->registration = Registration::NotVersioned;
      info->historySince = -1;
    }
    if (lostAttachments) info->attachments = -1;
    auto changed = std::make_shared<DatasetEntry>(entry);
    changed->table = std::move(info);
    if (!shown) shown = std::make_shared<Catalogue>(*catalogue);
    shown->datasets[i] = std::move(changed);
  }
  return shown ? shown : catalogue;
}

}  // namespace kelvo::history
