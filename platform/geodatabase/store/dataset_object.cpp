/*
 * Gives dataset objects their place in a workspace: identity, parent, reference, extent and
 * description, reported through HRESULTs. Entry is the hub, since it follows changes of the
 * catalogue and refreshes the cached pair of catalogue and entry that the other methods read.
 * S_FALSE stands for a valid question with nothing to return, such as a dataset without a parent.
 * Exceptions raised inside the guarded bodies do not cross the interface.
 */
#include "geodatabase/store/dataset_object.h"

#include <algorithm>

#include "geodatabase/schema/schema.h"
#include "geodatabase/store/class_edits.h"
#include "geometry/stored.h"

namespace kelvo {
namespace {

// What is recorded is DEFAULT's; a version adds the shapes that it has drawn itself.
HRESULT GetClassExtent(Workspace& workspace, const DatasetEntry& entry, Envelope* extent) {
  Store& store = workspace.GetStore();
  // Fills the extent first; what follows can only enlarge it.
  RETURN_IF_FAILED(store.Edits().GetExtent(entry, extent));
  const RowState& state = workspace.State();
  // The recorded extent stands as it is for DEFAULT, for past states and for classes without
  // versions.
  if (state.branch == 0 || state.IsPast() || !IsVersioned(entry.table->registration)) return S_OK;
  TableSource source;
  RETURN_IF_FAILED(store.History().GetSource(*entry.table, state, &source));
  if (source.imageBoxes.empty()) return S_OK;
  // The index rounds, so it only tells which shapes to look at.
  const Fields& fields = entry.table->fields;
  // An empty extent has no usable bounds, so this flag is bound as ?1 and makes the condition true
  // for every box. Otherwise a box counts only if it sticks out on some side: with y from 0 to 50,
  // one that ends at 51 is read.
  const bool isEmpty = extent->IsEmpty();
  CachedStatement own;
  RETURN_IF_FAILED(store.Prepare(Format("SELECT %s FROM %s WHERE %s IN (SELECT id FROM %s WHERE ?1 OR minx < ?2 OR "
                                        "miny < ?3 OR maxx > ?4 OR maxy > ?5)",
                                        QuoteName(fields[entry.table->shape].name), source.name,
                                        QuoteName(fields[entry.table->objectId].name), source.imageBoxes),
                                 &own, isEmpty, extent->xMin, extent->yMin, extent->xMax, extent->yMax));
  HRESULT stepped;
  // The loop ends on any result but S_OK, so the end of the rows and a failure are told apart only
  // after it.
  while ((stepped = own->Step()) == S_OK) {
    Envelope box;
    // A null or unreadable shape adds nothing and does not stop the others.
    if (!own->IsNull(0) && Succeeded(StoredEnvelope(own->Blob(0), &box))) extent->Union(box);
  }
  return Failed(stepped) ? stepped : S_OK;
}

}  // namespace

DatasetPlace::DatasetPlace(Workspace& workspace, DatasetEntryPtr entry, IDataset* object)
    : m_workspace(&workspace), m_entry(std::move(entry)), m_object(object), m_name(m_entry->name) {
  // The workspace lists open places by plain pointer; the destructor must remove this one before
  // its memory goes.
  workspace.m_open.push_back(this);
}

DatasetPlace::~DatasetPlace() { std::erase(m_workspace->m_open, this); }

// By name, since the id of an unregistered class changes when it is registered.
const DatasetEntryPtr& DatasetPlace::Entry() {
  const CataloguePtr& catalogue = m_workspace->GetStore().GetCatalogue();
  // While the store keeps the same catalogue, the cached entry is valid and no lookup is needed.
  if (catalogue == m_catalogue) return m_entry;
  m_catalogue = catalogue;
  // The very same entry object under the same id means that the change concerned other datasets.
  if (!m_deleted && catalogue->Find(m_entry->id) == m_entry) return m_entry;
  const DatasetEntryPtr found = catalogue->Find(m_name);
  // A name that is found again still has to fit in type and, where both sides have one, in GUID.
  // So a class dropped and created anew under its old name with another GUID counts as deleted
  // here.
  m_deleted = !found || found->type != m_entry->type || !EqualNoCase(found->name, m_name) ||
              (m_entry->guid != kNullGuid && found->guid != kNullGuid && found->guid != m_entry->guid);
  // The old entry is kept after a deletion, so the reference returned is usable in either case.
  if (!m_deleted) m_entry = found;
  return m_entry;
}

bool DatasetPlace::IsDeleted() {
  Entry();
  return m_deleted;
}

IWorkspace* DatasetPlace::OwnerInterface() const { return m_workspace; }
DatasetType DatasetPlace::Type() { return Entry()->type; }
int32_t DatasetPlace::Id() { return Entry()->id; }
const Guid& DatasetPlace::CatalogId() { return Entry()->guid; }

bool DatasetPlace::IsSame(IDataset* other) {
  ComPtr<IWorkspace> theirs;
  // The ids are compared before the workspace is fetched, which settles most cases cheaply. Equal
  // ids prove nothing across databases, so the files are compared too.
  if (!other || other->Id() != Entry()->id || Failed(other->GetWorkspace(theirs.Out()))) return false;
  const Workspace* workspace = Workspace::From(theirs);
  return workspace && workspace->GetStore().Options().file == m_workspace->GetStore().Options().file;
}

HRESULT DatasetPlace::GetParent(IFeatureDataset** parent) noexcept {
  return GuardedOut(parent, [&] {
    // The call to Entry comes first because the lookup relies on the catalogue that it refreshes.
    const DatasetEntryPtr entry = Entry()->parent > 0 ? m_catalogue->Find(m_entry->parent) : nullptr;
    if (!entry) return S_FALSE;
    ComPtr<IDataset> dataset;
    RETURN_IF_FAILED(m_workspace->Open(entry, &dataset));
    *parent = query<IFeatureDataset>(dataset).Detach();
    // The dataset was opened, but it does not offer the interface of a parent.
    return *parent ? S_OK : E_DATASET_TYPE;
  });
}

HRESULT DatasetPlace::GetSpatialReference(ISpatialReference** reference) noexcept {
  RETURN_IF_FAILED(Entry()->reference.CopyTo(reference));
  // The copy succeeds for a null reference as well; S_FALSE tells the caller so.
  return *reference ? S_OK : S_FALSE;
}

HRESULT DatasetPlace::GetExtent(Envelope* extent) noexcept {
  if (!extent) return E_POINTER;
  return Guarded([&] {
    const DatasetEntryPtr own = Entry();
    // A table without a shape field leaves *extent untouched.
    if (own->table) return own->table->shape < 0 ? S_FALSE : GetClassExtent(*m_workspace, *own, extent);
    // The members are gathered in a local envelope, so a failure in one of them leaves the
    // caller's unchanged.
    Envelope all{.reference = own->reference};
    for (const DatasetEntryPtr& member : m_catalogue->datasets) {
      const bool belongs =
          member->parent == own->id || std::count(member->controllers.begin(), member->controllers.end(), own->id);
      if (!belongs || !member->table || member->table->shape < 0) continue;
      Envelope box;
      RETURN_IF_FAILED(GetClassExtent(*m_workspace, *member, &box));
      // Brings the member into the dataset's reference before uniting, unless there is none or
      // nothing to project.
      if (all.reference && !box.IsEmpty()) box.Project(all.reference);
      all.Union(box);
    }
    if (!all.reference) return S_FALSE;
    *extent = all;
    return S_OK;
  });
}

HRESULT DatasetPlace::Describe(const DescribeOptions& options, IJSONObject* out) noexcept {
  if (!out) return E_POINTER;
  return Guarded([&] {
    // Copied, so that the entry outlives a change of the catalogue during the description; the
    // call also refreshes m_catalogue for the next line.
    const DatasetEntryPtr entry = Entry();
    schema::Describe(*m_catalogue, *entry, options, out);
  });
}

}  // namespace kelvo
