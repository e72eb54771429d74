/*
 * Stores what a controller dataset governs: its classes, terminals and rules as rows of three
 * tables, and its remaining settings as JSON in the definition column of kelvo_dataset.
 * ReadControl parses that text and then adds the rows; WriteControl replaces both. ReadControl
 * expects the tables to exist, which HasControlTables tells, whereas WriteControl creates them and
 * DeleteControl does without them.
 */
#include "geodatabase/schema/control_rows.h"

#include "base/text.h"
#include "geodatabase/schema/catalogue_sql.h"
#include "json/document.h"

namespace kelvo::schema {
namespace {

// A null subtype stands for all.
constexpr std::string_view kControlTables = R"sql(
CREATE TABLE IF NOT EXISTS kelvo_controller_class(
  controller INTEGER NOT NULL, dataset INTEGER NOT NULL, role INTEGER NOT NULL, source INTEGER, usage_type INTEGER,
  source_type INTEGER, parcel_type INTEGER, is_large INTEGER, PRIMARY KEY(controller, dataset, role));
CREATE TABLE IF NOT EXISTS kelvo_network_terminal(
  controller INTEGER NOT NULL, source INTEGER NOT NULL, terminal INTEGER NOT NULL, name TEXT,
  PRIMARY KEY(controller, source, terminal));
CREATE TABLE IF NOT EXISTS kelvo_topology_rule(
  controller INTEGER NOT NULL, id INTEGER NOT NULL, kind INTEGER NOT NULL, dataset INTEGER NOT NULL, subtype INTEGER,
  other_dataset INTEGER, other_subtype INTEGER, PRIMARY KEY(controller, id));
)sql";

// Each member may be missing and then has its default: generation and topology 0, enabled true, no
// rule fields. WriteDefinition leaves out members on the strength of these defaults, so the two
// must change together.
Control ReadDefinition(std::string_view text) {
  Control control;
  const ComPtr<IJSONObject> json = ParseJSON(text);
  control.generation = Member<int32_t>(json, "generation").value_or(0);
  control.enabled = Member<bool>(json, "enabled").value_or(true);
  control.topology = Member<int32_t>(json, "topology").value_or(0);
  const auto fields = Member<ComPtr<IJSONArray>>(json, "ruleFields").value_or(MakeJSONArray());
  for (int32_t i = 0; i < fields->Count(); ++i) fields->Get(i, &control.ruleFields.emplace_back());
  return control;
}

void WriteDefinition(SqliteConnection& connection, int32_t id, const Control& control) {
  const ComPtr<IJSONObject> json = MakeJSONObject();
  if (control.generation > 0) json->Put("generation", control.generation);
  json->Put("enabled", control.enabled);
  if (control.topology > 0) json->Put("topology", control.topology);
  const ComPtr<IJSONArray> fields = MakeJSONArray();
  for (const String& field : control.ruleFields) fields->Put(field);
  if (fields->Count() > 0) json->Put("ruleFields", fields);
  const String text = json->ToText();
  // An update, so the dataset must already have its row; without one nothing is stored.
  connection.Execute("UPDATE kelvo_dataset SET definition = ? WHERE id = ?", text, id);
}

}  // namespace

// One table answers for all three, as kControlTables creates them together.
bool HasControlTables(SqliteConnection& connection) { return HasTable(connection, "kelvo_controller_class"); }

Control ReadControl(SqliteConnection& connection, int32_t id, std::string_view definition) {
  Control control = ReadDefinition(definition);
  // Rows come back in the order of rowid, which is the order in which WriteControl inserted them.
  for (SqliteStatement row(connection,
                           "SELECT dataset, role, source, usage_type, source_type, parcel_type, is_large "
                           "FROM kelvo_controller_class WHERE controller = ? ORDER BY rowid",
                           id);
       row.Next();) {
    // The empty text is a member that the table does not store.
    control.classes.push_back({row.Integer32(0), "", static_cast<ClassRole>(row.Integer(1)), row.Integer32(2),
                               row.Integer32(3), row.Integer32(4), row.Integer32(5), row.Integer(6) != 0});
  }
  for (SqliteStatement row(
           connection, "SELECT source, terminal, name FROM kelvo_network_terminal WHERE controller = ? ORDER BY rowid",
           id);
       row.Next();) {
    control.terminals.push_back({row.Integer32(0), row.Integer32(1), String(row.Text(2))});
  }
  // Undoes the nullif of WriteControl: a null subtype becomes kAllSubtypes again, while subtype 3
  // stays 3. The same is done for the other side of the rule.
  for (SqliteStatement row(connection,
                           "SELECT id, kind, dataset, ifnull(subtype, ?2), other_dataset, ifnull(other_subtype, ?2) "
                           "FROM kelvo_topology_rule WHERE controller = ?1 ORDER BY rowid",
                           id, TopologyRule::kAllSubtypes);
       row.Next();) {
    control.rules.push_back({row.Integer32(0), static_cast<TopologyRuleKind>(row.Integer(1)), row.Integer32(2),
                             row.Integer32(3), row.Integer32(4), row.Integer32(5)});
  }
  return control;
}

void WriteControl(SqliteConnection& connection, int32_t id, const Control& control) {
  connection.Execute(kControlTables);
  // The old rows must go before the inserts, or the same class in the same role would break the
  // primary key. It comes after the tables are created, so the inserts find them in any case.
  DeleteControl(connection, id);
  for (const ControllerClass& member : control.classes) {
    // Without a list of columns the values go by position, so they must follow the order in
    // kControlTables. IF NOT EXISTS leaves a table that is already there as it is, even if its
    // definition above has changed.
    connection.Execute("INSERT INTO kelvo_controller_class VALUES(?, ?, ?, ?, ?, ?, ?, ?)", id, member.classId,
                       member.role, member.sourceId, member.usageType, member.sourceType, member.parcelType,
                       member.isLarge);
  }
  for (const NetworkTerminal& terminal : control.terminals) {
    connection.Execute("INSERT INTO kelvo_network_terminal VALUES(?, ?, ?, ?)", id, terminal.sourceId, terminal.id,
                       terminal.name);
  }
  for (const TopologyRule& rule : control.rules) {
    // ?8 is kAllSubtypes: a subtype equal to it is stored as null, any other as it is.
    connection.Execute("INSERT INTO kelvo_topology_rule VALUES(?1, ?2, ?3, ?4, nullif(?5, ?8), ?6, nullif(?7, ?8))", id,
                       rule.id, rule.kind, rule.classId, rule.subtype, rule.otherClassId, rule.otherSubtype,
                       TopologyRule::kAllSubtypes);
  }
  WriteDefinition(connection, id, control);
}

// Removes only the rows of this controller and leaves its definition alone. A file that never had
// a controller lacks the tables, and deleting from them would fail.
void DeleteControl(SqliteConnection& connection, int32_t id) {
  if (!HasControlTables(connection)) return;
  for (const char* table : {"kelvo_controller_class", "kelvo_network_terminal", "kelvo_topology_rule"}) {
    // A table name cannot be bound as a parameter, so it is put into the text; the id is bound.
    connection.Execute(Format("DELETE FROM %s WHERE controller = ?", table), id);
  }
}

}  // namespace kelvo::schema
