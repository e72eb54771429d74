/*
 * Passes changes of a table's rows on to the datasets that control it, through the functions of
 * their kinds. Observe reports one change; ObserveAround and ShowAgain read the rows themselves
 * and report through it, while Receive hands over whole sets of ids. The last two functions tell
 * which tables hold findings and where edits leave marks.
 */
#include "geodatabase/store/observers.h"

#include <algorithm>

#include "geodatabase/controllers.h"
#include "geodatabase/store/row_writer.h"
#include "geodatabase/validation.h"

namespace kelvo {
namespace {

using Sighting = std::optional<RowValues>;

Sighting Look(ITable& table, int64_t id) { return FindRow(table, RowLayout::Of(table.Entry()), id); }
const Cell* CellsOf(const Sighting& row) { return row ? row->Cells() : nullptr; }

template <class Work>
void ForEachController(ITable& table, const Work& work) {
  // The entry is held during the loop, but each controller is looked up in the present catalogue,
  // since the work may change it. One that is gone or of an unknown kind is passed over.
  const DatasetEntryPtr entry = table.Entry();
  for (const int32_t id : entry->controllers) {
    const DatasetEntryPtr controller = table.GetStore().GetCatalogue()->Find(id);
    const DatasetKind* kind = controller ? FindDatasetKind(controller->type) : nullptr;
    if (kind) work(*kind, id);
  }
}

}  // namespace

void Observe(ITable& table, const RowChange& change) {
  ForEachController(table, [&](const DatasetKind& kind, int32_t id) {
    if (kind.observe) kind.observe(&table.Owner(), id, change);
  });
}

std::vector<Guid> Receive(ITable& table, const IdSet& ids, const IdSet& added, ITable* known) {
  std::vector<Guid> gone;
  if (ids.IsEmpty()) return gone;
  ForEachController(table, [&](const DatasetKind& kind, int32_t id) {
    if (!kind.receive) return;
    std::ranges::copy(kind.receive(&table.Owner(), id, known ? known : &table, ids, added), std::back_inserter(gone));
  });
  return gone;
}

void ObserveAround(ITable& table, const IdSet& ids, const Work<void()>& change) {
  std::map<int64_t, Sighting> before;
  // Without controllers nothing is read and the change simply runs.
  if (!table.Entry()->controllers.empty()) {
    for (const int64_t id : ids) before[id] = Look(table, id);
  }
  change();
  for (const auto& [id, old] : before) {
    const Sighting now = Look(table, id);
    // Null cells stand for a missing row: null before means it was added, null after that it was
    // deleted. An id without a row on both sides is not reported.
    if (old || now) Observe(table, {&table, id, CellsOf(old), CellsOf(now)});
  }
}

void ShowAgain(ITable& table, const IdSet& ids) {
  const ComPtr<ITable> inDefault = table.GetStore().At({})->OpenTable(table.Id());
  const int shape = table.Info()->shape;
  for (const int64_t id : ids) {
    const Sighting mine = Look(table, id);
    Sighting theirs = Look(*inDefault, id);
    // The default version's row is left out when its shape is the same or the table has no shape
    // field. If the version moved a row from one place to another, both are shown, so that both
    // places are noticed.
    if (mine && theirs && (shape < 0 || (*mine)[shape].View() == (*theirs)[shape].View())) theirs.reset();
    for (const Cell* cells : {CellsOf(mine), CellsOf(theirs)}) {
      if (cells) Observe(table, {&table, id, cells, cells});
    }
  }
}

bool HoldsFindings(const Catalogue& catalogue, const DatasetEntry& entry) {
  if (ErrorTypeOfTable(entry.name)) return true;
  return std::ranges::any_of(entry.controllers, [&](int32_t id) {
    // Each controller of the entry must be in the catalogue, with a control that lists this class;
    // the chain relies on it.
    const ClassRole role = catalogue.Find(id)->control->FindClass(entry.id)->role;
    return role == ClassRole::DirtyAreas || role == ClassRole::DirtyObjects || IsErrorRole(role);
  });
}

std::vector<ComPtr<ITable>> OpenDirtyAreas(ITable& table) {
  std::vector<ComPtr<ITable>> areas;
  const DatasetEntryPtr entry = table.Entry();
  // Tables of findings get no dirty areas, or writing a mark would itself call for marks.
  if (HoldsFindings(*table.GetStore().GetCatalogue(), *entry)) return areas;
  for (int32_t id : entry->controllers) {
    const ControlPtr control = GetControl(&table.Owner(), id);
    const ControllerClass* dirty = control->Find(ClassRole::DirtyAreas);
    if (dirty) areas.push_back(table.Owner().OpenTable(dirty->classId));
  }
  return areas;
}

}  // namespace kelvo
