#include "com/error_info.h"
#include "geodatabase/history.h"
#include "geodatabase/schema/class_plan.h"
#include "geodatabase/schema/domains.h"
#include "geodatabase/schema/schema.h"
#include "geodatabase/schema/schema_change.h"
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

HRESULT UpdateHistory(Workspace& workspace, SchemaChange& change, const TableInfo& before, const TableInfo& plan) {
  if (plan.registration == before.registration) return change.GetStore().History().Register(plan.id, plan.registration);
  if (plan.registration == Registration::NotVersioned) {
    return Refuse(E_INVALIDARG, Format("The history of '%s' cannot be ended.", plan.name));
  }
  // Its attachments and relationship tables go along.
  RETURN_IF_FAILED(change.Publish());
  return MakeHistory(&workspace, plan.name, plan.registration);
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
  RETURN_IF_FAILED(change.Commit());
  return change.Open(id, table);
}

HRESULT ChangeClass(Workspace& workspace, ITable* table, const TableInfo& wanted) {
  if (!table) return E_POINTER;
  Table* own = Table::From(table);
  if (!own || &own->GetStore() != &workspace.GetStore()) {
    return Refuse(E_INVALIDARG, "The class belongs to another geodatabase.");
  }
  SchemaChange change(workspace);
  RETURN_IF_FAILED(change.Start());
  RETURN_IF_FAILED(change.EnsureCatalogue());
  const DatasetEntryPtr present = change.Find(table->Name());
  if (!present || !present->table) return Refuse(E_NOT_FOUND, Format("There is no class '%s'.", table->Name()));

  TableInfo plan;
  RETURN_IF_FAILED(PlanClass(wanted, present.get(), &plan));
  ComPtr<ISpatialReference> reference = present->reference;
  RETURN_IF_FAILED(change.CheckParent(plan.parent, &reference));
  plan.id = present->id;
  if (!present->table->registered) RETURN_IF_FAILED(RegisterClass(change, *present, &plan.id));
  std::vector<String> used;
  RETURN_IF_FAILED(ListUsedDomains(change.Connection(), &used));
  RETURN_IF_FAILED(ExtendRealTable(change.Connection(), *present, plan));
  RETURN_IF_FAILED(change.DescribeClass(present->tableName, plan, true));
  RETURN_IF_FAILED(DeleteDomainsGivenUp(change.Connection(), used));
  RETURN_IF_FAILED(UpdateHistory(workspace, change, *present->table, plan));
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
