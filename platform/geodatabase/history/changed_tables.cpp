#include "geodatabase/history/changed_tables.h"

#include <sqlite3.h>

#include <algorithm>

#include "base/log.h"
#include "base/text.h"
#include "geodatabase/history/first_rows.h"
#include "geodatabase/history/history_state.h"
#include "geodatabase/history/other_programs.h"
#include "geodatabase/history/remade_tables.h"
#include "geodatabase/schema/catalogue_tables.h"
#include "geodatabase/schema/class_rows.h"
#include "geodatabase/schema/column_types.h"
#include "geodatabase/schema/schema_batch.h"
#include "geodatabase/schema/table_definition.h"
#include "geodatabase/schema/table_layout.h"
#include "sql/conversions.h"
#include "sql/store_functions.h"

namespace kelvo::history {
namespace {

void Tell(std::string_view text) { ServerLogger::LogMessage(kLogDegraded, "Store", 0, text); }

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

// A plan that still named the table as it was called before has made an empty one, which is gone again. One that had
// rows keeps its name, for the table that takes its place.
void ForgetEmptyTable(HistoryState& state, const String& name, int64_t successor) {
  SqliteConnection& connection = state.store.Connection();
  const auto id = connection.QueryValue<int32_t>(
      "SELECT id FROM kelvo_dataset JOIN kelvo_class_state ON dataset = id "
      "WHERE table_name = ? COLLATE NOCASE AND id <> ? AND row_count = 0",
      name, successor);
  if (!id) return;
  const String images = ImagesOf(*id);
  if (schema::IsTable(connection, images) && QueryNumber(connection, "SELECT 1 FROM " + images + " LIMIT 1")) return;
  state.store.History().Drop(*id);
  schema::DeleteCatalogueRows(connection, *id);
}

void FollowTableNames(HistoryState& state) {
  SqliteConnection& connection = state.store.Connection();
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
    ForgetEmptyTable(state, table.after, table.id);
    connection.Execute(R"(
        UPDATE OR IGNORE kelvo_dataset SET table_name = ?3, name = iif(name = ?2, ?3, name),
          alias = iif(alias = ?2, ?3, alias), model_name = iif(model_name = ?2, ?3, model_name) WHERE id = ?1)",
                       table.id, table.before, table.after);
    if (sqlite3_changes(connection.Handle()) == 0) continue;
    Tell(Format("Another program has renamed the table %s to %s.", table.before, table.after));
  }
}

void RenameField(SqliteConnection& connection, const ClassHistory& history, std::string_view before,
                 std::string_view after) {
  static constexpr std::string_view kPlaces[] = {
      "kelvo_field SET name = ?2, alias = iif(alias = name, ?2, alias), model_name = iif(model_name = name, ?2, "
      "model_name) WHERE dataset = ?3 AND name",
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
  connection.Execute(R"(
      UPDATE kelvo_field_group SET fields =
        (SELECT json_group_array(iif(value = ?1 COLLATE NOCASE, ?2, value)) FROM json_each(fields)) WHERE dataset = ?3)",
                     before, after, history.id);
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

// Former names and present ones.
using Renames = std::vector<std::pair<String, String>>;

Renames FindRenamed(SqliteConnection& connection, const ClassHistory& history) {
  Renames renamed;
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
  return renamed;
}

void FollowColumnNames(HistoryState& state, const DatasetEntry& entry, const InsertTriggers& triggers,
                       const NameTriggers& names) {
  SqliteConnection& connection = state.store.Connection();
  const bool hasHistory = HasHistory(entry);
  if (IsRemade(entry) || (hasHistory && triggers.CopyRowsOf(*state.HistoryOf(entry.id)))) return;
  const ClassHistory history = ClassHistory::Read(connection, entry.id);
  const Renames renamed = hasHistory ? FindRenamed(connection, history) : names.FindRenamed(history);
  // In two steps, since one may have the name that another had.
  const auto passing = [](size_t i) { return Format("kelvo renamed %d", i); };
  for (size_t i = 0; i < renamed.size(); ++i) RenameField(connection, history, renamed[i].first, passing(i));
  for (size_t i = 0; i < renamed.size(); ++i) {
    const auto& [before, after] = renamed[i];
    RenameField(connection, history, passing(i), after);
    Tell(Format("Another program has renamed the column %s of %s to %s.", before, history.name, after));
  }
}

}  // namespace

