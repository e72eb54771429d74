/*
 * Makes, drops and reads the triggers of a class that keeps no history. Three of them write to
 * kelvo_other_edit which rows were inserted, updated or deleted while busy is below 1;
 * FollowOtherPrograms works through these notes in the next unit of work and then empties the
 * table. A fourth is a record of the column names, which NameTriggers reads back from
 * sqlite_master and compares with the class. Both sides find a trigger by a name built from the
 * dataset id, so these names must stay the same.
 */
#include "base/text.h"
#include "geodatabase/history/class_history.h"
#include "geodatabase/history/other_programs.h"
#include "geodatabase/schema/catalogue_sql.h"
#include "geodatabase/schema/schema_batch.h"
#include "geodatabase/schema/table_definition.h"

namespace kelvo::history {
namespace {

String NoteTriggerOf(int32_t dataset, std::string_view event) { return Format("kelvo_note_%d_%s", dataset, event); }

String NameTriggerOf(int32_t dataset) { return Format("kelvo_names_%d", dataset); }

String DefineNameTrigger(const ClassHistory& history) {
  String names, texts;
  // With the columns a and b the two lists end as "rowid, a, b" and "0, 'a', 'b'". The leading
  // rowid and 0 let each name bring its own comma, and are the marks after which FindRenamed
  // starts to read.
  for (const HistoryColumn& column : history.columns) {
    names += ", " + column.inTable;
    texts += ", " + QuoteText(column.name);
  }
  return history.Sql("CREATE TRIGGER $name AFTER UPDATE OF rowid$names ON $T WHEN 0 BEGIN SELECT 0$texts; END",
                     {{"name", NameTriggerOf(history.id)}, {"names", names}, {"texts", texts}});
}

// The columns by which other rows may belong to one of this class.
std::vector<String> ReadKeysOfParts(SqliteConnection& connection, const ClassHistory& history) {
  // A relationship may name a column that the table has no longer. It is left out here, since a
  // trigger that reads OLD.column for a missing column would make the other program's DELETE fail.
  SqliteStatement keys(connection, R"(
      SELECT DISTINCT field FROM (SELECT origin_key AS field FROM kelvo_relationship WHERE origin = ?1
        UNION SELECT destination_key FROM kelvo_relationship WHERE destination = ?1 AND destination_key <> '')
      WHERE field COLLATE NOCASE IN (SELECT name FROM pragma_table_info(?2)))",
                       history.id, history.tableName);
  std::vector<String> names;
  while (keys.Next()) names.emplace_back(keys.Text(0));
  return names;
}

}  // namespace

// Our own edits pass them by.
void CreateNoteTriggers(SqliteConnection& connection, const ClassHistory& history) {
  // Without a key there is nothing to note a row by, and a view has no AFTER triggers.
  if (history.keyName.empty() || !schema::IsTable(connection, history.tableName)) return;
  const String id = std::to_string(history.id);
  // The first row noted sets busy to -1, which is still below 1, so the other rows of a bulk edit
  // are noted too. The moment is taken before the notes, and not at all where the condition fails.
  const auto create = [&](std::string_view event, std::string_view condition, std::string_view notes) {
    schema::CreateTriggers(
        connection, history.tableName,
        history.Sql("CREATE TRIGGER $name AFTER $event ON $T WHEN (SELECT busy FROM kelvo_geodatabase) < 1 $condition "
                    "BEGIN $takeMoment $notes END;",
                    {{"name", NoteTriggerOf(history.id, event)},
                     {"event", event},
                     {"condition", condition},
                     {"takeMoment", kForeignMoment},
                     {"notes", notes}}));
  };
  // Asked here and not by the INSERT, for which SQLite would make a temporary table each time.
  const String isNews = history.Sql(
      "AND NOT EXISTS (SELECT 1 FROM kelvo_other_edit WHERE dataset = $id AND fid = NEW.$key AND field IS NULL)",
      {{"id", id}});
  const String noteNew =
      history.Sql("INSERT INTO kelvo_other_edit(dataset, fid) VALUES ($id, NEW.$key);", {{"id", id}});
  // No isNews here: a row that was inserted and then deleted already has a note, yet its keys must
  // still be kept. Once it is gone, OLD is the last place to read them, and the rows that depend
  // on it are found by them.
  String noteKeys = history.Sql("INSERT INTO kelvo_other_edit(dataset, fid) VALUES ($id, OLD.$key);", {{"id", id}});
  for (const String& field : ReadKeysOfParts(connection, history)) {
    noteKeys += history.Sql(" INSERT INTO kelvo_other_edit VALUES ($id, OLD.$key, $field, OLD.$column);",
                            {{"id", id}, {"field", QuoteText(field)}, {"column", QuoteName(field)}});
  }
  create("INSERT", isNews, noteNew);
  create("UPDATE", isNews, noteNew);
  create("DELETE", "", noteKeys);
  // The semicolon is added here only, because sqlite_master keeps the text up to END, and
  // AreCurrent compares that text with the bare definition.
  schema::CreateTriggers(connection, history.tableName, DefineNameTrigger(history) + ";");
}

void DropNoteTriggers(SqliteConnection& connection, int32_t dataset) {
  for (const std::string_view event : {"INSERT", "UPDATE", "DELETE"}) {
    schema::DropTrigger(connection, NoteTriggerOf(dataset, event));
  }
  schema::DropTrigger(connection, NameTriggerOf(dataset));
}

NameTriggers::NameTriggers(SqliteConnection& connection) {
  SqliteStatement triggers(connection,
                           "SELECT name, sql FROM sqlite_master WHERE type = 'trigger' AND name GLOB 'kelvo_names_*'");
  while (triggers.Next()) m_sql.emplace(triggers.Text(0), triggers.Text(1));
}

// Pairs the two lists by position: "UPDATE OF rowid, b" with "SELECT 0, 'a'" gives a, now b. Lists
// of different length cannot be paired and give nothing, as does a class without the trigger.
std::vector<std::pair<String, String>> NameTriggers::FindRenamed(const ClassHistory& history) const {
  const auto found = m_sql.find(NameTriggerOf(history.id));
  if (found == m_sql.end()) return {};
  const std::vector<String> present = WordsAfter(found->second, "UPDATE OF rowid");
  const std::vector<String> former = WordsAfter(found->second, "SELECT 0");
  std::vector<std::pair<String, String>> renamed;
  for (size_t i = 0; i < present.size() && present.size() == former.size(); ++i) {
    String before = schema::Unquoted(former[i]), after = schema::Unquoted(present[i]);
    if (before != after) renamed.emplace_back(std::move(before), std::move(after));
  }
  return renamed;
}

// The whole text has to match, so an added, dropped, renamed or reordered column makes it
// outdated, and so does a missing trigger.
bool NameTriggers::AreCurrent(const ClassHistory& history) const {
  const auto found = m_sql.find(NameTriggerOf(history.id));
  return found != m_sql.end() && found->second == DefineNameTrigger(history);
}

}  // namespace kelvo::history
