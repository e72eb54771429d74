#include "geodatabase/store/table_object.h"

#include <algorithm>

#include "com/error_info.h"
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

HRESULT SearchTable(Table& table, const QueryFilter& filter, SearchKind kind, ICursor** cursor) {
  SearchedClass searched;
  RETURN_IF_FAILED(searched.Init(table));
  return SearchRows(searched, filter, kind, cursor);
}

SearchKind KindOf(bool recycling) { return recycling ? SearchKind::Recycling : SearchKind::Private; }

}  // namespace

Table* Table::From(IUnknown* table) { return dynamic_cast<Table*>(table); }

Table::~Table() {
  std::erase_if(GetStore().Listeners(), [&](const Store::Listener& listener) { return listener.table == this; });
}

bool Table::Answers(const Guid& iid) {
  if (iid == IidOf<IEditedDataset>()) return Entry()->table->registration != Registration::NotVersioned;
  return iid != IidOf<IFeatureClass>() || Entry()->table->shape >= 0;
}

HRESULT Table::GetSource(TableSource* source) {
  if (m_place.IsDeleted()) return Refuse(E_NOT_FOUND, Format("%s has been deleted.", Name()));
  return GetStore().History().GetSource(*Entry()->table, Owner().State(), source);
}

HRESULT Table::GetWritePlan(std::shared_ptr<const WritePlan>* plan) {
  if (!m_writePlan || m_writePlan->entry != Entry() || m_place.IsDeleted()) {
    auto made = std::make_shared<WritePlan>();
    RETURN_IF_FAILED(MakeWritePlan(*this, made.get()));
    m_writePlan = std::move(made);
  }
  *plan = m_writePlan;
  return S_OK;
}

HRESULT Table::GetInserted(ICursor** rows) noexcept { return GetEditedRows(*this, Change::Insert, nullptr, rows); }

HRESULT Table::GetUpdated(ICursor** original, ICursor** current) noexcept {
  return GetEditedRows(*this, Change::Update, original, current);
}

HRESULT Table::GetDeleted(ICursor** rows) noexcept { return GetEditedRows(*this, Change::Delete, rows, nullptr); }

HRESULT Table::SearchIn(const TableSource& source, IQueryFilter* filter, bool recycling, ICursor** cursor) noexcept {
  return GuardedOut(cursor, [&] {
    return SearchRows({this, Entry(), source}, ValueOf(filter), KindOf(recycling), cursor);
  });
}

HRESULT Table::Search(IQueryFilter* filter, bool recycling, ICursor** cursor) noexcept {
  return GuardedOut(cursor, [&] { return SearchTable(*this, ValueOf(filter), KindOf(recycling), cursor); });
}

HRESULT Table::OpenForUpdate(IQueryFilter* filter, ICursor** cursor) noexcept {
  return GuardedOut(cursor, [&] { return SearchTable(*this, ValueOf(filter), SearchKind::Update, cursor); });
}

HRESULT Table::OpenInsert(bool buffered, IInsertCursor** cursor) noexcept {
  return GuardedOut(cursor, [&] { return OpenInsertCursor(*this, buffered, cursor); });
}

HRESULT Table::Count(IQueryFilter* filter, int64_t* count) noexcept {
  if (!count) return E_POINTER;
  return Guarded([&] {
    SearchedClass searched;
    RETURN_IF_FAILED(searched.Init(*this));
    return CountRows(searched, ValueOf(filter), count);
  });
}

HRESULT Table::Analyse(IQueryFilter* filter, const Analysis& what, ICursor** cursor) noexcept {
  return GuardedOut(cursor, [&] {
    SearchedClass searched;
    RETURN_IF_FAILED(searched.Init(*this));
    return AnalyseRows(searched, ValueOf(filter), what, cursor);
  });
}

HRESULT Table::DeleteRows(IQueryFilter* filter) noexcept {
  return Guarded([&] {
    if (!HasCriterion(ValueOf(filter))) return Refuse(E_INVALIDARG, "The filter does not say which rows to delete.");
    AtomicChange change(GetStore());
    RETURN_IF_FAILED(change.Start());
    SearchedClass searched;
    RETURN_IF_FAILED(searched.Init(*this));
    std::vector<int64_t> ids;
    RETURN_IF_FAILED(FindIds(searched, filter->Value(), &ids));
    for (int64_t id : ids) {
      // A row may have gone as the part of an earlier one.
      const HRESULT deleted = DeleteRow(*this, id);
      if (deleted != E_NO_SUCH_ROW) RETURN_IF_FAILED(deleted);
      if (deleted == E_NO_SUCH_ROW) ClearErrorInfo();
    }
    return change.Commit();
  });
}

