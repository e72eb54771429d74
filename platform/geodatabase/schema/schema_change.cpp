/*
 * Carries one change of the schema from its start, through the rows and tables that it makes, to
 * its commit. Start comes first, and EnsureCatalogue before the steps, since these read and write
 * kelvo_dataset. A new class passes from the name check through its plan to its row in the
 * catalogue, whose id the later steps then use. Find answers from the store's catalogue, so a step
 * sees an earlier one's dataset there only after Publish or PublishOnly. Commit and CommitOnly
 * publish for themselves before they end the change.
 */
#include "geodatabase/schema/schema_change.h"

#include <algorithm>

#include "geodatabase/schema/catalogue_tables.h"
#include "geodatabase/schema/class_plan.h"
#include "geodatabase/schema/class_rows.h"
#include "geodatabase/schema/domains.h"
#include "geodatabase/schema/stored_reference.h"

namespace kelvo::schema {
namespace {

constexpr std::string_view kReservedPrefixes[] = {"gpkg_", "rtree_", "sqlite_", "kelvo_"};

// Makes an empty text NULL in the row. CheckNewName relies on it, as it finds datasets without a
// table by `table_name IS NULL`.
std::optional<std::string_view> UnlessEmpty(std::string_view text) {
  return text.empty() ? std::nullopt : std::optional(text);
}

}  // namespace

bool IsValidName(std::string_view name) {
  // The letter is taken as unsigned, since bytes of UTF-8 above 0x7F would be negative where char
  // is signed, and so less than the space. 'Straße' passes, but 'a.b' does not, nor ' a', which
  // Trim would shorten, nor 'RTree_x', whose prefix counts in either case.
  const auto isForbidden = [](unsigned char letter) { return letter < ' ' || letter == '.'; };
  const auto beginsIt = [&](std::string_view prefix) { return StartsWithNoCase(name, prefix); };
  return !name.empty() && Trim(name) == name && IsUtf8(name) && std::none_of(name.begin(), name.end(), isForbidden) &&
         std::none_of(std::begin(kReservedPrefixes), std::end(kReservedPrefixes), beginsIt);
}

void SchemaChange::Start() {
  if (m_workspace.State().IsPast()) Fail(E_NO_PERMISSION, "A past moment cannot be changed.");
  GetStore().EndSearches();
  m_change.Start();
}

void SchemaChange::EnsureCatalogue() {
  const CataloguePtr catalogue = GetStore().GetCatalogue();
  if (catalogue->keptIds) return;
  if (catalogue->isOurs) {
    // The last dataset stands for the highest id, which needs the list in rising order. An id that
    // is not above kLaterIds counts as 0.
    const int32_t highest = catalogue->datasets.empty() ? 0 : catalogue->datasets.back()->id;
    KeepIds(Connection(), highest > kLaterIds ? highest : 0);
  } else {
    CreateCatalogueTables(Connection());
    GetStore().History().CreateTables();
  }
  // NoteChange asks the store's catalogue whether it is ours, so without this the first change of
  // a foreign file would raise no version.
  GetStore().Refresh();
}

void SchemaChange::NoteChange() {
  if (!GetStore().GetCatalogue()->isOurs) return;
  GetStore().NoteSchemaChange();
  RaiseCatalogueVersion(Connection());
}

void SchemaChange::Publish() {
  NoteChange();
  GetStore().Refresh();
}

void SchemaChange::PublishOnly(std::initializer_list<int32_t> changed) {
  NoteChange();
  GetStore().RefreshOnly({changed.begin(), changed.end()});
}

void SchemaChange::Commit() {
  Publish();
  m_change.Commit();
}

void SchemaChange::CommitOnly(std::initializer_list<int32_t> changed) {
  PublishOnly(changed);
  m_change.Commit();
}

void SchemaChange::CheckNewName(std::string_view name) const {
  if (!m_takesForeignNames && !IsValidName(name))
    Fail(E_INVALIDARG, Format("'%s' cannot be the name of a dataset.", name));
  // The first half finds tables, indexes, triggers and views, the second datasets that have no
  // table by design. A class whose table was dropped matches neither half, and AddDataset clears
  // its old rows.
  const bool isTaken = QueryNumber(Connection(),
                                   "SELECT 1 FROM sqlite_master WHERE name = ?1 COLLATE NOCASE "
                                   "UNION ALL SELECT 1 FROM kelvo_dataset WHERE name = ?1 AND table_name IS NULL",
                                   name) != 0;
  if (isTaken || Find(name)) Fail(E_INVALIDARG, Format("The name '%s' is in use.", name));
}

ComPtr<ISpatialReference> SchemaChange::ReferenceOfMember(int32_t parent, ISpatialReference* wanted) const {
  if (parent == 0) return wanted;
  const DatasetEntryPtr entry = Find(parent);
  if (!entry || entry->type != DatasetType::FeatureDataset) {
    Fail(E_INVALIDARG, Format("There is no feature dataset with the id %d.", parent));
  }
  if (!wanted) return entry->reference;
  if (!entry->reference || SameReference(wanted, entry->reference)) return wanted;
  Fail(E_INVALIDARG, Format("The members of '%s' must have its spatial reference.", entry->name));
}

// One whose table another program has dropped still has its rows in the catalogue, in case the table comes back.
void SchemaChange::ForgetDroppedClass(std::string_view name) const {
  const auto id = Connection().QueryValue<int32_t>("SELECT id FROM kelvo_dataset WHERE name = ?", name);
  if (!id) return;
  GetStore().History().Drop(*id);
  DeleteCatalogueRows(Connection(), *id);
}

int32_t SchemaChange::AddDataset(const DatasetEntry& entry, std::optional<int32_t> id) {
  ForgetDroppedClass(entry.name);
  const String reference = ReferenceText(entry.reference);
  // Without an `id` NULL is bound and SQLite chooses one. What is returned is the rowid, so `id`
  // has to be the INTEGER PRIMARY KEY of kelvo_dataset.
  Connection().Execute(
      "INSERT INTO kelvo_dataset(id, guid, name, table_name, type, parent, spatial_reference, definition) "
      "VALUES(?, ?, ?, ?, ?, ?, ?, ?)",
      id, GuidText(NewGuid()), entry.name, UnlessEmpty(entry.tableName), entry.type, entry.parent,
      UnlessEmpty(reference), UnlessEmpty(entry.definition));
  return static_cast<int32_t>(Connection().LastInsertId());
}

int32_t SchemaChange::AddClass(const TableInfo& wanted, ISpatialReference* reference, DatasetType type,
                               const TableOptions& options) {
  CheckNewName(wanted.name);
  TableInfo plan = PlanClass(wanted, nullptr, options.findsMeasures);

  DatasetEntry entry;
  entry.name = entry.tableName = plan.name;
  entry.parent = plan.parent;
  const bool hasShapes = plan.shape >= 0;
  entry.type = type != DatasetType::AnyDataset ? type : hasShapes ? DatasetType::FeatureClass : DatasetType::Table;
  // Called for a table without shapes too, since this is also where a parent that is no feature
  // dataset is refused.
  const ComPtr<ISpatialReference> place = ReferenceOfMember(plan.parent, hasShapes ? reference : nullptr);
  if (hasShapes) entry.reference = place ? place : UnknownReference();

  plan.id = AddDataset(entry);
  CreateRealTable(Connection(), plan, entry.reference, options);
  DescribeClass(plan.name, plan, false);
  Connection().Execute("INSERT INTO kelvo_class_state(dataset, row_count) VALUES(?, 0)", plan.id);
  GetStore().History().Register(plan.id, plan.registration);
  return plan.id;
}

void SchemaChange::DescribeClass(std::string_view table, const TableInfo& plan, bool redefine) {
  Domains fixed;
  // With `redefine` the map begins empty, so stored domains raise no conflict. Two unlike domains
  // of one name within the plan still do, since the loop adds each to the map.
  if (!redefine) fixed = GetStore().GetCatalogue()->domains;
  for (const DomainPtr& domain : DomainsOf(plan)) {
    const auto [known, isNew] = fixed.emplace(domain->name, domain);
    if (!isNew && !SameDomain(*known->second, *domain)) {
      Fail(E_INVALIDARG, Format("There is another domain named '%s'.", domain->name));
    }
    WriteDomainRows(Connection(), *domain);
  }
  WriteClassRows(Connection(), table, plan);
}

}  // namespace kelvo::schema