// The images' column would turn the text "007" into a number. That of a renamed one is made later.
void ChangeImages(SqliteConnection& connection, const ClassHistory& history, std::string_view name) {
  const HistoryColumn* column = history.FindColumn(name);
  if (!column || !column->isKept) return;
  for (const String& table : ImageTables(history)) {
    schema::SchemaBatch atOnce(connection);
    schema::ChangeColumnType(connection, table, "c_" + column->name, column->affinity);
    atOnce.Flush();
    // As the table has them now: to SQLite a number in a column of texts differs from its text.
    connection.Execute(Format("UPDATE %1 SET %2 = %2 WHERE %2 IS NOT NULL", table, column->inImages));
  }
}

namespace {

// The columns as they are declared.
Fields ReadDeclared(SqliteConnection& connection, const DatasetEntry& entry) {
  const TableInfo& info = *entry.table;
  Fields all;
  for (SqliteStatement row(connection, "SELECT name, type FROM pragma_table_info(?) WHERE type NOT IN ('', 'NUM')",
                           entry.tableName);
       row.Next();) {
    const int position = info.fields.Find(row.Text(0));
    if (position < 0 || position == info.objectId || position == info.shape) continue;
    Field declared;
    declared.name = row.Text(0);
    schema::ReadColumnType(row.Text(1), &declared);
    all.Add(std::move(declared));
  }
  return all;
}

// Whether a column holds another kind of values than its field, or larger numbers. A field of texts shows all.
bool IsOtherType(const Field& declared, const Field& field) {
  Field expected;
  schema::ReadColumnType(schema::ColumnType(field), &expected);
  const Cell::Kind kind = CellKindOf(expected.type);
  return (kind != Cell::Text && kind != CellKindOf(declared.type)) || schema::IsWider(declared.type, field.type);
}

bool HasOtherTypes(SqliteConnection& connection, const DatasetEntry& entry) {
  const Fields& fields = entry.table->fields;
  return std::ranges::any_of(ReadDeclared(connection, entry), [&](const Field& declared) {
    return IsOtherType(declared, fields[fields.Find(declared.name)]);
  });
}

// Whether the column could as well be of the field's type: SQLite makes 3 of '3' and of 3.0 among whole numbers. But
// '007' is no number.
bool FitsField(SqliteConnection& connection, const DatasetEntry& entry, const Field& field) {
  connection.Execute(Format("CREATE TEMP TABLE kelvo_cell(cell %s)", schema::ColumnType(field)));
  connection.Execute(Format("INSERT INTO temp.kelvo_cell SELECT DISTINCT %1 FROM %2 WHERE %3 NOT NULL",
                            ValueFor(field, QuoteName(field.name)), QuoteName(entry.tableName), QuoteName(field.name)));
  bool fits = CellKindOf(field.type) == Cell::Date ||
              QueryNumber(connection, Format("SELECT 1 FROM %1 WHERE typeof(%2) = 'text' AND %2 GLOB '0[0-9]*'",
                                             QuoteName(entry.tableName), QuoteName(field.name))) == 0;
  for (SqliteStatement row(connection, "SELECT cell FROM temp.kelvo_cell WHERE cell NOT NULL"); fits && row.Next();) {
    const Cell cell = ReadCell(sqlite3_column_value(row.Handle(), 0), field.type);
    fits = cell.kind == Cell::Int ? FitValue(cell.i, field.type).has_value() : !cell.IsNull();
  }
  connection.Execute("DROP TABLE temp.kelvo_cell");
  return fits;
}

bool IsOfRule(const TableInfo& info, const String& field) {
  return std::ranges::any_of(info.rules, [&](const AttributeRule& rule) {
    return (rule.field >= 0 && EqualNoCase(info.fields[rule.field].name, field)) ||
           schema::RenameInSql(rule.expression, field, "another") != rule.expression;
  });
}

// A column that was empty in the first data came as text, whatever it is for. That says nothing until a row holds one,
// be it of a version or of the past, or a plan says more of the field.
bool IsUnusedText(HistoryState& state, const DatasetEntry& entry, const Field& field) {
  if (!HasHistory(entry)) return false;
  const TableInfo& info = *entry.table;
  const int position = info.fields.Find(field.name);
  const auto saysMore = [&](const Subtype& subtype) {
    return subtype.domains.contains(position) || subtype.defaults.contains(position);
  };
  const bool isPlanned = field.length > 0 || field.domain || !field.defaultValue.IsNothing() ||
                         std::ranges::count(info.fullText, position) > 0 ||
                         std::ranges::any_of(info.subtypes, saysMore);
  if (isPlanned) return false;
  const ClassHistoryPtr history = state.HistoryOf(entry.id);
  const HistoryColumn* column = history->FindColumn(field.name);
  return column && column->isKept && std::ranges::none_of(ImageTables(*history), [&](const String& images) {
           return QueryNumber(state.store.Connection(),
                              Format("SELECT 1 FROM %s WHERE %s <> ''", images, column->inImages));
         });
}

// Among numbers and dates they would be values that do not fit.
void ForgetEmptyTexts(SqliteConnection& connection, const ClassHistory& history, std::string_view name) {
  for (const String& images : ImageTables(history)) {
    connection.Execute(Format("UPDATE %1 SET %2 = NULL WHERE %2 = ''", images, history.FindColumn(name)->inImages));
  }
}

// Where they do not fit the field, they would be read as null, or refused. Then it follows the column, unless rules
// compute with it. A number column that was made wider for itself says what is to come, whatever it holds so far.
void FollowColumnTypes(HistoryState& state, const DatasetEntry& entry) {
  SqliteConnection& connection = state.store.Connection();
  const TableInfo& info = *entry.table;
  for (const Field& declared : ReadDeclared(connection, entry)) {
    const int position = info.fields.Find(declared.name);
    const Field& field = info.fields[position];
    const bool isOther = IsOtherType(declared, field);
    const bool wasText = field.type == FieldType::String && declared.type != FieldType::String;
    if (!isOther && !wasText) continue;
    const bool isOfKind = CellKindOf(declared.type) == CellKindOf(field.type);
    const bool isWider = schema::IsWider(declared.type, field.type);
    if (info.IsMaintained(position) || (!isWider && IsOfRule(info, declared.name))) continue;
    if (!isOfKind && position == info.subtypeField) continue;
    if (!isOfKind && CellKindOf(declared.type) != Cell::Text && schema::IsKey(connection, entry.id, declared.name))
      continue;
    const bool isOutgrown = isOther && ((isWider && !IsRemade(entry)) || !FitsField(connection, entry, field));
    const bool isFirst = wasText && IsUnusedText(state, entry, field) && FitsField(connection, entry, declared);
    if (!isOutgrown && !isFirst) continue;
    connection.Execute(R"(
        UPDATE kelvo_field SET type = ?, length = ?, domain = iif(?, domain, NULL),
          default_value = iif(?, default_value, NULL) WHERE dataset = ? AND name = ?)",
                       declared.type, declared.length, isOfKind, isWider, entry.id, declared.name);
    connection.Execute(R"(
        UPDATE kelvo_subtype_field SET domain = iif(?, domain, NULL), default_value = iif(?, default_value, NULL)
          WHERE dataset = ? AND field = ?)",
                       isOfKind, isWider, entry.id, declared.name);
    if (isFirst) ForgetEmptyTexts(connection, *state.HistoryOf(entry.id), declared.name);
    if (!isOfKind && info.registration != Registration::NotVersioned) {
      ChangeImages(connection, *state.HistoryOf(entry.id), declared.name);
    }
    Tell(Format("Another program has changed the type of the column %s of %s.", declared.name, entry.name));
  }
}

