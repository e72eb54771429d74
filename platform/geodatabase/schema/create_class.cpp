#include <functional>
#include <set>

#include "com/error_info.h"
#include "geodatabase/history.h"
#include "geodatabase/schema/class_plan.h"
#include "geodatabase/schema/domains.h"
#include "geodatabase/schema/schema.h"
#include "geodatabase/schema/schema_batch.h"
#include "geodatabase/schema/schema_change.h"
#include "geodatabase/schema/table_definition.h"
#include "geodatabase/schema/table_layout.h"
#include "geodatabase/store/table_object.h"
#include "geometry/encoding.h"
#include "json/document.h"
#include "json/vocabulary.h"

namespace kelvo::schema {
namespace {

// It gets the id that it had before the file had a catalogue, unless that is too late: layers are numbered by these.
HRESULT RegisterClass(SchemaChange& change, const DatasetEntry& entry, int32_t* id) {
  RETURN_IF_FAILED(change.Connection().Execute(R"(
      INSERT INTO sqlite_sequence SELECT 'kelvo_dataset', 0
        WHERE NOT EXISTS (SELECT 1 FROM sqlite_sequence WHERE name = 'kelvo_dataset'))"));
  RETURN_IF_FAILED(change.Connection().Execute(R"(
      UPDATE sqlite_sequence SET seq = max(seq, (SELECT rowid - 1 FROM gpkg_contents WHERE table_name = ?))
        WHERE name = 'kelvo_dataset')",
                                               entry.tableName));
  RETURN_IF_FAILED(change.AddDataset(entry, id));
  return change.Connection().Execute(
      "INSERT INTO kelvo_class_state(dataset, row_count) SELECT ?, count(*) FROM " + QuoteName(entry.tableName), *id);
}

// A class on its way through a change.
struct ChangedClass {
  DatasetEntryPtr present;
  TableInfo plan;
  std::vector<int32_t> histories;  // of the datasets that get theirs with it
};

HRESULT PlanChange(SchemaChange& change, const ClassChange& wanted, ChangedClass* changed) {
  if (!wanted.table) return E_POINTER;
  Table* own = Table::From(wanted.table);
  if (!own || &own->GetStore() != &change.GetStore()) {
    return Refuse(E_INVALIDARG, "The class belongs to another geodatabase.");
  }
  DatasetEntryPtr& present = changed->present;
  TableInfo& plan = changed->plan;
  present = change.Find(own->Name());
  if (!present || !present->table) return Refuse(E_NOT_FOUND, Format("There is no class '%s'.", own->Name()));
  RETURN_IF_FAILED(PlanClass(*wanted.wanted, present.get(), &plan));
  const Registration before = present->table->registration;
  if (plan.registration != before && plan.registration == Registration::NotVersioned) {
    return Refuse(E_INVALIDARG, Format("The history of '%s' cannot be ended.", plan.name));
  }
  ComPtr<ISpatialReference> reference = present->reference;
  RETURN_IF_FAILED(change.CheckParent(plan.parent, &reference));
  plan.id = present->id;
  return present->table->registered ? S_OK : RegisterClass(change, *present, &plan.id);
}

// A new history takes those of the attachments and relationship tables along.
HRESULT MakeHistoryTables(SchemaChange& change, ChangedClass* changed, std::set<int32_t>* begun) {
  HistoryStore& history = change.GetStore().History();
  const Registration wanted = changed->plan.registration;
  if (wanted == changed->present->table->registration) return S_OK;
  for (const int32_t id : history.WithDependents(*change.Find(changed->plan.id))) {
    if (!begun->insert(id).second) continue;
    RETURN_IF_FAILED(history.MakeTables(id, wanted));
    changed->histories.push_back(id);
  }
  return S_OK;
}

HRESULT UpdateHistory(SchemaChange& change, const ChangedClass& changed) {
  HistoryStore& history = change.GetStore().History();
  const Registration wanted = changed.plan.registration;
  if (wanted == changed.present->table->registration) return history.Register(changed.plan.id, wanted);
  for (const int32_t id : changed.histories) RETURN_IF_FAILED(history.Register(id, wanted));
  return S_OK;
}

HRESULT ReadDefinition(IJSONObject* definition, DatasetEntry* entry) {
  if (!definition) return S_OK;
  Variant reference;
  RETURN_IF_FAILED(definition->GetVariant(gSpatialReference, &reference));
  RETURN_IF_FAILED(ReadReference(reference, entry->reference.Out()));
  return entry->type == DatasetType::FeatureDataset ? S_OK : definition->ToText(&entry->definition);
}

}  // namespace

HRESULT CreateClass(Workspace& workspace, const TableInfo& wanted, ISpatialReference* reference, ITable** table) {
  SchemaChange change(workspace);
  RETURN_IF_FAILED(change.Start());
  RETURN_IF_FAILED(change.EnsureCatalogue());
  int32_t id = 0;
  RETURN_IF_FAILED(change.AddClass(wanted, reference, DatasetType::AnyDataset, &id));
  RETURN_IF_FAILED(change.CommitOnly({id}));
  return change.Open(id, table);
}

HRESULT ChangeClass(Workspace& workspace, ITable* table, const TableInfo& wanted) {
  size_t place = 0;
  const ClassChange change{table, &wanted};
  return ChangeClasses(workspace, {&change, 1}, &place);
}

// Step by step for all of them, since SQLite reads its whole schema after each step.
HRESULT ChangeClasses(Workspace& workspace, std::span<const ClassChange> changes, size_t* place) {
  SchemaChange change(workspace);
  RETURN_IF_FAILED(change.Start());
  RETURN_IF_FAILED(change.EnsureCatalogue());
  SqliteConnection& connection = change.Connection();
  SchemaBatch batch(connection);
  std::vector<ChangedClass> classes(changes.size());
  const auto forEach = [&](const std::function<HRESULT(ChangedClass&)>& step) {
    for (*place = 0; *place < classes.size(); ++*place) RETURN_IF_FAILED(step(classes[*place]));
    return batch.Flush();
  };
  std::vector<String> used;
  std::set<int32_t> begun;
  RETURN_IF_FAILED(forEach([&](ChangedClass& item) { return PlanChange(change, changes[*place], &item); }));
  RETURN_IF_FAILED(ListUsedDomains(connection, &used));
  RETURN_IF_FAILED(
      forEach([&](ChangedClass& item) { return AddMissingColumns(connection, *item.present, item.plan); }));
  RETURN_IF_FAILED(forEach([&](ChangedClass& item) { return FormIds(connection, *item.present, item.plan); }));
  RETURN_IF_FAILED(forEach([&](ChangedClass& item) {
    RETURN_IF_FAILED(AddMissingIndexes(connection, *item.present, item.plan));
    return change.DescribeClass(item.present->tableName, item.plan, true);
  }));
  StoredDefinitions definitions;
  RETURN_IF_FAILED(ReadDefinitions(connection, &definitions));
  RETURN_IF_FAILED(forEach([&](ChangedClass& item) {
    if (item.present->isView) return S_OK;
    return MendDefinition(connection, definitions, item.present->tableName, item.plan.fields);
  }));
  RETURN_IF_FAILED(DeleteDomainsGivenUp(connection, used));
  RETURN_IF_FAILED(change.Publish());
  RETURN_IF_FAILED(forEach([&](ChangedClass& item) { return MakeHistoryTables(change, &item, &begun); }));
  RETURN_IF_FAILED(forEach([&](ChangedClass& item) { return UpdateHistory(change, item); }));
  return change.Commit();
}

HRESULT CreateDataset(Workspace& workspace, DatasetType type, std::string_view name, int32_t parent,
                      IJSONObject* definition, IDataset** dataset) {
  if (type == DatasetType::FeatureDataset ? parent != 0 : !FindDatasetKind(type)) {
    return Refuse(E_DATASET_TYPE, Format("A dataset of the type %d cannot be made here.", type));
  }
  DatasetEntry entry;
  entry.name = name;
  entry.type = type;
  entry.parent = parent;
  RETURN_IF_FAILED(ReadDefinition(definition, &entry));

  SchemaChange change(workspace);
  RETURN_IF_FAILED(change.Start());
  RETURN_IF_FAILED(change.EnsureCatalogue());
  RETURN_IF_FAILED(change.CheckNewName(name));
  RETURN_IF_FAILED(change.CheckParent(parent, &entry.reference));
  int32_t id = 0;
  RETURN_IF_FAILED(change.AddDataset(entry, &id));
  RETURN_IF_FAILED(change.Commit());
  return change.Open(id, dataset);
}

}  // namespace kelvo::schema
