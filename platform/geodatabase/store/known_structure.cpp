/*
 * Remembers the datasets of a workspace and tells later whether their structure differs. Learn
 * takes the picture, and HasChanged holds the present catalogue against it by name. Tables that
 * are in the making are not compared, so a table that is being replaced does not count as a
 * change.
 */
#include "geodatabase/known_structure.h"

#include <algorithm>

#include "geodatabase/controllers.h"
#include "geodatabase/store/store.h"
#include "geodatabase/workspace.h"

namespace kelvo {
namespace {

template <class T>
bool SameContent(const std::shared_ptr<const T>& a, const std::shared_ptr<const T>& b) {
  return a == b || (a && b && *a == *b);
}

bool IsSame(const DatasetEntry& a, const DatasetEntry& b) {
  return a.id == b.id && a.type == b.type && a.parent == b.parent && SameContent(a.table, b.table) &&
         SameReference(a.reference, b.reference) && TolerancesOf(a.reference) == TolerancesOf(b.reference) &&
         a.relationship == b.relationship && SameContent(a.control, b.control);
}

bool HasSameFields(const DatasetEntry& a, const DatasetEntry& b) {
  return !a.table || !b.table || a.table->fields == b.table->fields;
}

}  // namespace

void KnownStructure::Learn(IWorkspace& workspace) {
  const Store& store = workspace.GetStore();
  m_seen = store.GetCatalogue();
  m_wasWhole = !store.HasTablesInMaking();
  m_datasets.clear();
  for (const DatasetEntryPtr& entry : m_seen->datasets) {
    if (!store.IsInMaking(entry->id)) m_datasets.emplace(entry->name, entry);
  }
}

bool KnownStructure::HasChanged(IWorkspace& workspace) {
  const Store& store = workspace.GetStore();
  const CataloguePtr& present = store.GetCatalogue();
  // The same catalogue object is answer enough only if no table was in the making when it was last
  // seen; otherwise the comparison must run again.
  if (present == m_seen && m_wasWhole) return false;
  // Its relationships, and what controls it, go with a table and come back with it.
  const bool lacksTable =
      std::ranges::any_of(present->absent, [&](const auto& absent) { return store.IsInMaking(absent.second); });
  size_t found = 0;
  for (const DatasetEntryPtr& entry : present->datasets) {
    const auto known = m_datasets.find(entry->name);
    // Counted before tables in the making are skipped: of three known tables with one being
    // remade, three are found and none counts as deleted.
    found += known != m_datasets.end();
    if (store.IsInMaking(entry->id)) continue;
    if (known == m_datasets.end()) return true;
    if (!(lacksTable ? HasSameFields : IsSame)(*known->second, *entry)) return true;
  }
  if (found < m_datasets.size() && !lacksTable) return true;
  // The datasets stay as they were learned, so what was passed over while a table was missing is
  // still compared later.
  m_seen = present;
  m_wasWhole = !store.HasTablesInMaking();
  return false;
}

}  // namespace kelvo
