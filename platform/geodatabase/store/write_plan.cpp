/*
 * Works out once, for one class in one state, what writing its rows needs, so that single rows
 * cost no further lookups in the catalogue. MakeWritePlan refuses classes that cannot be written,
 * then fills the plan from the table's entry and source: statements, tracking positions, rules,
 * unique keys, and whether ids must be drawn beforehand. The later steps read what the earlier
 * ones stored in the plan, so their order matters. The finished plan is handed out as const.
 */
#include "geodatabase/store/write_plan.h"

#include <sqlite3.h>

#include <algorithm>

#include "geodatabase/history/history_state.h"
#include "geodatabase/history/unique_keys.h"
#include "geodatabase/rule_expressions.h"
#include "geodatabase/store/observers.h"
#include "geodatabase/store/store.h"
#include "geodatabase/table.h"

namespace kelvo {
namespace {

std::vector<WritePlan::Rule> ReadRules(const TableInfo& info) {
  std::vector<WritePlan::Rule> rules;
  for (const AttributeRule& rule : info.rules) {
    const bool calculates = rule.kind == RuleKind::Calculation;
    // A file may have one for its ids from before plans refused that: the values would go to another row.
    const bool fillsId = calculates && rule.field == info.objectId;
    // A calculation needs a field to write to, while a constraint passes with or without one;
    // other kinds are dropped here.
    if (!rule.enabled || fillsId || (calculates ? rule.field < 0 : rule.kind != RuleKind::Constraint)) continue;
    WritePlan::Rule read = ReadRule(info, rule);
    if (read.expression) rules.push_back(std::move(read));
  }
  return rules;
}

// Reads `entry`, `source` and `idColumn` of the plan, which must be set before.
std::vector<WritePlan::UniqueKey> ReadUniqueKeys(ITable& table, const WritePlan& plan) {
  Store& store = table.GetStore();
  const history::ClassHistoryPtr history = store.History().State().HistoryOf(plan.entry->id);
  std::vector<WritePlan::UniqueKey> keys;
  for (const history::UniqueKey& known : history::ReadOtherKeys(store.Connection(), *history)) {
    WritePlan::UniqueKey key;
    String values;
    for (const history::UniqueKey::Part& part : known.parts) {
      key.fields.push_back(plan.Info().fields.Find(part.column));
      key.columns += Format("%s%s.%s", key.columns.empty() ? "" : ", ", plan.entry->tableName, part.column);
      values += Format(" AND %s = ? COLLATE %s", part.inTable, part.collation);
    }
    // The leading 1 lets each part begin with AND: two parts give "WHERE 1 AND a = ? COLLATE x AND
    // b = ? COLLATE y", with values bound in the order of `fields`. A null equals nothing in SQL,
    // so rows with a null in the key never collide, as in SQLite's own unique indexes.
    key.find = Format("SELECT %s FROM %s WHERE 1%s", plan.idColumn, plan.source.name, values);
    // Those that cannot be looked up are asked at the post.
    if (!known.parts.empty() && std::ranges::count(key.fields, -1) == 0) keys.push_back(std::move(key));
  }
  return keys;
}

bool HasOwnSequence(Store& store, const DatasetEntry& entry) {
  int autoIncrement = 0;
  const String& column = entry.table->fields[entry.table->objectId].name;
  // A failed lookup leaves 0, which makes the plan draw ids itself.
  sqlite3_table_column_metadata(store.Connection().Handle(), "main", entry.tableName.c_str(), column.c_str(), nullptr,
                                nullptr, nullptr, nullptr, &autoIncrement);
  return autoIncrement;
}

int TrackingField(const TableInfo& info, const String& name) {
  return info.tracking.enabled && !name.empty() ? info.fields.Find(name) : -1;
}

}  // namespace

// The result points into `rule` and `info`, which must outlive it; a plan ensures this by holding
// the entry.
WritePlan::Rule ReadRule(const TableInfo& info, const AttributeRule& rule) {
  WritePlan::Rule read;
  read.rule = &rule;
  read.expression = ParseRule(rule, info.fields);
  if (rule.kind == RuleKind::Calculation && rule.field >= 0) read.target = &info.fields[rule.field];
  read.readsClock = read.expression && ReadsClock(read.expression->Text());
  return read;
}

std::shared_ptr<const WritePlan> MakeWritePlan(ITable& table) {
  const auto plan = std::make_shared<WritePlan>();
  plan->entry = table.Entry();
  plan->source = table.GetSource();
  const TableInfo& info = plan->Info();
  // Also guards the uses of `objectId` as an index further down.
  if (!plan->source.writable || plan->entry->isView || info.objectId < 0) {
    Fail(E_NO_PERMISSION, Format("%s is read only.", info.name));
  }
  plan->layout = RowLayout::Of(plan->entry);
  plan->idColumn = QuoteName(info.fields[info.objectId].name);
  plan->insertAll = InsertStatement(*plan, plan->layout->classFields);
  plan->creator = TrackingField(info, info.tracking.creator);
  plan->created = TrackingField(info, info.tracking.created);
  plan->editor = TrackingField(info, info.tracking.editor);
  plan->edited = TrackingField(info, info.tracking.edited);
  // On failure `rules` stays empty, so `ruleFailure` alone tells this from a class without rules.
  try {
    plan->rules = ReadRules(info);
  } catch (const HResultError&) {
    plan->ruleFailure = std::current_exception();
  }
  plan->dirtyAreas = OpenDirtyAreas(table);
  if (!plan->source.changed.empty()) plan->uniqueKeys = ReadUniqueKeys(table, *plan);
  if (info.registered) {
    // Decided after the rules are read, since a single one is enough to draw ids.
    plan->drawsIds =
        !plan->source.changed.empty() || !plan->rules.empty() || !HasOwnSequence(table.GetStore(), *plan->entry);
  } else {
    // A key with an index of its own is not the row id, and SQLite gives it no values.
    plan->drawsIds = *table.GetStore().QueryInteger("SELECT count(*) FROM pragma_index_list(?) WHERE origin = 'pk'",
                                                    plan->entry->tableName) > 0;
  }
  return plan;
}

// Fields 1 and 3 named b and d give "(b, d) VALUES(?, ?)", with the names quoted; values are bound
// in the order of `fields`, not of the table.
String InsertStatement(const WritePlan& plan, std::span<const int> fields) {
  String columns, parameters;
  for (int field : fields) {
    columns += (columns.empty() ? "" : ", ") + QuoteName(plan.Info().fields[field].name);
    parameters += parameters.empty() ? "?" : ", ?";
  }
  return "INSERT INTO " + plan.source.target + "(" + columns + ") VALUES(" + parameters + ")";
}

}  // namespace kelvo
