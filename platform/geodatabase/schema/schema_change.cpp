#include "geodatabase/schema/schema_change.h"

#include <algorithm>

#include "com/error_info.h"
#include "geodatabase/schema/catalogue_tables.h"
#include "geodatabase/schema/class_plan.h"
#include "geodatabase/schema/class_rows.h"
#include "geodatabase/schema/domains.h"
#include "geodatabase/schema/stored_reference.h"

namespace kelvo::schema {
namespace {

constexpr std::string_view kReservedPrefixes[] = {"gpkg_", "rtree_", "sqlite_", "kelvo_"};

std::optional<std::string_view> UnlessEmpty(std::string_view text) {
  return text.empty() ? std::nullopt : std::optional(text);
}

}  // namespace

bool IsValidName(std::string_view name) {
  const auto isForbidden = [](unsigned char letter) { return letter < ' ' || letter == '.'; };
  const auto beginsIt = [&](std::string_view prefix) { return StartsWithNoCase(name, prefix); };
  return !name.empty() && Trim(name) == name && IsUtf8(name) && std::none_of(name.begin(), name.end(), isForbidden) &&
         std::none_of(std::begin(kReservedPrefixes), std::end(kReservedPrefixes), beginsIt);
}

HRESULT SchemaChange::Start() {
  if (m_workspace.State().IsPast()) return Refuse(E_NO_PERMISSION, "A past moment cannot be changed.");
  GetStore().EndSearches();
  return m_change.Start();
}

HRESULT SchemaChange::EnsureCatalogue() {
  if (GetStore().GetCatalogue()->isOurs) return S_OK;
  RETURN_IF_FAILED(CreateCatalogueTables(Connection()));
  RETURN_IF_FAILED(GetStore().History().CreateTables());
  return GetStore().Refresh();
}

HRESULT SchemaChange::NoteChange() {
  if (!GetStore().GetCatalogue()->isOurs) return S_OK;
  GetStore().NoteSchemaChange();
  return RaiseCatalogueVersion(Connection());
}

HRESULT SchemaChange::Publish() {
  RETURN_IF_FAILED(NoteChange());
  return GetStore().Refresh();
}

HRESULT SchemaChange::PublishOnly(std::initializer_list<int32_t> changed) {
  RETURN_IF_FAILED(NoteChange());
  return GetStore().RefreshOnly({changed.begin(), changed.end()});
}

HRESULT SchemaChange::Commit() {
  RETURN_IF_FAILED(Publish());
  return m_change.Commit();
}

HRESULT SchemaChange::CommitOnly(std::initializer_list<int32_t> changed) {
  RETURN_IF_FAILED(PublishOnly(changed));
  return m_change.Commit();
}

HRESULT SchemaChange::CheckNewName(std::string_view name) const {
  if (!m_takesForeignNames && !IsValidName(name))
    return Refuse(E_INVALIDARG, Format("'%s' cannot be the name of a dataset.", name));
  int taken = 0;
  RETURN_IF_FAILED(
      Connection().QueryValue("SELECT 1 FROM sqlite_master WHERE name = ?1 COLLATE NOCASE "
                              "UNION ALL SELECT 1 FROM kelvo_dataset WHERE name = ?1 AND table_name IS NULL",
                              &taken, name));
  return taken || Find(name) ? Refuse(E_INVALIDARG, Format("The name '%s' is in use.", name)) : S_OK;
}

HRESULT SchemaChange::CheckParent(int32_t parent, ComPtr<ISpatialReference>* reference) const {
  if (parent == 0) return S_OK;
  const DatasetEntryPtr entry = Find(parent);
  if (!entry || entry->type != DatasetType::FeatureDataset) {
    return Refuse(E_INVALIDARG, Format("There is no feature dataset with the id %d.", parent));
  }
  if (!*reference) *reference = entry->reference;
  if (!entry->reference || SameReference(*reference, entry->reference)) return S_OK;
  return Refuse(E_INVALIDARG, Format("The members of '%s' must have its spatial reference.", entry->name));
}

// One whose table another program has dropped still has its rows in the catalogue, in case the table comes back.
HRESULT SchemaChange::ForgetDroppedClass(std::string_view name) const {
  int32_t id = 0;
  const HRESULT found = Connection().QueryValue("SELECT id FROM kelvo_dataset WHERE name = ?", &id, name);
  if (found != S_OK) return Failed(found) ? found : S_OK;
  RETURN_IF_FAILED(GetStore().History().Drop(id));
  return DeleteCatalogueRows(Connection(), id);
}

HRESULT SchemaChange::AddDataset(const DatasetEntry& entry, int32_t* id) {
  RETURN_IF_FAILED(ForgetDroppedClass(entry.name));
  const String reference = ReferenceText(entry.reference);
  RETURN_IF_FAILED(Connection().Execute(
      "INSERT INTO kelvo_dataset(guid, name, table_name, type, parent, spatial_reference, definition) "
      "VALUES(?, ?, ?, ?, ?, ?, ?)",
      GuidText(NewGuid()), entry.name, UnlessEmpty(entry.tableName), entry.type, entry.parent, UnlessEmpty(reference),
      UnlessEmpty(entry.definition)));
  *id = static_cast<int32_t>(Connection().LastInsertId());
  return S_OK;
}

HRESULT SchemaChange::AddClass(const TableInfo& wanted, ISpatialReference* reference, DatasetType type, int32_t* id,
                               SpatialIndex spatialIndex) {
  TableInfo plan;
  RETURN_IF_FAILED(CheckNewName(wanted.name));
  RETURN_IF_FAILED(PlanClass(wanted, nullptr, &plan));

  DatasetEntry entry;
  entry.name = entry.tableName = plan.name;
  entry.parent = plan.parent;
  const bool hasShapes = plan.shape >= 0;
  entry.type = type != DatasetType::AnyDataset ? type : hasShapes ? DatasetType::FeatureClass : DatasetType::Table;
  ComPtr<ISpatialReference> place = hasShapes ? reference : nullptr;
  RETURN_IF_FAILED(CheckParent(plan.parent, &place));
  if (hasShapes) entry.reference = place ? place : UnknownReference();

  RETURN_IF_FAILED(AddDataset(entry, &plan.id));
  RETURN_IF_FAILED(CreateRealTable(Connection(), plan, entry.reference, spatialIndex));
  RETURN_IF_FAILED(DescribeClass(plan.name, plan, false));
  RETURN_IF_FAILED(Connection().Execute("INSERT INTO kelvo_class_state(dataset, row_count) VALUES(?, 0)", plan.id));
  *id = plan.id;
  return GetStore().History().Register(plan.id, plan.registration);
}

HRESULT SchemaChange::DescribeClass(std::string_view table, const TableInfo& plan, bool redefine) {
  std::map<String, DomainPtr, NoCaseLess> fixed;
  if (!redefine) fixed = GetStore().GetCatalogue()->domains;
  for (const DomainPtr& domain : DomainsOf(plan)) {
    const auto [known, isNew] = fixed.emplace(domain->name, domain);
    if (!isNew && !SameDomain(*known->second, *domain)) {
      return Refuse(E_INVALIDARG, Format("There is another domain named '%s'.", domain->name));
    }
    RETURN_IF_FAILED(WriteDomainRows(Connection(), *domain));
  }
  return WriteClassRows(Connection(), table, plan);
}

}  // namespace kelvo::schema
