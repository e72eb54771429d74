/*
 * Delivers the rows of a SELECT one by one in three ways: from a statement that stays open, from a
 * copy made at the start, or by a fresh lookup for each id. The shared base class keeps the id of
 * the current row, the end and the first failure, and asks the derived class for the next cells
 * through Advance. A running search enlists with the store, so that a unit of work can take its
 * statement away in the middle. Changes go through the id list alone, and only if it was opened
 * for update.
 */
#include "geodatabase/store/cursors.h"

#include <sqlite3.h>

#include <deque>
#include <exception>

#include "geodatabase/store/row_checks.h"
#include "geodatabase/store/row_writer.h"
#include "geodatabase/store/store.h"
#include "geodatabase/table.h"

namespace kelvo {
namespace {

class Cursor : public Object<ICursor> {
 public:
  // The reader is built from m_query, not from the parameter, which has been moved from by then;
  // m_query must therefore stay declared before m_reader.
  Cursor(ITable& table, RowQuery query)
      : m_table(&table), m_query(std::move(query)), m_reader(m_query.layout, m_query.dates) {}

  const Fields& GetFields() noexcept final { return m_query.layout->GetFields(); }
  const std::shared_ptr<const Projector>& GetProjector() noexcept final { return m_query.layout->projector; }

  // Neither the end nor a failure is passed twice: later calls return null or throw the same
  // exception again without reaching Advance. At the end *id keeps the caller's value.
  const Cell* Next(int64_t* id) final {
    if (m_failure) std::rethrow_exception(m_failure);
    if (m_isOver) return nullptr;
    const Cell* cells = nullptr;
    try {
      cells = Advance(&m_id);
    } catch (...) {
      m_failure = std::current_exception();
      throw;
    }
    m_isOver = !cells;
    if (m_isOver) m_id = -1;
    if (id && cells) *id = m_id;
    return cells;
  }

  // Turns a complaint about a bad geometry into one that names the class and the row last read.
  // Other failures pass without effect.
  void Blame(const HResultError& failure) final {
    if (failure.code == E_INVALID_GEOMETRY) FailStoredShape(m_query.layout->entry->name, m_id);
  }

  ComPtr<IRow> NextRow() final {
    const Cell* cells = Next(nullptr);
    if (!cells) return nullptr;
    const ComPtr<IRow> filled = RowToFill();
    filled->Fill(cells, m_id);
    return filled;
  }

  void Update(IRow*) override { FailChange(); }
  void Delete() override { FailChange(); }

 protected:
  // Null at the end.
  virtual const Cell* Advance(int64_t* id) = 0;
  virtual ComPtr<IRow> RowToFill() { return Make<IRow>(*m_table, m_query.layout); }

  [[noreturn]] static void FailChange() { Fail(E_NOTIMPL, "The cursor was not opened for update."); }
  // The id may be a field of the layout or an extra column behind it. With 3 fields, column 1 is
  // taken from the cells already read, and column 3 from the statement.
  int64_t IdOf(SqliteStatement& statement, const Cell* cells) const {
    const int column = m_query.idColumn;
    if (column < 0) return -1;
    if (column < m_query.layout->Count()) return cells[column].IsNull() ? -1 : cells[column].i;
    return statement.IsNull(column) ? -1 : statement.Integer(column);
  }

  ComPtr<ITable> m_table;
  RowQuery m_query;
  CellReader m_reader;
  int64_t m_id = -1;

 private:
  bool m_isOver = false;
  std::exception_ptr m_failure;
};

class RunningCursor final : public Cursor, private RunningSearch {
 public:
  RunningCursor(ITable& table, RowQuery query) : Cursor(table, std::move(query)) {
    m_statement = m_query.sql.Prepare(table.GetStore());
    Enlist(table.GetStore());
  }
  ~RunningCursor() override { Delist(m_table->GetStore()); }

 private:
  const Cell* Advance(int64_t* id) override {
    // Only Interrupt can have emptied the statement here, since after End the base class does not
    // call Advance again.
    if (!*m_statement) Fail(E_ABORT, "The search was ended by a unit of work.");
    bool isThere = false;
    try {
      isThere = m_query.sql.Next(*m_statement);
    } catch (...) {
      End();
      throw;
    }
    if (!isThere) {
      End();
      return nullptr;
    }
    const Cell* cells = m_reader.Read(*m_statement);
    *id = IdOf(*m_statement, cells);
    return cells;
  }

