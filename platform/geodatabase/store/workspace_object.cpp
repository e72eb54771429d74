/*
 * Implements a workspace: one row state of a Store, with its datasets, its structure and its units
 * of work. Names are resolved by FindEntry and EntryOf against the store's catalogue, and Open
 * turns an entry into an object, reusing one that is open. Creating, changing and deleting
 * datasets is left to the schema functions, which get this workspace to work on. Start, Stop and
 * the operations go to the store, so workspaces on the same store share one open unit.
 */
#include "geodatabase/store/workspace_object.h"

#include <algorithm>

#include "geodatabase/schema/schema.h"
#include "geodatabase/store/table_object.h"
#include "geodatabase/time_transformer.h"

namespace kelvo {
namespace {

[[noreturn]] void FailType(const DatasetEntry& entry) {
  Fail(E_DATASET_TYPE, Format("The dataset '%s' is of another kind.", entry.name));
}

// A name that is not known may have come since the catalogue was read. Null when there is none.
DatasetEntryPtr FindEntry(Store& store, std::string_view name) {
  // A known name costs no reading. Only a miss leads to Refresh, after which the catalogue must be
  // fetched again, as it may be a new one.
  if (DatasetEntryPtr entry = store.GetCatalogue()->Find(name)) return entry;
  store.Refresh();
  return store.GetCatalogue()->Find(name);
}

DatasetEntryPtr EntryOf(Store& store, std::string_view name) {
  DatasetEntryPtr entry = FindEntry(store, name);
  if (!entry) Fail(E_NOT_FOUND, Format("There is no dataset '%s'.", name));
  return entry;
}

template <class Interface>
ComPtr<Interface> OpenAs(Workspace& workspace, std::string_view name) {
  const DatasetEntryPtr entry = EntryOf(workspace.GetStore(), name);
  // Whether the dataset has the wanted interface shows only on the opened object; a null from
  // query means another kind.
  ComPtr<Interface> dataset = query<Interface>(workspace.Open(entry));
  if (!dataset) FailType(*entry);
  return dataset;
}

}  // namespace

// Null for null, and for a workspace that some other class implements.
Workspace* Workspace::From(IUnknown* workspace) { return dynamic_cast<Workspace*>(workspace); }

Workspace::Workspace(std::shared_ptr<Store> store, const RowState& state) : m_store(std::move(store)), m_state(state) {
  // Registered by a bare pointer, which is valid just as long as this object. The destructor
  // erases by state and not by address, so a state may have one living workspace per store.
  m_store->m_workspaces[m_state] = this;
}

Workspace::~Workspace() { m_store->m_workspaces.erase(m_state); }

bool Workspace::Answers(const Guid& iid) {
  // True if the interface asked for is one of those that IUnitOfWork goes by. These are denied for
  // a read-only store and for a past state, so a caller learns from the query that it cannot edit.
  const bool asksForWork = std::count(std::begin(IUnitOfWork::kIids), std::end(IUnitOfWork::kIids), iid) > 0;
  return !asksForWork || (!m_store->IsReadOnly() && !m_state.IsPast());
}

ComPtr<IDataset> Workspace::Open(const DatasetEntryPtr& entry) {
  // m_open lists places, not datasets: the place knows the entry and whether it was deleted, and
  // hands out the object that callers hold. Sharing that object lets them see the same state. A
  // deleted one is skipped even if its id fits.
  for (DatasetPlace* place : m_open) {
    if (place->Entry()->id == entry->id && !place->IsDeleted()) return place->Dataset();
  }
  // Tables and feature classes are one class here, Table; the other types are told apart by
  // MakeDataset.
  if (entry->type == DatasetType::Table || entry->type == DatasetType::FeatureClass) return Make<Table>(*this, entry);
  return schema::MakeDataset(*this, entry);
}

ComPtr<Table> Workspace::OpenTable(int32_t id) {
  // No Refresh for an unknown id, unlike for an unknown name: it fails straight away.
  const DatasetEntryPtr entry = m_store->GetCatalogue()->Find(id);
  if (!entry) Fail(E_NOT_FOUND, Format("There is no dataset with the id %d.", id));
  // Works on the concrete class, so From gives null for a dataset that is not a Table, and the
  // kind is reported as wrong.
  ComPtr<Table> table = Table::From(Open(entry));
  if (!table) FailType(*entry);
  return table;
}

ComPtr<ITable> Workspace::OpenTable(std::string_view name) { return OpenAs<ITable>(*this, name); }

ComPtr<IRelationshipClass> Workspace::OpenRelationshipClass(std::string_view name) {
  return OpenAs<IRelationshipClass>(*this, name);
}

ComPtr<IDataset> Workspace::OpenDataset(DatasetType type, std::string_view name) {
  const DatasetEntryPtr entry = EntryOf(*m_store, name);
  // AnyDataset lets every type pass. Another type must match exactly: asking for a Table does not
  // find a FeatureClass.
  if (type != DatasetType::AnyDataset && type != entry->type) FailType(*entry);
  return Open(entry);
}

ComPtr<IDataset> Workspace::FindDataset(std::string_view name) {
  // A missing name gives null here, where OpenDataset would fail.
  const DatasetEntryPtr entry = FindEntry(*m_store, name);
  return entry ? Open(entry) : nullptr;
}

ComPtr<IDataset> Workspace::FindDataset(const Guid& catalogId) {
  // The null id is answered without a search, since it identifies nothing.
  const DatasetEntryPtr entry = catalogId == kNullGuid ? nullptr : m_store->GetCatalogue()->Find(catalogId);
  return entry ? Open(entry) : nullptr;
}

std::vector<ComPtr<IDataset>> Workspace::GetDatasets(DatasetType type) {
  const CataloguePtr catalogue = m_store->GetCatalogue();
  std::vector<ComPtr<IDataset>> found;
  for (const DatasetEntryPtr& entry : catalogue->datasets) {
    // Lists the top level only: a class inside a feature dataset has a parent above 0 and is
    // skipped even if its type fits.
    if (entry->parent > 0 || (type != DatasetType::AnyDataset && type != entry->type)) continue;
    found.push_back(Open(entry));
  }
  return found;
}

ComPtr<IWorkspace> Workspace::At(const RowState& state) { return m_store->At(state); }

const Guid& Workspace::Factory() noexcept { return m_store->Options().factory; }

ComPtr<IDataset> Workspace::CreateDataset(DatasetType type, std::string_view name, int32_t parent,
                                          IJSONObject* definition) {
  return schema::CreateDataset(*this, type, name, parent, definition);
}

ComPtr<ITable> Workspace::CreateClass(const TableInfo& wanted, ISpatialReference* reference) {
  return schema::CreateClass(*this, wanted, reference);
}

void Workspace::ChangeClass(ITable* table, const TableInfo& wanted) { schema::ChangeClass(*this, table, wanted); }

ComPtr<IRelationshipClass> Workspace::CreateRelationshipClass(std::string_view name, const RelationshipInfo& wanted) {
  return schema::CreateRelationshipClass(*this, name, wanted);
}

void Workspace::DeleteDatasets(std::span<const String> names, bool ownDomains) {
  schema::DeleteDatasets(*this, names, ownDomains);
}

Variant Workspace::QueryContingentValues(std::span<const LayerClass> classes, std::string_view format) {
  // Answered from the catalogue alone, without opening the classes.
  return schema::QueryContingentValues(*m_store->GetCatalogue(), classes, format);
}

DomainPtr Workspace::FindDomain(std::string_view name) {
  const auto& domains = m_store->GetCatalogue()->domains;
  const auto found = domains.find(name);
  return found == domains.end() ? nullptr : found->second;
}

bool Workspace::HasCatalogue() noexcept { return m_store->GetCatalogue()->isOurs; }

void Workspace::Refresh() {
  // The check comes before the reading, so that a failure there leaves the catalogue as it was.
  m_store->CheckInPlace();
  m_store->Refresh();
  m_store->CatchUp();
}

Moment Workspace::GetMoment() { return m_store->History().GetMoment(); }

void Workspace::Seal() { m_store->Seal(); }

void Workspace::Start() {
  m_store->StartUnit();
  try {
    // Needs the open unit: StartUnit has by then taken the lock and refreshed the store. On
    // refusal Stop(false) rolls back and frees the lock for other writers before the error goes
    // on.
    m_store->History().CheckWrite(m_state);
  } catch (...) {
    Stop(false);
    throw;
  }
}

// Saving may throw, but the unit is closed even then, so a caller need not stop it again.
void Workspace::Stop(bool save) { m_store->StopUnit(save); }

void Workspace::StartOperation() { m_store->StartOperation(); }

// Keeps the innermost open operation as part of the unit; it reaches the file for good when the
// unit is saved.
void Workspace::StopOperation() { m_store->StopOperation(true); }

// Undoes the innermost operation and the changes nested in it; the unit itself stays open.
void Workspace::AbortOperation() { m_store->StopOperation(false); }

bool Workspace::IsOpen() noexcept { return m_store->InUnit(); }

String ZoneOfFile(IWorkspace* workspace) {
  const Workspace* own = Workspace::From(workspace);
  // A workspace of another class has no Store to ask and gets UTC, as null does.
  return own ? own->GetStore().GetCatalogue()->timeZone : "UTC";
}

}  // namespace kelvo
