#include "geodatabase/store/cursors.h"

#include <sqlite3.h>

#include <deque>

#include "com/error_info.h"
#include "geodatabase/store/row_checks.h"
#include "geodatabase/store/row_object.h"
#include "geodatabase/store/row_writer.h"

namespace kelvo {
namespace {

class Cursor : public Object<ICursor> {
 public:
  Cursor(Table& table, RowQuery query)
      : m_table(&table), m_query(std::move(query)), m_reader(m_query.layout, m_query.dates) {}

  const Fields& GetFields() noexcept final { return m_query.layout->GetFields(); }
  const std::shared_ptr<const Projector>& GetProjector() noexcept final { return m_query.layout->projector; }

  HRESULT Step(const Cell** row, int64_t* id) noexcept final {
    if (!row) return E_POINTER;
    *row = nullptr;
    if (m_end != S_OK) return m_end;
    m_end = Guarded([&] { return Advance(row, &m_id); });
    if (m_end != S_OK) m_id = -1;
    if (id && m_end == S_OK) *id = m_id;
    return m_end;
  }

  HRESULT Blame(HRESULT result) noexcept final {
    if (result != E_INVALID_GEOMETRY) return result;
    return Guarded([&] { return RefuseStoredShape(m_query.layout->entry->name, m_id); });
  }

  HRESULT Next(IRow** row) noexcept final {
    if (!row) return E_POINTER;
    *row = nullptr;
    const Cell* cells = nullptr;
    if (const HRESULT stepped = Step(&cells, nullptr); stepped != S_OK) return stepped;
    return m_end = Guarded([&] {
             const ComPtr<Row> filled = RowToFill();
             filled->Fill(cells, m_id);
             return filled.CopyTo(row);
           });
  }

  HRESULT Update(IRow*) noexcept override { return RefuseChange(); }
  HRESULT Delete() noexcept override { return RefuseChange(); }

 protected:
  virtual HRESULT Advance(const Cell** row, int64_t* id) = 0;
  virtual ComPtr<Row> RowToFill() { return Make<Row>(*m_table, m_query.layout); }

  static HRESULT RefuseChange() { return Refuse(E_NOTIMPL, "The cursor was not opened for update."); }
  int64_t IdOf(SqliteStatement& statement, const Cell* cells) const {
    const int column = m_query.idColumn;
    if (column < 0) return -1;
    if (column < m_query.layout->Count()) return cells[column].IsNull() ? -1 : cells[column].i;
    return statement.IsNull(column) ? -1 : statement.Integer(column);
  }

  ComPtr<Table> m_table;
  RowQuery m_query;
  CellReader m_reader;
  int64_t m_id = -1;

 private:
  HRESULT m_end = S_OK;
};

class RunningCursor final : public Cursor, private RunningSearch {
 public:
  using Cursor::Cursor;
  ~RunningCursor() override { Delist(m_table->GetStore()); }

  HRESULT Start() {
    RETURN_IF_FAILED(m_query.sql.Prepare(m_table->GetStore(), &m_statement));
    Enlist(m_table->GetStore());
    return S_OK;
  }

 private:
  HRESULT Advance(const Cell** row, int64_t* id) override {
    if (!*m_statement) return Refuse(E_ABORT, "The search was ended by a unit of work.");
    const HRESULT stepped = m_query.sql.Step(*m_statement);
    if (stepped != S_OK) {
      Delist(m_table->GetStore());
      m_statement.GiveBack();
      return stepped;
    }
    *row = m_reader.Read(*m_statement);
    *id = IdOf(*m_statement, *row);
    return S_OK;
  }

  ComPtr<Row> RowToFill() override {
    if (!m_row) m_row = Cursor::RowToFill();
    return m_row;
  }

  // The caller may still hold the cells of the last step, whose bytes go with the statement.
  void Interrupt() noexcept override {
    Ignore(Guarded([&] {
      m_reader.Detach();
      return S_OK;
    }));
    m_statement.GiveBack();
  }

  CachedStatement m_statement;
  ComPtr<Row> m_row;
};

class CopiedCursor final : public Cursor {
 public:
  using Cursor::Cursor;

  HRESULT Start() {
    CachedStatement statement;
    RETURN_IF_FAILED(m_query.sql.Prepare(m_table->GetStore(), &statement));
    HRESULT stepped;
    while ((stepped = m_query.sql.Step(*statement)) == S_OK) {
      const Cell* cells = m_reader.Read(*statement);
      m_rows.emplace_back(m_query.layout->Count()).PutAll(cells);
    }
    return Failed(stepped) ? stepped : S_OK;
  }

 private:
  HRESULT Advance(const Cell** row, int64_t*) override {
    if (m_next == m_rows.size()) return S_FALSE;
    *row = m_rows[m_next++].Cells();
    return S_OK;
  }

  std::deque<RowValues> m_rows;
  size_t m_next = 0;
};

class IdCursor final : public Cursor {
 public:
  IdCursor(Table& table, RowQuery query, std::vector<int64_t> ids, bool forUpdate)
      : Cursor(table, std::move(query)), m_ids(std::move(ids)), m_forUpdate(forUpdate) {}

  HRESULT Update(IRow* row) noexcept override {
    if (!m_forUpdate) return RefuseChange();
    if (!row) return E_POINTER;
    Row* own = Row::From(row);
    if (!own || !own->BelongsTo(*m_table)) return Refuse(E_INVALIDARG, "The row is not one of this cursor's class.");
    return Guarded([&] { return own->StoreAs(own->Id() >= 0 ? own->Id() : m_id); });
  }

  HRESULT Delete() noexcept override {
    return m_forUpdate ? Guarded([&] { return DeleteRow(*m_table, m_id); }) : RefuseChange();
  }

 private:
  HRESULT Advance(const Cell** row, int64_t* id) override {
    if (m_next == m_ids.size()) return S_FALSE;
    CachedStatement statement;
    RETURN_IF_FAILED(m_query.sql.Prepare(m_table->GetStore(), &statement));
    while (m_next < m_ids.size()) {
      *id = m_ids[m_next++];
      statement->Reset();
      RETURN_IF_FAILED(statement->BindAt(sqlite3_bind_parameter_count(statement->Handle()), *id));
      const HRESULT stepped = statement->Step();
      RETURN_IF_FAILED(stepped);
      if (stepped == S_FALSE) continue;
      *row = m_reader.Read(*statement);
      m_reader.Detach();
      return S_OK;
    }
    return S_FALSE;
  }

  std::vector<int64_t> m_ids;
  size_t m_next = 0;
  bool m_forUpdate;
};

template <class Kind>
HRESULT Open(Table& table, RowQuery query, ICursor** cursor) {
  const auto opened = Make<Kind>(table, std::move(query));
  RETURN_IF_FAILED(opened->Start());
  return opened.CopyTo(cursor);
}

}  // namespace

HRESULT OpenRunningCursor(Table& table, RowQuery query, ICursor** cursor) {
  return Open<RunningCursor>(table, std::move(query), cursor);
}

HRESULT OpenCopiedCursor(Table& table, RowQuery query, ICursor** cursor) {
  return Open<CopiedCursor>(table, std::move(query), cursor);
}

HRESULT OpenIdCursor(Table& table, RowQuery query, std::vector<int64_t> ids, bool forUpdate, ICursor** cursor) {
  return Make<IdCursor>(table, std::move(query), std::move(ids), forUpdate).CopyTo(cursor);
}

}  // namespace kelvo
