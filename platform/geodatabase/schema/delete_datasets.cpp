#include <algorithm>

#include "com/error_info.h"
#include "geodatabase/objects3d/layout.h"
#include "geodatabase/schema/catalogue_sql.h"
#include "geodatabase/schema/class_rows.h"
#include "geodatabase/schema/control_rows.h"
#include "geodatabase/schema/domains.h"
#include "geodatabase/schema/schema.h"
#include "geodatabase/schema/schema_change.h"
#include "geodatabase/schema/table_layout.h"

namespace kelvo::schema {
namespace {

using Doomed = std::map<int32_t, DatasetEntryPtr>;

// The dataset and all that cannot live without it.
void Collect(const Catalogue& catalogue, const DatasetEntryPtr& entry, Doomed* doomed) {
  if (!entry || !doomed->emplace(entry->id, entry).second) return;
  if (entry->table) {
    for (int32_t relationship : entry->table->relationships) Collect(catalogue, catalogue.Find(relationship), doomed);
  }
  if (entry->relationship && entry->relationship->attachment) {
    Collect(catalogue, catalogue.Find(entry->relationship->destination), doomed);
  }
  const objects3d::AssetTables files = objects3d::FindAssetTables(catalogue, *entry);
  for (const DatasetEntryPtr& table : {files.assets, files.maps}) Collect(catalogue, table, doomed);
  for (const DatasetEntryPtr& member : catalogue.datasets) {
    if (member->parent == entry->id) Collect(catalogue, member, doomed);
  }
}

HRESULT CheckControllers(const Catalogue& catalogue, const Doomed& doomed) {
  for (const auto& [id, entry] : doomed) {
    for (int32_t controller : entry->controllers) {
      if (doomed.contains(controller)) continue;
      return Refuse(E_IN_TOPOLOGY,
                    Format("The class '%s' is part of '%s'.", entry->name, catalogue.Find(controller)->name));
    }
  }
  return S_OK;
}

HRESULT DeleteDataset(Store& store, const DatasetEntry& entry) {
  const bool isRegistered = entry.guid != kNullGuid;
  if (entry.table && isRegistered) RETURN_IF_FAILED(store.History().Drop(entry.id));
  if (entry.table) RETURN_IF_FAILED(DropRealTable(store.Connection(), entry));
  return isRegistered ? DeleteCatalogueRows(store.Connection(), entry.id) : S_OK;
}

}  // namespace

HRESULT DeleteCatalogueRows(SqliteConnection& connection, int32_t id) {
  RETURN_IF_FAILED(DeleteClassRows(connection, id));
  for (const char* table : {"kelvo_relationship", "kelvo_class_state", "kelvo_reserved_ids"}) {
    RETURN_IF_FAILED(connection.Execute(Format("DELETE FROM %s WHERE dataset = ?", table), id));
  }
  RETURN_IF_FAILED(DeleteControl(connection, id));
  return connection.Execute("DELETE FROM kelvo_dataset WHERE id = ?", id);
}

HRESULT DeleteDatasets(Workspace& workspace, std::span<const String> names, bool ownDomains) {
  SchemaChange change(workspace);
  RETURN_IF_FAILED(change.Start());
  const CataloguePtr catalogue = workspace.GetStore().GetCatalogue();
  Doomed doomed;
  for (const String& name : names) Collect(*catalogue, catalogue->Find(name), &doomed);
  RETURN_IF_FAILED(CheckControllers(*catalogue, doomed));
  std::vector<String> used;
  if (ownDomains && catalogue->isOurs) RETURN_IF_FAILED(ListUsedDomains(change.Connection(), &used));
  for (const auto& [id, entry] : doomed) RETURN_IF_FAILED(DeleteDataset(workspace.GetStore(), *entry));
  RETURN_IF_FAILED(DeleteDomainsGivenUp(change.Connection(), used));
  return change.Commit();
}

}  // namespace kelvo::schema
