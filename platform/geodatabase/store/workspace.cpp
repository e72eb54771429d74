/*
 * Shows the datasets of a Store as seen in one row state, and passes units of work and operations
 * on to that store. Lookups by name go through FindEntry, which reads the catalogue again before
 * it gives up; EntryOf makes a failure of a missing name, while FindDataset returns null. What is
 * found goes to Open, which gives back the object already in use or makes one of the fitting kind.
 * Workspaces of several states can share one store, and with it the open unit.
 */
#include "geodatabase/workspace.h"

#include <algorithm>

#include "geodatabase/dates.h"
#include "geodatabase/following.h"
#include "geodatabase/store/store.h"
#include "geodatabase/table.h"

namespace kelvo {
namespace {

[[noreturn]] void FailType(const DatasetEntry& entry) {
  Fail(E_DATASET_TYPE, Format("The dataset '%s' is of another kind.", entry.name));
}

// A name that is not known may have come since the catalogue was read. Null when there is none.
DatasetEntryPtr FindEntry(Store& store, std::string_view name) {
  // The catalogue is asked for anew after Refresh, since the one seen before may have been
  // replaced.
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
ComPtr<Interface> OpenAs(IWorkspace& workspace, const DatasetEntryPtr& entry) {
  ComPtr<Interface> dataset = query<Interface>(workspace.Open(entry));
  // The object is made before its kind is tested: query gives null when it lacks the wanted
  // interface.
  if (!dataset) FailType(*entry);
  return dataset;
}

}  // namespace

IWorkspace::IWorkspace(std::shared_ptr<Store> store, const RowState& state)
    : m_store(std::move(store)), m_state(state) {
  // The store keeps a bare pointer under the state, which the destructor has to take out again. So
  // no two workspaces of one state may live in a store at once: the first to go would remove the
  // other's entry.
  m_store->m_workspaces[m_state] = this;
}

IWorkspace::~IWorkspace() { m_store->m_workspaces.erase(m_state); }

// Units of work are offered only where writing is possible, in a writable store and a state that
// is not past. EditGuard relies on this: it gets null and refuses to start. Other interfaces are
// not held back here.
bool IWorkspace::Answers(const Guid& iid) {
  const bool asksForWork = std::count(std::begin(IUnitOfWork::kIids), std::end(IUnitOfWork::kIids), iid) > 0;
  return !asksForWork || (!m_store->IsReadOnly() && !m_state.IsPast());
}

ComPtr<IDataset> IWorkspace::Open(const DatasetEntryPtr& entry) {
  for (IDataset* open : m_open) {
    // Compared by id, so two lookups of a dataset share one object while it is open. A deleted
    // object is passed over and a new one made.
    if (open->Entry()->id == entry->id && !open->IsDeleted()) return open;
  }
  if (entry->type == DatasetType::Table || entry->type == DatasetType::FeatureClass) {
    return Make<IFeatureClass>(*this, entry);
  }
  // Asked before the remaining types: what counts is that the entry describes a relationship, not
  // its type.
  if (entry->relationship) return Make<IRelationshipClass>(*this, entry);
  if (entry->type == DatasetType::FeatureDataset) return Make<IFeatureDataset>(*this, entry);
  const DatasetKind* kind = FindDatasetKind(entry->type);
  // A kind may be known and still have no way to open it; both cases fail alike.
  if (!kind || !kind->open) {
    Fail(E_DATASET_TYPE, Format("The dataset '%s' is of a kind that this program does not know.", entry->name));
  }
  return kind->open(*this, entry);
}

ComPtr<ITable> IWorkspace::OpenTable(int32_t id) {
  // Unlike a name, an id is sought in the present catalogue alone, without a Refresh.
  const DatasetEntryPtr entry = m_store->GetCatalogue()->Find(id);
  if (!entry) Fail(E_NOT_FOUND, Format("There is no dataset with the id %d.", id));
  return OpenAs<ITable>(*this, entry);
}

ComPtr<ITable> IWorkspace::OpenTable(std::string_view name) { return OpenAs<ITable>(*this, EntryOf(*m_store, name)); }

ComPtr<IRelationshipClass> IWorkspace::OpenRelationshipClass(std::string_view name) {
  return OpenAs<IRelationshipClass>(*this, EntryOf(*m_store, name));
}

ComPtr<IDataset> IWorkspace::OpenDataset(DatasetType type, std::string_view name) {
  const DatasetEntryPtr entry = EntryOf(*m_store, name);
  // Tested on the entry, so that no object is made for a dataset of the wrong type.
  if (type != DatasetType::AnyDataset && type != entry->type) FailType(*entry);
  return Open(entry);
}

ComPtr<IDataset> IWorkspace::FindDataset(std::string_view name) {
  const DatasetEntryPtr entry = FindEntry(*m_store, name);
  return entry ? Open(entry) : nullptr;
}

ComPtr<IDataset> IWorkspace::FindDataset(const Guid& catalogId) {
  // The null id stands for no dataset and is not looked up, so that it cannot hit an entry that
  // has none.
  const DatasetEntryPtr entry = catalogId == kNullGuid ? nullptr : m_store->GetCatalogue()->Find(catalogId);
  return entry ? Open(entry) : nullptr;
}

std::vector<ComPtr<IDataset>> IWorkspace::GetDatasets(DatasetType type) {
  const CataloguePtr catalogue = m_store->GetCatalogue();
  std::vector<ComPtr<IDataset>> found;
  for (const DatasetEntryPtr& entry : catalogue->datasets) {
    // An entry with a parent lies inside another dataset and is left out, whatever type was asked
    // for.
    if (entry->parent > 0 || (type != DatasetType::AnyDataset && type != entry->type)) continue;
    found.push_back(Open(entry));
  }
  return found;
}

ComPtr<IWorkspace> IWorkspace::At(const RowState& state) { return m_store->At(state); }

const String& IWorkspace::GetPath() noexcept { return m_store->Options().path; }

const Guid& IWorkspace::Factory() noexcept { return m_store->Options().factory; }

DomainPtr IWorkspace::FindDomain(std::string_view name) {
  const auto& domains = m_store->GetCatalogue()->domains;
  const auto found = domains.find(name);
  return found == domains.end() ? nullptr : found->second;
}

bool IWorkspace::HasCatalogue() noexcept { return m_store->GetCatalogue()->isOurs; }

void IWorkspace::Refresh() {
  m_store->CheckInPlace();
  m_store->Refresh();
  m_store->ClaimOnlyWhatIs();
}

// A name listed as absent is checked under the id noted there, before the datasets proper are
// searched. A name in neither place passes without a check.
void IWorkspace::CheckIsWhole(std::string_view table) {
  const Catalogue& catalogue = *m_store->GetCatalogue();
  const auto absent = catalogue.absent.find(table);
  if (absent != catalogue.absent.end()) return m_store->CheckIsWhole(absent->second, table);
  if (const DatasetEntryPtr entry = catalogue.Find(table)) m_store->CheckIsWhole(entry->id, table);
}

String IWorkspace::GetStructureMark() {
  if (!m_store->IsCatalogueCurrent() || m_store->HasNews()) return "";
  const Catalogue& catalogue = *m_store->GetCatalogue();
  return Format("%d.%d.%d.%d", catalogue.schemaCookie, catalogue.version, catalogue.columnTables, catalogue.namedTypes);
}

Moment IWorkspace::GetMoment() { return m_store->History().GetMoment(); }

void IWorkspace::Seal() { m_store->Seal(); }

// The state is checked after the unit has begun, when the store has read its catalogue under the
// write lock. If it refuses, the unit is ended at once and the lock does not stay behind.
void IWorkspace::Start() {
  m_store->StartUnit();
  try {
    m_store->History().CheckWrite(m_state);
  } catch (...) {
    Stop(false);
    throw;
  }
}

// Without an open unit this does nothing, even when asked to save.
void IWorkspace::Stop(bool save) { m_store->StopUnit(save); }

void IWorkspace::StartOperation() { m_store->StartOperation(); }

void IWorkspace::StopOperation() { m_store->StopOperation(true); }

void IWorkspace::AbortOperation() { m_store->StopOperation(false); }

bool IWorkspace::IsOpen() noexcept { return m_store->InUnit(); }

void FollowOthers(IWorkspace* workspace, WorkWatch* watch) {
  Store& store = workspace->GetStore();
  store.CheckInPlace();
  store.Refresh();
  store.FollowOthers(watch);
}

// Covers the absent tables as well as the datasets, each under its own name for the message.
void CheckAllIsWhole(IWorkspace* workspace) {
  const Store& store = workspace->GetStore();
  const Catalogue& catalogue = *store.GetCatalogue();
  for (const auto& [name, dataset] : catalogue.absent) store.CheckIsWhole(dataset, name);
  for (const DatasetEntryPtr& entry : catalogue.datasets) store.CheckIsWhole(entry->id, entry->name);
}

// Without a workspace the zone is UTC.
String ZoneOfFile(IWorkspace* workspace) { return workspace ? workspace->GetStore().GetCatalogue()->timeZone : "UTC"; }

}  // namespace kelvo
