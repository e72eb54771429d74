/*
 * Builds one plan for each table present and one for each named table still to be made, then
 * carries them out. MakeTables drives it: plans start as the tables are, the entries are laid over
 * them, wanted and present states are compared, and only then are present tables changed, new ones
 * made and the rules' references looked up. A null `table` marks a plan for a new table until
 * MakeNewTable fills it, and an empty `place` marks a table that no entry named.
 */
#include <algorithm>
#include <set>

#include "geodatabase/objects3d.h"
#include "geodatabase/preparing.h"
#include "geodatabase/rule_expressions.h"
#include "geodatabase/templates.h"
#include "geodatabase/tool_tables.h"
#include "plan/domains.h"
#include "plan/members.h"
#include "plan/present_rows.h"
#include "plan/table_changes.h"
#include "plan/table_entry.h"
#include "plan/words.h"

namespace kelvo::plan {
namespace {

constexpr CodeText kGeometries[] = {
    Word(GeometryType::Point, "Point"),           Word(GeometryType::Multipoint, "Multipoint"),
    Word(GeometryType::Polyline, "Polyline"),     Word(GeometryType::Polygon, "Polygon"),
    Word(GeometryType::MultiPatch, "MultiPatch"), Word(GeometryType::None, "none"),
};

struct TablePlan {
  String place;
  ComPtr<ITable> table;  // null for one that is to be made
  TableInfo wanted;
  TableInfo present;  // as `wanted` was before the plan was read
  ComPtr<ISpatialReference> reference;
  // Empty where no history was asked for: a present table then keeps its registration, and a new
  // one takes that of `work.newHistory`.
  std::optional<Registration> history;
  bool globalIds = false;
  bool changes = false;
};

// The ids of the tables that the plan's own history does not reach. Those of attachments, asset maps and relationships
// follow their origins.
std::set<int32_t> TablesWithoutPlanHistory(const Preparation& work) {
  // Filled from all datasets before anyone asks it, because an attachment table is known only
  // through its relationship, which may come later in the list than the table itself.
  std::set<int32_t> ids;
  for (const ComPtr<IDataset>& dataset : work.Datasets()) {
    const auto link = query<IRelationshipClass>(dataset);
    const auto table = query<ITable>(dataset);
    if (link && link->Relationship().attachment) ids.insert(link->Relationship().destination);
    const bool isLeftOut = table && (!table->Info()->editable || IsTemplateTable(table) || IsAssetTable(table) ||
                                     IsToolTable(table->Name()));
    if (link || isLeftOut) ids.insert(dataset->Id());
  }
  return ids;
}

// What the plan asks of the file's tables without naming them.
std::vector<TablePlan> PlansForPresentTables(const Preparation& work) {
  const std::set<int32_t> leftOut = TablesWithoutPlanHistory(work);
  std::vector<TablePlan> plans;
  for (const ComPtr<ITable>& table : work.Tables()) {
    // The reference holds only until the next emplace_back, which may move the plans.
    TablePlan& plan = plans.emplace_back(TablePlan{.table = table, .wanted = *table->Info()});
    if (!plan.wanted.isView) SettleTypes(*table, &plan.wanted);
    // Taken after SettleTypes and before the planned domains, so that settled types alone do not
    // count as a change while a new domain does.
    plan.present = plan.wanted;
    TakePlannedDomains(work, &plan.wanted);
    // Such a table keeps an empty history and no global ids, but has already taken its domains. An
    // entry that names it can still set both.
    if (leftOut.contains(table->Id())) continue;
    plan.history = work.history;
    plan.globalIds = work.globalIds;
  }
  return plans;
}

// Gives the plan that an entry is about, adding one with a null table where no present table has
// the name. The insertion may move the whole vector, so the reference serves for this one entry
// and must not be kept.
TablePlan& PlanNamed(const Preparation& work, EntryReader& entry, std::vector<TablePlan>* plans) {
  const String name = ReadName(entry);
  auto found = std::ranges::find_if(*plans, [&](const TablePlan& plan) { return EqualNoCase(plan.wanted.name, name); });
  if (found == plans->end()) found = plans->insert(found, {.wanted = {.name = name}, .history = work.history});
  // Only an earlier entry can have set the place, so a place that is already there means the same
  // name, in whatever case, was listed before.
  if (!found->place.empty()) entry.Reject("name", "stands in the list twice");
  found->place = entry.Path();
  return *found;
}

// Overwrites only what the entry mentions. CheckShapeIsKept depends on that: it passes in the
// present shape, and what is left out compares as equal.
void ReadShape(EntryReader& entry, Field* shape) {
  ReadWord(entry, "geometry", kGeometries, &shape->geometryType);
  entry.Read("z", &shape->hasZ);
  entry.Read("m", &shape->hasM);
}

// Lays down the fields every new table starts with: 'object_id' at position 0 and, if a geometry
// is given, 'shape' at position 1. ReadTable relies on these positions afterwards.
void BeginNewTable(EntryReader& entry, TablePlan* plan) {
  TableInfo& wanted = plan->wanted;
  wanted.fields.Add({.name = "object_id", .type = FieldType::OID});
  Field shape{.name = "shape", .type = FieldType::Geometry, .geometryType = GeometryType::None};
  ReadShape(entry, &shape);
  if (shape.geometryType == GeometryType::None) {
    // Height, measure or a spatial reference mean nothing without a shape. An entry with none of
    // them makes a plain table.
    if (shape.hasZ || shape.hasM || plan->reference) entry.Reject("geometry", "is needed");
    return;
  }
  // The count before the field is added is the position it will get.
  wanted.shape = wanted.fields.Count();
  wanted.fields.Add(std::move(shape));
}

// A table that exists may be told as it is, so that one plan serves before and after.
void CheckShapeIsKept(EntryReader& entry, const TablePlan& plan) {
  const TableInfo& info = plan.wanted;
  const Field present = info.shape < 0 ? Field{.geometryType = GeometryType::None} : info.fields[info.shape];
  Field shape = present;
  ReadShape(entry, &shape);
  const ComPtr<ISpatialReference> reference = plan.table->GetSpatialReference();
  const std::pair<const char*, bool> members[] = {
      {"geometry", shape.geometryType != present.geometryType},
      {"z", shape.hasZ != present.hasZ},
      {"m", shape.hasM != present.hasM},
      {"spatialReference", plan.reference && !SameReference(plan.reference, reference)}};
  for (const auto& [key, differs] : members) {
    if (differs) entry.Reject(key, Format("is not that of the table '%s', and cannot be changed", info.name));
  }
}

// Reads one entry into its plan. The reference comes first, since both shape checks look at it,
// and the base fields must be there before ReadTableEntry lays the entry's own over them.
void ReadTable(Preparation& work, EntryReader& entry, TablePlan* plan) {
  plan->reference = ReadReference(entry);
  plan->table ? CheckShapeIsKept(entry, *plan) : BeginNewTable(entry, plan);
  ReadTableEntry(work, entry, &plan->wanted);
  const auto isStill = [&](int position, FieldType type) { return plan->wanted.fields[position].type == type; };
  const int shape = plan->wanted.shape;
  // Fields are matched by name, so an entry field called 'shape' of type String would take over
  // position 1. The type found there gives it away.
  if (!plan->table && (!isStill(0, FieldType::OID) || (shape >= 0 && !isStill(shape, FieldType::Geometry)))) {
    entry.Reject("fields", "names 'object_id' or 'shape', which a new table has already");
  }
  // A present table that is not registered yet is treated like a new one and takes the history for
  // new tables, unless that is none. The entry's own "history" is read after this and wins.
  const bool isNew = plan->table && !plan->table->Info()->registered && plan->wanted.editable;
  if (isNew && work.newHistory != Registration::NotVersioned) plan->history = work.newHistory;
  if (Registration kind{}; ReadWord(entry, "history", kHistories, &kind)) {
    plan->history = kind;
    if (kind == Registration::NotVersioned) work.withoutHistory.insert(plan->wanted.name);
  }
  entry.Read("globalIds", &plan->globalIds);
  if (plan->globalIds && plan->table && !plan->wanted.editable) entry.Reject("globalIds", "needs an editable table");
  // Only notes the table and the member's path under each key that the entry switches on; nothing
  // is done to the table here.
  for (auto& [key, tables] : work.switchedOn) {
    if (bool isOn = false; entry.Read(key, &isOn) && isOn) tables.push_back({plan->wanted.name, entry.PathTo(key)});
  }
}

// For a table that the plan does not name: the member that reaches it.
String PlaceOf(const TablePlan& plan) {
  if (!plan.place.empty()) return plan.place;
  // In the order of reach: a plan with neither history nor global ids can only have been altered
  // by its domains.
  return plan.history ? "history" : plan.globalIds ? "globalIds" : "domains";
}

// Settles the registration and decides whether a present table needs changing at all. It changes
// nothing in the store, so that every table is looked at before the first one is altered.
void LookAtTable(TablePlan& plan) {
  const TableInfoPtr present = plan.table->Info();
  plan.wanted.registration = plan.history.value_or(present->registration);
  const bool isNamed = !plan.place.empty() || plan.history || plan.globalIds;
  Check(PlaceOf(plan), [&] { CheckTypes(*present, plan.wanted); });
  // A missing spatial index counts only where an entry, the history or the global ids reach the
  // table. One reached by domains alone is not rebuilt for it.
  plan.changes = Differs(plan.present, plan.wanted) || (plan.globalIds && present->globalId < 0) ||
                 (isNamed && LacksSpatialIndex(plan.table));
  if (plan.changes) CheckPresentRows(plan.table, plan.wanted, PlaceOf(plan));
}

void ChangePresentTables(Preparation& work, const std::vector<TablePlan>& plans) {
  std::vector<TableChange> changes;
  for (const TablePlan& plan : plans) {
    // Points into the plan instead of copying, so `plans` must neither grow nor move until
    // ChangeTables is done.
    if (plan.changes) changes.push_back({plan.table, &plan.wanted, PlaceOf(plan)});
  }
  ChangeTables(work, changes);
}

// Also stores the created table in the plan, which CheckTablesOfRules needs for the fields as they
// really are.
void MakeNewTable(Preparation& work, TablePlan& plan) {
  TableInfo& wanted = plan.wanted;
  wanted.registration = plan.history.value_or(work.newHistory);
  // Only a table with a shape needs a reference; the general one stands in where the entry gives
  // none.
  if (wanted.shape >= 0 && !plan.reference) plan.reference = work.Reference(plan.place);
  plan.table = CreateTable(work, wanted, plan.reference, plan.place);
}

// Once all tables are there. The store would find out only when a row is edited.
void CheckTablesOfRules(const Preparation& work, const TablePlan& plan) {
  const TableInfoPtr info = plan.table->Info();
  for (const AttributeRule& rule : plan.wanted.rules) {
    if (!rule.enabled) continue;
    const ExpressionPtr expression = Check(plan.place, [&] { return ParseRule(rule, info->fields); });
    if (!expression) continue;
    for (const String& name : expression->UsedClasses()) {
      if (query<ITable>(work.Find(name, plan.place))) continue;
      FailAt(plan.place, Format("The rule '%s' reads '%s', but there is no such table.", rule.name, name));
    }
  }
}

}  // namespace

// Gives names only if at least one table has history, left-out tables included. With A versioned
// and B and C not, it gives B and C; with none of the three versioned, it gives an empty list.
std::vector<String> TablesLackingHistory(const Preparation& work) {
  const std::set<int32_t> leftOut = TablesWithoutPlanHistory(work);
  std::vector<String> lacking;
  bool hasHistory = false;
  for (const ComPtr<ITable>& table : work.Tables()) {
    const bool has = table->Info()->registration != Registration::NotVersioned;
    hasHistory |= has;
    if (!has && !leftOut.contains(table->Id())) lacking.push_back(table->Name());
  }
  return hasHistory ? lacking : std::vector<String>();
}

// The whole list is read and held against the rows before anything is made.
void MakeTables(Preparation& work, EntryReader& document) {
  std::vector<TablePlan> plans = PlansForPresentTables(work);
  document.ReadEach("tables", [&](EntryReader& entry) { ReadTable(work, entry, &PlanNamed(work, entry, &plans)); });
  for (TablePlan& plan : plans) {
    if (plan.table) LookAtTable(plan);
  }
  ChangePresentTables(work, plans);
  // After the present tables, and before any rule is checked, since a rule may read a table that
  // stands later in the list.
  for (TablePlan& plan : plans) {
    if (!plan.table) MakeNewTable(work, plan);
  }
  for (const TablePlan& plan : plans) {
    if (!plan.place.empty()) CheckTablesOfRules(work, plan);
  }
  CheckDomainsAreUsed(work);
}

}  // namespace kelvo::plan
