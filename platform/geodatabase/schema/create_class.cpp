/*
 * Creates classes and other datasets and changes existing classes, each inside one SchemaChange
 * that is started, given a catalogue, written to and committed. Creating a class is left to the
 * change itself. Changing classes runs in steps over all of them: each is planned against its
 * present entry, then columns, values, indexes and descriptions follow, then the stored
 * definitions, and the histories come last, after the new catalogue is published. Present entry
 * and plan travel together through these steps, so planning has to succeed for every class before
 * any column is added.
 */
#include <set>

#include "com/work.h"
#include "geodatabase/history.h"
#include "geodatabase/preparing.h"
#include "geodatabase/schema/catalogue_sql.h"
#include "geodatabase/schema/class_plan.h"
#include "geodatabase/schema/domains.h"
#include "geodatabase/schema/schema_batch.h"
#include "geodatabase/schema/schema_change.h"
#include "geodatabase/schema/table_definition.h"
#include "geodatabase/schema/table_layout.h"
#include "geodatabase/store/store.h"
#include "geodatabase/table.h"
#include "geometry/encoding.h"
#include "json/document.h"
#include "json/vocabulary.h"

namespace kelvo {

using namespace schema;

namespace {

int32_t RegisterClass(SchemaChange& change, const DatasetEntry& entry) {
  // With keptIds at 20, a table of id 7 stays 7, while one of id 21 is passed no id and gets one
  // from AddDataset.
  const bool keepsId = entry.id <= change.GetStore().GetCatalogue()->keptIds;
  const int32_t id = change.AddDataset(entry, keepsId ? std::optional(entry.id) : std::nullopt);
  // The table may hold rows already, so the count starts from what is there and not from zero.
  change.Connection().Execute(
      "INSERT INTO kelvo_class_state(dataset, row_count) SELECT ?, count(*) FROM " + QuoteName(entry.tableName), id);
  return id;
}

// A class on its way through a change.
struct ChangedClass {
  DatasetEntryPtr present;
  // Its id is set last in planning, and may differ from that of `present` if the table was
  // registered on the way.
  TableInfo plan;
};

void CheckKeys(SqliteConnection& connection, const DatasetEntry& present, const TableInfo& plan) {
  for (const Field& column : present.table->fields) {
    // The position is used at once, so the plan must still hold each present column.
    const Field& field = plan.fields[plan.fields.Find(column.name)];
    if (CellKindOf(column.type) != Cell::Int || CellKindOf(field.type) != Cell::Real) continue;
    if (!IsKey(connection, present.id, field.name)) continue;
    Fail(E_INVALIDARG, Format("'%s' stays a whole number, since rows are related by it.", field.name));
  }
}

void PlanChange(SchemaChange& change, const ClassChange& wanted, ChangedClass* changed) {
  if (!wanted.table) Fail(E_POINTER);
  if (&wanted.table->GetStore() != &change.GetStore()) {
    Fail(E_INVALIDARG, "The class belongs to another geodatabase.");
  }
  DatasetEntryPtr& present = changed->present;
  TableInfo& plan = changed->plan;
  const String& name = wanted.table->Name();
  // Looked up by name in this change, so the plan starts from the entry the change knows and not
  // from what `table` was opened with.
  present = change.Find(name);
  if (!present || !present->table) Fail(E_NOT_FOUND, Format("There is no class '%s'.", name));
  plan = PlanClass(*wanted.wanted, present.get(), false);
  CheckKeys(change.Connection(), *present, plan);
  const Registration before = present->table->registration;
  // A class may gain a history or go from one kind to another, but never back to none.
  if (plan.registration != before && plan.registration == Registration::NotVersioned) {
    Fail(E_INVALIDARG, Format("The history of '%s' cannot be ended.", plan.name));
  }
  change.ReferenceOfMember(plan.parent, present->reference);
  plan.id = present->table->registered ? present->id : RegisterClass(change, *present);
}

// A new history takes those of the attachments and relationship tables along. `begun` has those that did so already.
void UpdateHistory(SchemaChange& change, const ChangedClass& changed, std::set<int32_t>* begun) {
  HistoryStore& history = change.GetStore().History();
  const Registration wanted = changed.plan.registration;
  // With the registration unchanged, only the class itself is registered again, without its
  // dependents.
  if (wanted == changed.present->table->registration) return history.Register(changed.plan.id, wanted);
  for (const int32_t id : history.WithDependents(*change.Find(changed.plan.id))) {
    // If two changed classes share relationship table 9, the first registers it and the second
    // finds it in the set and passes it over.
    if (begun->insert(id).second) history.Register(id, wanted);
  }
}

void ReadDefinition(IJSONObject* definition, DatasetEntry* entry) {
  if (!definition) return;
  entry->reference = ReadReference(definition->GetVariant(c_spatialReference));
  // The type must be set before this call. A feature dataset keeps nothing of the JSON but its
  // reference.
  if (entry->type != DatasetType::FeatureDataset) entry->definition = definition->ToText();
}

}  // namespace

ComPtr<ITable> IWorkspace::CreateClass(const TableInfo& wanted, ISpatialReference* reference) {
  SchemaChange change(*this);
  change.Start();
  change.EnsureCatalogue();
  const int32_t id = change.AddClass(wanted, reference);
  change.CommitOnly({id});
  return change.Open<ITable>(id);
}

void IWorkspace::ChangeClass(ITable* table, const TableInfo& wanted) {
  size_t place = 0;
  const ClassChange change{table, &wanted};
  ChangeClasses(this, {&change, 1}, &place);
}

// Step by step for all of them, since SQLite reads its whole schema after each step.
void ChangeClasses(IWorkspace* workspace, std::span<const ClassChange> changes, size_t* place) {
  SchemaChange change(*workspace);
  change.Start();
  change.EnsureCatalogue();
  SqliteConnection& connection = change.Connection();
  SchemaBatch batch(connection);
  std::vector<ChangedClass> classes(changes.size());
  const auto forEach = [&](const Work<void(ChangedClass&)>& step) {
    // `*place` doubles as the index into `changes` and tells the caller where a step failed: 1 for
    // the second class. A failure between the loops leaves it at the number of classes.
    for (*place = 0; *place < classes.size(); ++*place) step(classes[*place]);
    batch.Flush();
  };
  forEach([&](ChangedClass& item) { PlanChange(change, changes[*place], &item); });
  // Taken before the classes are described anew, so that the domains they gave up can be told at
  // the end.
  const std::vector<String> used = UsedDomains(connection);
  forEach([&](ChangedClass& item) { AddMissingColumns(connection, *item.present, item.plan); });
  forEach([&](ChangedClass& item) { FormValues(connection, *item.present, item.plan); });
  forEach([&](ChangedClass& item) {
    AddMissingIndexes(connection, *item.present, item.plan);
    change.DescribeClass(item.present->tableName, item.plan, true);
  });
  // Read once for all classes, after the columns were added, so the texts include them.
  const StoredDefinitions definitions = ReadDefinitions(connection);
  forEach([&](ChangedClass& item) {
    if (item.present->isView) return;
    MendDefinition(connection, definitions, item.present->tableName, item.plan.fields, &item.present->table->fields);
  });
  DeleteDomainsGivenUp(connection, used);
  change.Publish();
  std::set<int32_t> begun;
  forEach([&](ChangedClass& item) { UpdateHistory(change, item, &begun); });
  change.Commit();
}

ComPtr<IDataset> IWorkspace::CreateDataset(DatasetType type, std::string_view name, int32_t parent,
                                           IJSONObject* definition) {
  // A feature dataset cannot lie in another dataset, and each other type needs a registered kind.
  if (type == DatasetType::FeatureDataset ? parent != 0 : !FindDatasetKind(type)) {
    Fail(E_DATASET_TYPE, Format("A dataset of the type %d cannot be made here.", type));
  }
  DatasetEntry entry;
  entry.name = name;
  entry.type = type;
  entry.parent = parent;
  ReadDefinition(definition, &entry);

  SchemaChange change(*this);
  change.Start();
  change.EnsureCatalogue();
  change.CheckNewName(name);
  entry.reference = change.ReferenceOfMember(parent, entry.reference);
  const int32_t id = change.AddDataset(entry);
  change.Commit();
  return change.Open<IDataset>(id);
}

}  // namespace kelvo