  // The bytes of the last cells have gone with the step that found no further row: nobody may interrupt it any more.
  void End() noexcept {
    Delist(m_table->GetStore());
    m_statement.GiveBack();
  }

  // One row object serves the whole search, so a caller that keeps it sees it change with the next
  // NextRow.
  ComPtr<IRow> RowToFill() override {
    if (!m_row) m_row = Cursor::RowToFill();
    return m_row;
  }

  // The caller may still hold the cells of the last step, whose bytes go with the statement.
  void Interrupt() noexcept override {
    // Must come before the statement is given back. A failure to detach is dropped, as nothing may
    // be thrown from here.
    Ignore(Guarded([&] { m_reader.Detach(); }));
    m_statement.GiveBack();
  }

  CachedStatement m_statement;
  ComPtr<IRow> m_row;
};

class CopiedCursor final : public Cursor {
 public:
  CopiedCursor(ITable& table, RowQuery query) : Cursor(table, std::move(query)) {
    // The statement is local and is gone when the constructor ends, so later changes to the table
    // do not show in the rows. A failing read leaves no cursor at all.
    CachedStatement statement = m_query.sql.Prepare(table.GetStore());
    while (m_query.sql.Next(*statement)) {
      const Cell* cells = m_reader.Read(*statement);
      m_rows.emplace_back(m_query.layout->Count()).PutAll(cells);
    }
  }

 private:
  const Cell* Advance(int64_t*) override { return m_next == m_rows.size() ? nullptr : m_rows[m_next++].Cells(); }

  std::deque<RowValues> m_rows;
  size_t m_next = 0;
};

class IdCursor final : public Cursor {
 public:
  IdCursor(ITable& table, RowQuery query, std::vector<int64_t> ids, bool forUpdate)
      : Cursor(table, std::move(query)), m_ids(std::move(ids)), m_forUpdate(forUpdate) {}

  void Update(IRow* row) override {
    if (!m_forUpdate) FailChange();
    if (!row || !row->BelongsTo(*m_table)) Fail(E_INVALIDARG, "The row is not one of this cursor's class.");
    // A row without an id of its own is stored as the one the cursor stands on.
    row->StoreAs(row->Id() >= 0 ? row->Id() : m_id);
  }

  void Delete() override {
    if (!m_forUpdate) FailChange();
    if (!DeleteRow(*m_table, m_id)) FailMissingRow(*m_table->Info(), m_id);
  }

 private:
  const Cell* Advance(int64_t* id) override {
    // Spares preparing the statement once the list is used up.
    if (m_next == m_ids.size()) return nullptr;
    CachedStatement statement = m_query.sql.Prepare(m_table->GetStore());
    while (m_next < m_ids.size()) {
      *id = m_ids[m_next++];
      // SQLite refuses to bind to a statement that has been stepped and not reset, which is the
      // case after each id that was passed over.
      statement->Reset();
      // The count is also the number of the last parameter: with two from the filter, the id is
      // ?3.
      statement->BindAt(sqlite3_bind_parameter_count(statement->Handle()), *id);
      if (!statement->Next()) continue;
      const Cell* cells = m_reader.Read(*statement);
      // The statement goes at the return, and the cells have to outlive it. No read is left open
      // between two rows while the caller updates or deletes.
      m_reader.Detach();
      return cells;
    }
    return nullptr;
  }

  std::vector<int64_t> m_ids;
  size_t m_next = 0;
  bool m_forUpdate;
};

}  // namespace

ComPtr<ICursor> OpenRunningCursor(ITable& table, RowQuery query) {
  return Make<RunningCursor>(table, std::move(query));
}

ComPtr<ICursor> OpenCopiedCursor(ITable& table, RowQuery query) { return Make<CopiedCursor>(table, std::move(query)); }

ComPtr<ICursor> OpenIdCursor(ITable& table, RowQuery query, std::vector<int64_t> ids, bool forUpdate) {
  return Make<IdCursor>(table, std::move(query), std::move(ids), forUpdate);
}

}  // namespace kelvo
