/*
 * Implements the table object that callers hold, on top of free functions for searching, counting,
 * analysing, editing and reserving ids. A call mostly wraps the table in a SearchedClass, or
 * passes its catalogue entry on, and lets those functions do the work on the Store that it shares
 * with other tables. Rows that it hands out are built from a layout of the current entry. Changes
 * of several rows run in an AtomicChange, and event sinks are kept in the Store's list under the
 * table's address until they are taken out.
 */
#include "geodatabase/store/table_object.h"

#include <algorithm>

#include "geodatabase/attachments.h"
#include "geodatabase/history/edit_log.h"
#include "geodatabase/schema/schema.h"
#include "geodatabase/store/class_edits.h"
#include "geodatabase/store/insert_cursor.h"
#include "geodatabase/store/object_ids.h"
#include "geodatabase/store/row_object.h"
#include "geodatabase/store/search.h"
#include "geodatabase/store/write_plan.h"

namespace kelvo {
namespace {

SearchKind KindOf(bool recycling) { return recycling ? SearchKind::Recycling : SearchKind::Private; }

}  // namespace

// Null for a null pointer and for an object of another class, so callers have to test the result.
Table* Table::From(IUnknown* table) { return dynamic_cast<Table*>(table); }

Table::~Table() {
  std::erase_if(GetStore().Listeners(), [&](const Store::Listener& listener) { return listener.table == this; });
}

bool Table::Answers(const Guid& iid) {
  // What the object answers to depends on the table's data, not on its class alone: edited rows
  // are offered only if it is registered as versioned in some way, and the feature class only if
  // it has a shape field. Every other interface is left to pass here.
  if (iid == IidOf<IEditedDataset>()) return Entry()->table->registration != Registration::NotVersioned;
  return iid != IidOf<IFeatureClass>() || Entry()->table->shape >= 0;
}

TableSource Table::GetSource() {
  if (m_place.IsDeleted()) Fail(E_NOT_FOUND, Format("%s has been deleted.", Name()));
  return GetStore().History().GetSource(*Entry()->table, Owner().State());
}

std::shared_ptr<const WritePlan> Table::GetWritePlan() {
  // The deleted case is asked separately, so that a plan kept from before the deletion is not
  // handed out again.
  if (!m_writePlan || m_writePlan->entry != Entry() || m_place.IsDeleted()) m_writePlan = MakeWritePlan(*this);
  return m_writePlan;
}

// An inserted row has no earlier form, so only the current side is of use; for deleted rows it is
// the original side, and an update needs both.
ComPtr<ICursor> Table::GetInserted() { return GetEditedRows(*this, Change::Insert).current; }

EditedRows Table::GetUpdated() { return GetEditedRows(*this, Change::Update); }

ComPtr<ICursor> Table::GetDeleted() { return GetEditedRows(*this, Change::Delete).original; }

ComPtr<ICursor> Table::SearchIn(TableSource source, const QueryFilter& filter, bool recycling) {
  // The caller chooses the source here, whereas Search leaves that to SearchedClass.
  return SearchRows({*this, std::move(source)}, filter, KindOf(recycling));
}

ComPtr<ICursor> Table::Search(const QueryFilter& filter, bool recycling) {
  return SearchRows(SearchedClass(*this), filter, KindOf(recycling));
}

ComPtr<ICursor> Table::OpenForUpdate(const QueryFilter& filter) {
  return SearchRows(SearchedClass(*this), filter, SearchKind::Update);
}

ComPtr<IInsertCursor> Table::OpenInsert(bool buffered) { return OpenInsertCursor(*this, buffered); }

int64_t Table::Count(const QueryFilter& filter) { return CountRows(SearchedClass(*this), filter); }

ComPtr<ICursor> Table::Analyse(const Analysis& what, const QueryFilter& filter) {
  return AnalyseRows(SearchedClass(*this), filter, what);
}

void Table::DeleteRows(const QueryFilter& filter) {
  // Refused before a unit of work starts, so a filter that was left empty cannot clear the table.
  if (!HasCriterion(filter)) Fail(E_INVALIDARG, "The filter does not say which rows to delete.");
  // Undone on every way out but Commit: a row that cannot be deleted brings back those that went
  // before it.
  AtomicChange change(GetStore());
  change.Start();
  // A row may have gone as the part of an earlier one.
  for (const int64_t id : FindIds(SearchedClass(*this), filter)) DeleteRow(*this, id);
  change.Commit();
}

ComPtr<IRow> Table::GetRow(int64_t id) {
  // The same layout is used to read the values and to make the row, so that the cells match the
  // fields they are put into.
  const RowLayoutPtr layout = RowLayout::Of(Entry());
  const std::optional<RowValues> values = FindRow(*this, layout, id);
  if (!values) FailMissingRow(*Entry()->table, id);
  const auto row = Make<Row>(*this, layout);
  row->Fill(values->Cells(), id);
  return row;
}

ComPtr<ICursor> Table::GetRows(const IdSet& ids) { return Search({.ids = ids}, false); }

ComPtr<IRow> Table::CreateRow() {
  const auto row = Make<Row>(*this, RowLayout::Of(Entry()));
  // A new row begins with the table's default subtype and, unlike one from GetRow, is given no id
  // here.
  row->Reset(Entry()->table->defaultSubtype);
  return row;
}

int64_t Table::EstimateCount() { return GetStore().Edits().GetRowCount(*Entry()); }

Envelope Table::EstimateExtent() { return GetStore().Edits().GetRecordedExtent(*Entry()); }

Date Table::GetLastEdit() {
  const Moment moment = GetStore().Edits().GetLastEdit(*Entry());
  // A moment of zero or less is not converted but given as the date 0.0.
  return moment > 0 ? ToDate(moment) : 0.0;
}

IdRange Table::ReserveIds(std::string_view session, int32_t wanted) {
  // A caller may get fewer ids than it asked for and has to go by the count in the returned range.
  wanted = std::min(wanted, kMostReservedIds);
  // Qualified, since the plain name would find this method instead of the free function.
  return {kelvo::ReserveIds(*this, session, wanted), wanted};
}

void Table::ReturnIds(std::string_view session, int64_t first) { kelvo::ReturnIds(*this, session, first); }

ComPtr<IAttachments> Table::GetAttachments() { return schema::OpenAttachments(*GetStore().GetCatalogue(), this); }

void Table::Delete() {
  // Deleting a second time does nothing and is no error.
  if (!m_place.IsDeleted()) schema::DeleteDatasets(Owner(), {&Name(), 1}, false);
}

void Table::Advise(ITableEvents* sink) {
  // Taking the sink out first keeps it listed once per table, so advising twice does not double
  // its events.
  Unadvise(sink);
  GetStore().Listeners().push_back({this, sink});
}

void Table::Unadvise(ITableEvents* sink) noexcept {
  std::erase_if(GetStore().Listeners(),
                [&](const Store::Listener& listener) { return listener.table == this && listener.sink.Get() == sink; });
}

GeometryType Table::ShapeType() noexcept {
  const TableInfo& info = *Entry()->table;
  return info.shape < 0 ? GeometryType::None : info.fields[info.shape].geometryType;
}

void Restrict(Selection& selection, QueryFilter filter) {
  Table* table = Table::From(selection.table);
  // A selection without a table, or with one of another class, ends here before anything in it is
  // changed.
  if (!table) Fail(E_POINTER);
  const SearchedClass searched(*table);
  const TableInfo& info = searched.Info();
  std::vector<int64_t> ids(selection.ids.begin(), selection.ids.end());
  if (!selection.globalIds.empty()) {
    if (info.globalId < 0) Fail(E_NO_GLOBAL_ID, Format("%s has no global ids.", info.name));
    // Global ids are turned into object ids first, so that both ways of naming a row go through
    // the same steps below. This lookup ignores the caller's filter, which is applied to all of
    // them at the end.
    const auto named =
        FindIds(searched, {.keyField = info.fields[info.globalId].name, .keys = std::move(selection.globalIds)});
    ids.insert(ids.end(), named.begin(), named.end());
  }
  if (filter.ids) std::erase_if(ids, [&](int64_t id) { return !filter.ids->Contains(id); });
  // The filter was passed by value, so replacing its ids leaves the caller's own as it was. If 3
  // and 5 are selected and a global id names 8, a filter without ids gets 3, 5 and 8.
  filter.ids.emplace().AddAll(ids);
  selection.ids = {};
  selection.ids.AddAll(FindIds(searched, filter));
  // From here on the selection names its rows by object id alone.
  selection.globalIds.clear();
}

}  // namespace kelvo
