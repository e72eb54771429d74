/*
 * Carries out the calls on one table by handing them to the search, row and edit code, with the
 * connection's Store as the state they share. Searches differ only in the source and the kind of
 * cursor they pass to SearchRows, while DeleteRows looks up ids first and then deletes row by row
 * in one atomic change. What depends on the schema is read from Entry() at each call, and only the
 * write plan is kept between calls. Restrict stands apart: it narrows a selection to the rows that
 * a filter accepts too.
 */
#include "geodatabase/table.h"

#include "com/error_info.h"
#include "geodatabase/store/class_edits.h"
#include "geodatabase/store/row_checks.h"
#include "geodatabase/store/row_writer.h"
#include "geodatabase/store/search.h"
#include "geodatabase/store/store.h"
#include "geodatabase/store/write_plan.h"

namespace kelvo {
namespace {

SearchKind KindOf(bool recycling) { return recycling ? SearchKind::Recycling : SearchKind::Private; }

// Who deletes by a condition has named no row, and must learn which one is refused.
void DeleteFoundRow(ITable& table, int64_t id) {
  try {
    DeleteRow(table, id);
  } catch (const HResultError& refusal) {
    // Only a refusal whose error information bears kEditErrorId gets the object number in front;
    // anything else goes on unchanged. A refusal of row 17 with the text T becomes "Object 17: T"
    // under the same code.
    if (!refusal.info || refusal.info->iid != kEditErrorId) throw;
    FailRow(refusal.code, Format("Object %d: %s", id, refusal.text));
  }
}

}  // namespace

ITable::~ITable() {
  // The list belongs to the store and holds the table by its bare address, so an entry left behind
  // would point to freed memory.
  std::erase_if(GetStore().Listeners(), [&](const Store::Listener& listener) { return listener.table == this; });
}

TableSource ITable::GetSource() {
  if (IsDeleted()) Fail(E_NOT_FOUND, Format("%s has been deleted.", Name()));
  return GetStore().History().GetSource(*Entry()->table, Owner().State());
}

std::shared_ptr<const WritePlan> ITable::GetWritePlan() {
  // Compared by entry, so that a plan made for a former catalogue entry is not used for the
  // present one. Who still holds the old plan keeps it alive through the shared pointer.
  if (!m_writePlan || m_writePlan->entry != Entry() || IsDeleted()) m_writePlan = MakeWritePlan(*this);
  return m_writePlan;
}

TableInfoPtr ITable::Info() noexcept { return Entry()->table; }

ComPtr<ICursor> ITable::SearchIn(TableSource source, const QueryFilter& filter, bool recycling) {
  return SearchRows({*this, std::move(source)}, filter, KindOf(recycling));
}

ComPtr<ICursor> ITable::Search(const QueryFilter& filter, bool recycling) {
  return SearchRows(SearchedClass(*this), filter, KindOf(recycling));
}

ComPtr<ICursor> ITable::OpenForUpdate(const QueryFilter& filter) {
  return SearchRows(SearchedClass(*this), filter, SearchKind::Update);
}

void ITable::DeleteRows(const QueryFilter& filter) {
  if (!HasCriterion(filter)) Fail(E_INVALIDARG, "The filter does not say which rows to delete.");
  // If the tenth row is refused, the exception leaves through this object, which brings back the
  // nine deleted before it. Inside an open unit of work it undoes just its own savepoint.
  AtomicChange change(GetStore());
  change.Start();
  // A row may have gone as the part of an earlier one.
  for (const int64_t id : FindIds(SearchedClass(*this), filter)) DeleteFoundRow(*this, id);
  // Now, since the same unit of work may fill it again.
  GetStore().Edits().ForgetExtentOfEmpty(*Entry());
  // Comes after the extent is seen to, so that both the deletions and the extent stand or fall
  // together.
  change.Commit();
}

ComPtr<IRow> ITable::GetRow(int64_t id) {
  const RowLayoutPtr layout = RowLayout::Of(Entry());
  const std::optional<RowValues> values = FindRow(*this, layout, id);
  if (!values) FailMissingRow(*Entry()->table, id);
  const auto row = Make<IRow>(*this, layout);
  row->Fill(values->Cells(), id);
  return row;
}

ComPtr<ICursor> ITable::GetRows(const IdSet& ids) { return Search({.ids = ids}, false); }

ComPtr<IRow> ITable::CreateRow() {
  const auto row = Make<IRow>(*this, RowLayout::Of(Entry()));
  row->Reset(Entry()->table->defaultSubtype);
  return row;
}

int64_t ITable::EstimateCount() { return GetStore().Edits().GetRowCount(*Entry()); }

Envelope ITable::EstimateExtent() { return GetStore().Edits().GetRecordedExtent(*Entry()); }

Date ITable::GetLastEdit() {
  const Moment moment = GetStore().Edits().GetLastEdit(*Entry());
  return moment > 0 ? ToDate(moment) : 0.0;
}

void ITable::Delete() {
  if (!IsDeleted()) Owner().DeleteDatasets({&Name(), 1});
}

void ITable::Advise(ITableEvents* sink) {
  Unadvise(sink);
  GetStore().Listeners().push_back({this, sink});
}

void ITable::Unadvise(ITableEvents* sink) noexcept {
  std::erase_if(GetStore().Listeners(),
                [&](const Store::Listener& listener) { return listener.table == this && listener.sink.Get() == sink; });
}

// The shape is an index into the fields, negative if there is none: with -1 the table denies being
// a feature class, with 0 or more it does not.
bool IFeatureClass::Answers(const Guid& iid) { return iid != IidOf<IFeatureClass>() || Entry()->table->shape >= 0; }

GeometryType IFeatureClass::ShapeType() noexcept {
  const TableInfo& info = *Entry()->table;
  return info.shape < 0 ? GeometryType::None : info.fields[info.shape].geometryType;
}

// A view is never reported as lacking one, whatever its entry says.
bool IFeatureClass::LacksSpatialIndex() noexcept { return !Entry()->isView && Entry()->spatialIndex.empty(); }

void Restrict(Selection& selection, QueryFilter filter) {
  const SearchedClass searched(*selection.table);
  const TableInfo& info = searched.Info();
  std::vector<int64_t> ids(selection.ids.begin(), selection.ids.end());
  if (!selection.globalIds.empty()) {
    if (info.globalId < 0) Fail(E_NO_GLOBAL_ID, Format("%s has no global ids.", info.name));
    const auto named =
        FindIds(searched, {.keyField = info.fields[info.globalId].name, .keys = std::move(selection.globalIds)});
    ids.insert(ids.end(), named.begin(), named.end());
  }
  // Must come before the filter's own ids are replaced below. With 1, 2 and 7 selected and 2, 7
  // and 9 in the filter, 2 and 7 remain, and the last search tests them against the rest of the
  // filter.
  if (filter.ids) std::erase_if(ids, [&](int64_t id) { return !filter.ids->Contains(id); });
  filter.ids.emplace().AddAll(ids);
  selection.ids = {};
  selection.ids.AddAll(FindIds(searched, filter));
  selection.globalIds.clear();
}

}  // namespace kelvo