bool LacksGlobalIds(SqliteConnection& connection, const DatasetEntry& entry) {
  return entry.table->globalId < 0 &&
         QueryNumber(connection, "SELECT global_id_field <> '' FROM kelvo_dataset WHERE id = ?", entry.id) != 0;
}

void RestoreTable(HistoryState& state, const DatasetEntry& entry) {
  SqliteConnection& connection = state.store.Connection();
  if (IsRemade(entry) || LacksGlobalIds(connection, entry) || !FindMissingColumns(state, entry).empty() ||
      HasOtherTypes(connection, entry)) {
    RemakeTable(state, entry);
  }
}

// Rows are looked up by the keys of their relationships.
void IndexKeys(SqliteConnection& connection, const DatasetEntry& entry) {
  const Fields& fields = entry.table->fields;
  for (int field = 0; field < fields.Count(); ++field) {
    if (field != entry.table->globalId && schema::IsKey(connection, entry.id, fields[field].name))
      schema::IndexField(connection, entry, field, false);
  }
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
    if (!entry->table || !entry->table->registered || entry->isView || state.store.IsInMaking(entry->id)) continue;
    AttemptTable(state.store.Connection(), entry->name, [&] { follow(*entry); });
  }
}

}  // namespace

// What one table does not allow must keep neither the others nor the next edit from going on.
void AttemptTable(SqliteConnection& connection, std::string_view table, const Work<void()>& work) {
  connection.Execute("SAVEPOINT kelvo_table");
  try {
    work();
  } catch (const HResultError& failure) {
    Tell(Format("The table %s, which another program has changed, stays as it is: %s", table, failure.text));
    connection.Execute("ROLLBACK TO kelvo_table");
  }
  connection.Execute("RELEASE kelvo_table");
}

