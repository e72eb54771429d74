/*
 * Adds rows to a table one by one and, when buffered, gathers them in a transaction that the first
 * insert opens and Flush commits. A row of another table is first copied into a new row of this
 * one. The next insert after a Flush opens a new transaction.
 */
#include "geodatabase/store/row_writer.h"
#include "geodatabase/store/store.h"
#include "geodatabase/table.h"

namespace kelvo {
namespace {

class InsertCursor final : public Object<IInsertCursor> {
 public:
  InsertCursor(ITable& table, bool buffered) : m_table(&table), m_info(table.Info()), m_buffered(buffered) {}

  int64_t Insert(IRow* row) override { return Add(row, false); }
  void InsertWithId(IRow* row) override { Add(row, true); }
  const Fields& GetFields() noexcept override { return m_info->fields; }

  void Flush() override {
    // The member is emptied before the commit, so that a commit that fails leaves no buffer behind
    // to stop later inserts.
    if (const auto buffer = std::move(m_buffer)) buffer->Commit();
  }

 private:
  int64_t Add(IRow* row, bool keepId) {
    OpenBuffer();
    if (row->BelongsTo(*m_table)) return row->InsertCopy(keepId);
    const ComPtr<IRow> copy = m_table->CreateRow();
    copy->CopyFrom(row);
    if (keepId) {
      const int field = row->GetFields().FindType(FieldType::OID);
      copy->PutRaw(m_info->objectId, field >= 0 ? row->GetValue(field) : Variant(row->Id()));
    }
    return copy->InsertCopy(keepId);
  }

  void OpenBuffer() {
    Store& store = m_table->GetStore();
    // A unit that is open already takes the insert as it is. If a caller opened it, the cursor
    // makes no buffer and Flush does nothing.
    if (!m_buffered || store.InUnit()) return;
    if (m_buffer) Fail(E_ABORT, "The transaction of the buffered inserts was ended before they were flushed.");
    auto buffer = std::make_unique<AtomicChange>(store);
    buffer->Start();
    m_buffer = std::move(buffer);
  }

  ComPtr<ITable> m_table;
  TableInfoPtr m_info;
  bool m_buffered;
  std::unique_ptr<AtomicChange> m_buffer;
};

}  // namespace

ComPtr<IInsertCursor> ITable::OpenInsert(bool buffered) {
  if (GetStore().IsReadOnly()) Fail(E_NO_PERMISSION, "The geodatabase is read only.");
  GetWritePlan();
  return Make<InsertCursor>(*this, buffered);
}

}  // namespace kelvo
