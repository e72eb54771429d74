#include "geodatabase/store/workspace_object.h"

#include <algorithm>

#include "base/property_set.h"
#include "base/time.h"
#include "com/error_info.h"
#include "geodatabase/schema/schema.h"
#include "geodatabase/store/table_object.h"
#include "geodatabase/time_transformer.h"

namespace kelvo {
namespace {

// The kind of database whose estimates are at hand.

HRESULT RefuseType(const DatasetEntry& entry) {
  return Refuse(E_DATASET_TYPE, Format("The dataset '%s' is of another kind.", entry.name));
}

// A name that is not known may have come since the catalogue was read.
HRESULT FindEntry(Store& store, std::string_view name, DatasetEntryPtr* entry) {
  *entry = store.GetCatalogue()->Find(name);
  if (*entry) return S_OK;
  RETURN_IF_FAILED(store.Refresh());
  *entry = store.GetCatalogue()->Find(name);
  return *entry ? S_OK : Refuse(E_NOT_FOUND, Format("There is no dataset '%s'.", name));
}

}  // namespace

Workspace* Workspace::From(IUnknown* workspace) { return dynamic_cast<Workspace*>(workspace); }

Workspace::Workspace(std::shared_ptr<Store> store, const RowState& state) : m_store(std::move(store)), m_state(state) {
  m_store->m_workspaces[m_state] = this;
}

Workspace::~Workspace() { m_store->m_workspaces.erase(m_state); }

bool Workspace::Answers(const Guid& iid) {
  const bool asksForWork = std::count(std::begin(IUnitOfWork::kIids), std::end(IUnitOfWork::kIids), iid) > 0;
  return !asksForWork || (!m_store->IsReadOnly() && !m_state.IsPast());
}

HRESULT Workspace::Open(const DatasetEntryPtr& entry, ComPtr<IDataset>* dataset) {
  for (DatasetPlace* place : m_open) {
    if (place->Entry()->id != entry->id || place->IsDeleted()) continue;
    *dataset = place->Dataset();
    return S_OK;
  }
  if (entry->type != DatasetType::Table && entry->type != DatasetType::FeatureClass) {
    return Guarded([&] { *dataset = schema::MakeDataset(*this, entry); });
  }
  *dataset = Make<Table>(*this, entry);
  return S_OK;
}

HRESULT Workspace::OpenTable(int32_t id, ComPtr<Table>* table) {
  const DatasetEntryPtr entry = m_store->GetCatalogue()->Find(id);
  if (!entry) return Refuse(E_NOT_FOUND, Format("There is no dataset with the id %d.", id));
  ComPtr<IDataset> dataset;
  RETURN_IF_FAILED(Open(entry, &dataset));
  *table = Table::From(dataset);
  return *table ? S_OK : RefuseType(*entry);
}

template <class Interface>
HRESULT Workspace::OpenAs(std::string_view name, Interface** dataset) noexcept {
  return GuardedOut(dataset, [&] {
    DatasetEntryPtr entry;
    RETURN_IF_FAILED(FindEntry(*m_store, name, &entry));
    ComPtr<IDataset> opened;
    RETURN_IF_FAILED(Open(entry, &opened));
    *dataset = query<Interface>(opened).Detach();
    return *dataset ? S_OK : RefuseType(*entry);
  });
}

HRESULT Workspace::OpenTable(std::string_view name, ITable** table) noexcept { return OpenAs(name, table); }

HRESULT Workspace::OpenFeatureClass(std::string_view name, IFeatureClass** features) noexcept {
  return OpenAs(name, features);
}

HRESULT Workspace::OpenRelationshipClass(std::string_view name, IRelationshipClass** relationship) noexcept {
  return OpenAs(name, relationship);
}

HRESULT Workspace::OpenDataset(DatasetType type, std::string_view name, IDataset** dataset) noexcept {
  return GuardedOut(dataset, [&] {
    DatasetEntryPtr entry;
    RETURN_IF_FAILED(FindEntry(*m_store, name, &entry));
    if (type != DatasetType::AnyDataset && type != entry->type) return RefuseType(*entry);
    return OpenAs(name, dataset);
  });
}

HRESULT Workspace::FindDataset(const Guid& catalogId, IDataset** dataset) noexcept {
  return GuardedOut(dataset, [&] {
    const DatasetEntryPtr entry = catalogId == kNullGuid ? nullptr : m_store->GetCatalogue()->Find(catalogId);
    return entry ? OpenAs(entry->name, dataset) : Refuse(E_NOT_FOUND, Format("There is no dataset %s.", catalogId));
  });
}

HRESULT Workspace::GetDatasets(DatasetType type, std::vector<ComPtr<IDataset>>* datasets) noexcept {
  if (!datasets) return E_POINTER;
  datasets->clear();
  return Guarded([&] {
    const CataloguePtr catalogue = m_store->GetCatalogue();
    std::vector<ComPtr<IDataset>> found;
    for (const DatasetEntryPtr& entry : catalogue->datasets) {
      if (entry->parent > 0 || (type != DatasetType::AnyDataset && type != entry->type)) continue;
      RETURN_IF_FAILED(Open(entry, &found.emplace_back()));
    }
    *datasets = std::move(found);
    return S_OK;
  });
}

HRESULT Workspace::At(const RowState& state, IWorkspace** workspace) noexcept {
  return GuardedOut(workspace, [&] { return m_store->At(state).CopyTo(workspace); });
}

HRESULT Workspace::GetPath(String* path) noexcept {
  if (!path) return E_POINTER;
  return Guarded([&] {
    *path = m_store->Options().path;
    return S_OK;
  });
}

const Guid& Workspace::Factory() noexcept { return m_store->Options().factory; }

HRESULT Workspace::CreateDataset(DatasetType type, std::string_view name, int32_t parent, IJSONObject* definition,
                                 IDataset** dataset) noexcept {
  return GuardedOut(dataset, [&] { return schema::CreateDataset(*this, type, name, parent, definition); });
}

HRESULT Workspace::CreateClass(const TableInfo& wanted, ISpatialReference* reference, ITable** table) noexcept {
  return GuardedOut(table, [&] { return schema::CreateClass(*this, wanted, reference); });
}

HRESULT Workspace::ChangeClass(ITable* table, const TableInfo& wanted) noexcept {
  if (!table) return E_POINTER;
  return Guarded([&] { return schema::ChangeClass(*this, table, wanted); });
}

HRESULT Workspace::CreateRelationshipClass(std::string_view name, const RelationshipInfo& wanted,
                                           IRelationshipClass** made) noexcept {
  return GuardedOut(made, [&] { return schema::CreateRelationshipClass(*this, name, wanted); });
}

HRESULT Workspace::DeleteDatasets(std::span<const String> names, bool ownDomains) noexcept {
  return Guarded([&] { return schema::DeleteDatasets(*this, names, ownDomains); });
}

HRESULT Workspace::QueryContingentValues(std::span<const LayerClass> classes, std::string_view format,
                                         Variant* answer) noexcept {
  return GuardedOut(answer, [&] { return schema::QueryContingentValues(*m_store->GetCatalogue(), classes, format); });
}

HRESULT Workspace::FindDomain(std::string_view name, DomainPtr* domain) noexcept {
  if (!domain) return E_POINTER;
  const auto& domains = m_store->GetCatalogue()->domains;
  const auto found = domains.find(name);
  *domain = found == domains.end() ? nullptr : found->second;
  return *domain ? S_OK : Guarded([&] { return Refuse(E_NOT_FOUND, Format("There is no domain '%s'.", name)); });
}

bool Workspace::HasCatalogue() noexcept { return m_store->GetCatalogue()->isOurs; }

HRESULT Workspace::Refresh() noexcept {
  return Guarded([&] {
    RETURN_IF_FAILED(m_store->CheckInPlace());
    RETURN_IF_FAILED(m_store->Refresh());
    m_store->CatchUp();
    return S_OK;
  });
}

HRESULT Workspace::GetMoment(Moment* moment) noexcept {
  if (!moment) return E_POINTER;
  return Guarded([&] { return m_store->History().GetMoment(moment); });
}

HRESULT Workspace::Now(Date* utc, Date* local) noexcept {
  const Date now = kelvo::Now();
  if (utc) *utc = now;
  if (!local) return S_OK;
  ComPtr<ITimeReference> zone;
  RETURN_IF_FAILED(CreateTimeReference(m_store->GetCatalogue()->timeZone, zone.Out()));
  return zone->FromUtc(now, local);
}

HRESULT Workspace::Seal() noexcept {
  return Guarded([&] { return m_store->Seal(); });
}

HRESULT Workspace::Start() noexcept {
  RETURN_IF_FAILED(Guarded([&] { return m_store->StartUnit(); }));
  const HRESULT allowed = Guarded([&] { return m_store->History().CheckWrite(m_state); });
  if (Failed(allowed)) Ignore(Stop(false));
  return Failed(allowed) ? allowed : S_OK;
}

HRESULT Workspace::Stop(bool save) noexcept {
  return Guarded([&] { return m_store->StopUnit(save); });
}

HRESULT Workspace::StartOperation() noexcept {
  return Guarded([&] { return m_store->StartOperation(); });
}

HRESULT Workspace::StopOperation() noexcept {
  return Guarded([&] { return m_store->StopOperation(true); });
}

HRESULT Workspace::AbortOperation() noexcept {
  return Guarded([&] { return m_store->StopOperation(false); });
}

bool Workspace::IsOpen() noexcept { return m_store->InUnit(); }

String ZoneOfFile(IWorkspace* workspace) {
  const Workspace* own = Workspace::From(workspace);
  return own ? own->GetStore().GetCatalogue()->timeZone : "UTC";
}

}  // namespace kelvo
