/*
 * Deletes datasets by name along with what depends on them. The whole set is collected first from
 * one snapshot of the catalogue and checked against the controllers, so a refusal comes before
 * anything is dropped. Then each dataset loses its history, table and catalogue rows, and domains
 * that fell out of use may follow.
 */
#include "geodatabase/schema/asset_tables.h"
#include "geodatabase/schema/class_rows.h"
#include "geodatabase/schema/control_rows.h"
#include "geodatabase/schema/domains.h"
#include "geodatabase/schema/key_triggers.h"
#include "geodatabase/schema/schema_change.h"
#include "geodatabase/schema/table_layout.h"

namespace kelvo {

using namespace schema;

namespace {

using Doomed = std::map<int32_t, DatasetEntryPtr>;

// The dataset and all that cannot live without it.
void Collect(const Catalogue& catalogue, const DatasetEntryPtr& entry, Doomed* doomed) {
  // An unknown name arrives as null and is passed over. An entry already collected ends the
  // recursion, which would otherwise run in circles between a class and its relationships.
  if (!entry || !doomed->emplace(entry->id, entry).second) return;
  if (entry->table) {
    for (int32_t relationship : entry->table->relationships) Collect(catalogue, catalogue.Find(relationship), doomed);
  }
  // Only a table of attachments goes with its relationship. Other related classes stay.
  if (entry->relationship && entry->relationship->attachment) {
    Collect(catalogue, catalogue.Find(entry->relationship->destination), doomed);
  }
  const objects3d::AssetTables files = objects3d::FindAssetTables(catalogue, *entry);
  for (const DatasetEntryPtr& table : {files.assets, files.maps}) Collect(catalogue, table, doomed);
  for (const DatasetEntryPtr& member : catalogue.datasets) {
    if (member->parent == entry->id) Collect(catalogue, member, doomed);
  }
}

void CheckControllers(const Catalogue& catalogue, const Doomed& doomed) {
  for (const auto& [id, entry] : doomed) {
    for (int32_t controller : entry->controllers) {
      // A controller that is deleted in the same call does not hold its classes back.
      if (doomed.contains(controller)) continue;
      Fail(E_IN_TOPOLOGY, Format("The class '%s' is part of '%s'.", entry->name, catalogue.Find(controller)->name));
    }
  }
}

void DeleteDataset(Store& store, const DatasetEntry& entry) {
  // A table outside the catalogue has a null guid, and so neither history nor rows to delete.
  const bool isRegistered = entry.guid != kNullGuid;
  if (entry.table && isRegistered) store.History().Drop(entry.id);
  if (entry.table) DropRealTable(store.Connection(), entry);
  if (isRegistered) DeleteCatalogueRows(store.Connection(), entry.id);
}

}  // namespace

void schema::DeleteCatalogueRows(SqliteConnection& connection, int32_t id) {
  DeleteClassRows(connection, id);
  for (const char* table : {"kelvo_relationship", "kelvo_class_state", "kelvo_reserved_ids"}) {
    connection.Execute(Format("DELETE FROM %s WHERE dataset = ?", table), id);
  }
  DropKeyTriggers(connection, id);
  DeleteControl(connection, id);
  connection.Execute("DELETE FROM kelvo_dataset WHERE id = ?", id);
}

void IWorkspace::DeleteDatasets(std::span<const String> names, bool ownDomains) {
  SchemaChange change(*this);
  change.Start();
  const CataloguePtr catalogue = GetStore().GetCatalogue();
  Doomed doomed;
  for (const String& name : names) Collect(*catalogue, catalogue->Find(name), &doomed);
  CheckControllers(*catalogue, doomed);
  std::vector<String> used;
  // Has to be read before the rows go. If left empty, no domain counts as given up.
  if (ownDomains && catalogue->isOurs) used = UsedDomains(change.Connection());
  for (const auto& [id, entry] : doomed) DeleteDataset(GetStore(), *entry);
  DeleteDomainsGivenUp(change.Connection(), used);
  change.Commit();
}

}  // namespace kelvo