HRESULT Table::GetRow(int64_t id, IRow** row) noexcept {
  return GuardedOut(row, [&] {
    const RowLayoutPtr layout = RowLayout::Of(Entry());
    RowValues values;
    RETURN_IF_FAILED(ReadRow(*this, layout, id, &values));
    const auto found = Make<Row>(*this, layout);
    found->Fill(values.Cells(), id);
    return found.CopyTo(row);
  });
}

HRESULT Table::GetRows(const IdSet& ids, ICursor** cursor) noexcept {
  return GuardedOut(cursor, [&] {
    QueryFilter filter;
    filter.ids = ids;
    return SearchTable(*this, filter, SearchKind::Private, cursor);
  });
}

HRESULT Table::CreateRow(IRow** row) noexcept {
  return GuardedOut(row, [&] {
    const auto made = Make<Row>(*this, RowLayout::Of(Entry()));
    RETURN_IF_FAILED(made->Reset(Entry()->table->defaultSubtype));
    return made.CopyTo(row);
  });
}

HRESULT Table::Estimate(int64_t* rows, Envelope* extent) noexcept {
  return Guarded([&] {
    if (rows) RETURN_IF_FAILED(GetStore().Edits().GetRowCount(*Entry(), rows));
    return extent ? GetStore().Edits().GetRecordedExtent(*Entry(), extent) : S_OK;
  });
}

HRESULT Table::GetLastEdit(Date* date) noexcept {
  if (!date) return E_POINTER;
  return Guarded([&] {
    Moment moment = 0;
    RETURN_IF_FAILED(GetStore().Edits().GetLastEdit(*Entry(), &moment));
    *date = moment > 0 ? ToDate(moment) : 0.0;
    return S_OK;
  });
}

HRESULT Table::ReserveIds(std::string_view session, int32_t wanted, int64_t* first, int64_t* count) noexcept {
  if (!first || !count) return E_POINTER;
  wanted = std::min(wanted, kMostReservedIds);
  RETURN_IF_FAILED(Guarded([&] { return kelvo::ReserveIds(*this, session, wanted, first); }));
  *count = wanted;
  return S_OK;
}

HRESULT Table::ReturnIds(std::string_view session, int64_t first) noexcept {
  return Guarded([&] { return kelvo::ReturnIds(*this, session, first); });
}

HRESULT Table::GetAttachments(IAttachments** attachments) noexcept {
  return GuardedOut(attachments, [&] { return schema::OpenAttachments(*GetStore().GetCatalogue(), this); });
}

HRESULT Table::Delete() noexcept {
  return Guarded([&] {
    if (!m_place.IsDeleted()) schema::DeleteDatasets(Owner(), {&Name(), 1}, false);
  });
}

HRESULT Table::Advise(ITableEvents* sink) noexcept {
  if (!sink) return E_POINTER;
  return Guarded([&] {
    Ignore(Unadvise(sink));
    GetStore().Listeners().push_back({this, sink});
    return S_OK;
  });
}

HRESULT Table::Unadvise(ITableEvents* sink) noexcept {
  const auto removed = std::erase_if(GetStore().Listeners(), [&](const Store::Listener& listener) {
    return listener.table == this && listener.sink.Get() == sink;
  });
  return removed > 0 ? S_OK : S_FALSE;
}

GeometryType Table::ShapeType() noexcept {
  const TableInfo& info = *Entry()->table;
  return info.shape < 0 ? GeometryType::None : info.fields[info.shape].geometryType;
}

HRESULT Restrict(Selection* selection, IQueryFilter* filter) {
  Table* table = selection ? Table::From(selection->table) : nullptr;
  if (!table) return E_POINTER;
  return Guarded([&] {
    SearchedClass searched;
    RETURN_IF_FAILED(searched.Init(*table));
    const TableInfo& info = searched.Info();
    std::vector<int64_t> ids(selection->ids.begin(), selection->ids.end());
    if (!selection->globalIds.empty()) {
      if (info.globalId < 0) return Refuse(E_NO_GLOBAL_ID, Format("%s has no global ids.", info.name));
      QueryFilter named;
      named.keyField = info.fields[info.globalId].name;
      named.keys = selection->globalIds;
      RETURN_IF_FAILED(FindIds(searched, named, &ids));
    }
    QueryFilter narrowed = ValueOf(filter);
    if (narrowed.ids) std::erase_if(ids, [&](int64_t id) { return !narrowed.ids->Contains(id); });
    narrowed.ids.emplace().AddAll(ids);
    ids.clear();
    RETURN_IF_FAILED(FindIds(searched, narrowed, &ids));
    selection->ids = {};
    selection->ids.AddAll(ids);
    selection->globalIds.clear();
    return S_OK;
  });
}

}  // namespace kelvo
