#include "geodatabase/store/observers.h"

#include <algorithm>

#include "com/error_info.h"
#include "geodatabase/controllers.h"
#include "geodatabase/store/row_writer.h"
#include "geodatabase/validation.h"

namespace kelvo {
namespace {

// A row's values, if it is there.
struct Sighting {
  HRESULT Read(Table& table, int64_t id) {
    const HRESULT read = ReadRow(table, RowLayout::Of(table.Entry()), id, &values);
    isThere = read == S_OK;
    if (read != E_NO_SUCH_ROW) return read;
    ClearErrorInfo();
    return S_OK;
  }
  const Cell* Cells() const { return isThere ? values.Cells() : nullptr; }

  RowValues values;
  bool isThere = false;
};

}  // namespace

HRESULT Observe(Table& table, const RowChange& change) {
  const DatasetEntryPtr entry = table.Entry();
  for (int32_t id : entry->controllers) {
    const DatasetEntryPtr controller = table.GetStore().GetCatalogue()->Find(id);
    const DatasetKind* kind = controller ? FindDatasetKind(controller->type) : nullptr;
    if (kind && kind->observe) RETURN_IF_FAILED(kind->observe(&table.Owner(), id, change));
  }
  return S_OK;
}

HRESULT ObserveAround(Table& table, const IdSet& ids, const Work<void()>& change) {
  std::map<int64_t, Sighting> before;
  if (!table.Entry()->controllers.empty()) {
    for (const int64_t id : ids) RETURN_IF_FAILED(before[id].Read(table, id));
  }
  change();
  for (const auto& [id, old] : before) {
    Sighting now;
    RETURN_IF_FAILED(now.Read(table, id));
    if (old.isThere || now.isThere) RETURN_IF_FAILED(Observe(table, {&table, id, old.Cells(), now.Cells()}));
  }
  return S_OK;
}

HRESULT ShowAgain(Table& table, const IdSet& ids) {
  ComPtr<Table> inDefault;
  RETURN_IF_FAILED(table.GetStore().At({})->OpenTable(table.Id(), &inDefault));
  const int shape = table.Info()->shape;
  for (const int64_t id : ids) {
    Sighting mine, theirs;
    RETURN_IF_FAILED(mine.Read(table, id));
    RETURN_IF_FAILED(theirs.Read(*inDefault, id));
    if (mine.isThere && theirs.isThere)
      theirs.isThere = shape >= 0 && mine.values[shape].View() != theirs.values[shape].View();
    for (const Cell* cells : {mine.Cells(), theirs.Cells()}) {
      if (cells) RETURN_IF_FAILED(Observe(table, {&table, id, cells, cells}));
    }
  }
  return S_OK;
}

bool HoldsFindings(const Catalogue& catalogue, const DatasetEntry& entry) {
  if (ErrorTypeOfTable(entry.name)) return true;
  return std::ranges::any_of(entry.controllers, [&](int32_t id) {
    const ClassRole role = catalogue.Find(id)->control->FindClass(entry.id)->role;
    return role == ClassRole::DirtyAreas || role == ClassRole::DirtyObjects || IsErrorRole(role);
  });
}

HRESULT OpenDirtyAreas(Table& table, std::vector<ComPtr<ITable>>* areas) {
  const DatasetEntryPtr entry = table.Entry();
  if (HoldsFindings(*table.GetStore().GetCatalogue(), *entry)) return S_OK;
  for (int32_t id : entry->controllers) {
    const ControlPtr control = GetControl(&table.Owner(), id);
    const ControllerClass* dirty = control->Find(ClassRole::DirtyAreas);
    if (dirty) RETURN_IF_FAILED(OpenById(&table.Owner(), dirty->classId, areas->emplace_back().Out()));
  }
  return S_OK;
}

}  // namespace kelvo
