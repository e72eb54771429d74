/*
 * Keeps a dataset object in step with the catalogue and works out extents. Each object caches a
 * catalogue and its entry in it; Entry compares that with the store's current one and looks itself
 * up again after a change, so the other methods go through it first. The extent of a class starts
 * from the recorded one and, in a version, grows by the shapes that differ there. A dataset
 * without a table unites the extents of its members.
 */
#include "geodatabase/dataset.h"

#include <algorithm>

#include "geodatabase/store/class_edits.h"
#include "geodatabase/store/store.h"
#include "geometry/stored.h"

namespace kelvo {
namespace {

// Rows whose blob yields no envelope are passed over, so one such shape does not cost the whole
// extent.
void AddShapes(CachedStatement& shapes, Envelope* extent) {
  while (shapes->Next()) {
    if (const auto box = TryStoredEnvelope(shapes->Blob(0))) extent->Union(*box);
  }
}

// What is recorded is DEFAULT's; a version adds the shapes that it has drawn itself, and those that DEFAULT has moved
// or deleted since.
Envelope GetClassExtent(IWorkspace& workspace, const DatasetEntry& entry) {
  Store& store = workspace.GetStore();
  Envelope extent = store.Edits().GetExtent(entry);
  const RowState& state = workspace.State();
  // On DEFAULT, in a past state or for a class without versions the recorded extent is the answer,
  // and no shape is read.
  if (state.branch == 0 || state.IsPast() || !IsVersioned(entry.table->registration)) return extent;
  const TableSource source = store.History().GetSource(*entry.table, state);
  const Fields& fields = entry.table->fields;
  const String shape = QuoteName(fields[entry.table->shape].name);
  // Only boxes that reach beyond the extent can enlarge it: with x from 0 to 10, a box starting at
  // -2 is looked at, one from 3 to 7 within the y range is not. ?1 lets all through while the
  // extent is empty and has no bounds to compare with.
  if (!source.imageBoxes.empty()) {
    // The index rounds, so it only tells which shapes to look at.
    CachedStatement indexed = store.Prepare(
        Format("SELECT %s FROM %s WHERE %s IN (SELECT id FROM %s WHERE ?1 OR minx < ?2 OR miny < ?3 OR maxx > ?4 OR "
               "maxy > ?5)",
               shape, source.name, QuoteName(fields[entry.table->objectId].name), source.imageBoxes),
        extent.IsEmpty(), extent.xMin, extent.yMin, extent.xMax, extent.yMax);
    AddShapes(indexed, &extent);
  }
  // These are read without a box test, each one.
  CachedStatement others = store.Prepare(Format("SELECT %s FROM %s", shape, source.images));
  AddShapes(others, &extent);
  return extent;
}

}  // namespace

IDataset::IDataset(IWorkspace& workspace, DatasetEntryPtr entry)
    : m_workspace(&workspace), m_entry(std::move(entry)), m_name(m_entry->name) {
  // The list holds plain pointers, which is why the destructor has to take this one out again.
  workspace.m_open.push_back(this);
}

IDataset::~IDataset() { std::erase(m_workspace->m_open, this); }

// By name, since the id of an unregistered class may change when it is registered.
const DatasetEntryPtr& IDataset::Entry() {
  const CataloguePtr& catalogue = m_workspace->GetStore().GetCatalogue();
  // The same catalogue object means that nothing has changed, so repeated calls cost one
  // comparison.
  if (catalogue == m_catalogue) return m_entry;
  m_catalogue = catalogue;
  if (!m_deleted && catalogue->Find(m_entry->id) == m_entry) return m_entry;
  const DatasetEntryPtr found = catalogue->Find(m_name);
  // A class of the same name is another one if its type or its GUID differs. A null GUID on either
  // side proves nothing: a class that gets its GUID on registration stays the same object.
  m_deleted = !found || found->type != m_entry->type || !EqualNoCase(found->name, m_name) ||
              (m_entry->guid != kNullGuid && found->guid != kNullGuid && found->guid != m_entry->guid);
  // A deleted dataset keeps its last entry, so its type and id can still be asked for. A later
  // catalogue may bring it back.
  if (!m_deleted) m_entry = found;
  return m_entry;
}

bool IDataset::IsDeleted() {
  Entry();
  return m_deleted;
}

ComPtr<IWorkspace> IDataset::GetWorkspace() { return m_workspace; }
Store& IDataset::GetStore() const { return m_workspace->GetStore(); }
DatasetType IDataset::Type() noexcept { return Entry()->type; }
int32_t IDataset::Id() noexcept { return Entry()->id; }
const Guid& IDataset::CatalogId() noexcept { return Entry()->guid; }

bool IDataset::IsSame(IDataset* other) noexcept {
  // Ids are unique only within one database, hence the file; two workspaces on the same file give
  // the same dataset.
  return other && other->Id() == Id() && other->GetStore().Options().file == GetStore().Options().file;
}

ComPtr<IFeatureDataset> IDataset::GetParent() {
  // Entry has to run first, since it refreshes the m_catalogue and m_entry used after it.
  const DatasetEntryPtr entry = Entry()->parent > 0 ? m_catalogue->Find(m_entry->parent) : nullptr;
  return entry ? query<IFeatureDataset>(m_workspace->Open(entry)) : nullptr;
}

ComPtr<ISpatialReference> IDataset::GetSpatialReference() { return Entry()->reference; }

Envelope IDataset::GetExtent() {
  const DatasetEntryPtr own = Entry();
  if (own->table) return own->table->shape < 0 ? Envelope() : GetClassExtent(*m_workspace, *own);
  Envelope all{.reference = own->reference};
  for (const DatasetEntryPtr& member : m_catalogue->datasets) {
    // A member either lies in the dataset or names it among its controllers.
    const bool belongs =
        member->parent == own->id || std::count(member->controllers.begin(), member->controllers.end(), own->id);
    if (!belongs || !member->table || member->table->shape < 0) continue;
    Envelope box = GetClassExtent(*m_workspace, *member);
    // Boxes must share one reference before they are united; an empty one has no corners to
    // project.
    if (all.reference && !box.IsEmpty()) box.Project(all.reference);
    all.Union(box);
  }
  return all.reference ? all : Envelope();
}

std::vector<ComPtr<IDataset>> IFeatureDataset::GetMembers() {
  // The copy keeps this list alive while opening members, even if the store moves on to another
  // catalogue.
  const CataloguePtr catalogue = GetStore().GetCatalogue();
  std::vector<ComPtr<IDataset>> members;
  for (const DatasetEntryPtr& entry : catalogue->datasets) {
    if (entry->parent == Id()) members.push_back(Owner().Open(entry));
  }
  return members;
}

}  // namespace kelvo
