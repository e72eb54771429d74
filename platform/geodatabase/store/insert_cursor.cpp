#include "geodatabase/store/insert_cursor.h"

#include "com/error_info.h"
#include "geodatabase/store/row_object.h"
#include "geodatabase/store/write_plan.h"

namespace kelvo {
namespace {

class InsertCursor final : public Object<IInsertCursor> {
 public:
  InsertCursor(Table& table, bool buffered) : m_table(&table), m_info(table.Info()), m_buffered(buffered) {}

  HRESULT Insert(IRow* row, int64_t* id) noexcept override { return Add(row, false, id); }
  HRESULT InsertWithId(IRow* row) noexcept override { return Add(row, true, nullptr); }
  const Fields& GetFields() noexcept override { return m_info->fields; }

  HRESULT Flush() noexcept override {
    const HRESULT result = m_buffer ? Guarded([&] { return m_buffer->Commit(); }) : S_OK;
    m_buffer.reset();
    return result;
  }

 private:
  HRESULT Add(IRow* row, bool keepId, int64_t* id) noexcept {
    if (!row) return E_POINTER;
    return Guarded([&] {
      RETURN_IF_FAILED(OpenBuffer());
      Row* own = Row::From(row);
      if (own && own->BelongsTo(*m_table)) return own->InsertCopy(keepId, id);
      ComPtr<IRow> copy;
      RETURN_IF_FAILED(m_table->CreateRow(copy.Out()));
      RETURN_IF_FAILED(copy->CopyFrom(row));
      if (keepId) RETURN_IF_FAILED(CopyId(row, copy));
      return Row::From(copy)->InsertCopy(keepId, id);
    });
  }

  HRESULT OpenBuffer() {
    Store& store = m_table->GetStore();
    if (!m_buffered || store.InUnit()) return S_OK;
    if (m_buffer) return Refuse(E_ABORT, "The transaction of the buffered inserts was ended before they were flushed.");
    const HRESULT started = m_buffer.emplace(store).Start();
    if (Failed(started)) m_buffer.reset();
    return started;
  }

  static HRESULT CopyId(IRow* from, IRow* to) {
    Variant id = from->Id();
    const int field = from->GetFields().FindType(FieldType::OID);
    if (field >= 0) RETURN_IF_FAILED(from->GetValue(field, &id));
    return to->PutRaw(to->GetFields().FindType(FieldType::OID), id);
  }

  ComPtr<Table> m_table;
  TableInfoPtr m_info;
  bool m_buffered;
  std::optional<AtomicChange> m_buffer;
};

}  // namespace

HRESULT OpenInsertCursor(Table& table, bool buffered, IInsertCursor** cursor) {
  if (table.GetStore().IsReadOnly()) return Refuse(E_NO_PERMISSION, "The geodatabase is read only.");
  std::shared_ptr<const WritePlan> writable;
  RETURN_IF_FAILED(table.GetWritePlan(&writable));
  return Make<InsertCursor>(table, buffered).CopyTo(cursor);
}

}  // namespace kelvo