void FollowChangedTables(HistoryState& state) {
  SqliteConnection& connection = state.store.Connection();
  DropBranchViews(state);
  Publish(state, [&] { FollowTableNames(state); });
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
    const NameTriggers names(connection);
    ForEachTable(state, [&](const DatasetEntry& entry) { FollowColumnNames(state, entry, triggers, names); });
  });
  // By the names that the fields have by now.
  Publish(state, [&] { ForEachTable(state, [&](const DatasetEntry& entry) { FollowColumnTypes(state, entry); }); });
  Publish(state, [&] { ForEachTable(state, [&](const DatasetEntry& entry) { RestoreTable(state, entry); }); });
  // By itself, since neither may undo the other.
  Publish(state, [&] {
    ForEachTable(state, [&](const DatasetEntry& entry) {
      schema::MendSpatialIndex(connection, entry);
      if (IsRemade(entry)) IndexKeys(connection, entry);
    });
  });
}

CataloguePtr WithoutLostClaims(const CataloguePtr& catalogue) {
  std::shared_ptr<Catalogue> shown;
  for (size_t i = 0; i < catalogue->datasets.size(); ++i) {
    const DatasetEntry& entry = *catalogue->datasets[i];
    if (!entry.table || !entry.table->registered || entry.isView) continue;
    const bool lostHistory =
        HasHistory(entry) && std::ranges::count(entry.ourTriggers, ImagesOf(entry.id) + "_insert") == 0;
    const bool lostAttachments = entry.table->attachments >= 0 && entry.table->globalId < 0;
    if (!lostHistory && !lostAttachments && !IsRemade(entry)) continue;
    auto info = std::make_shared<TableInfo>(*entry.table);
    info->editable = info->editable && !IsRemade(entry);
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
