#include "geodatabase/store/row_writer.h"

#include "base/deadline.h"
#include "com/error_info.h"
#include "geodatabase/schema/catalogue_sql.h"
#include "geodatabase/store/dependent_rows.h"
#include "geodatabase/store/object_ids.h"
#include "geodatabase/store/row_checks.h"
#include "geodatabase/store/row_duties.h"
#include "geodatabase/store/row_object.h"
#include "geodatabase/store/sql_text.h"
#include "sql/conversions.h"

namespace kelvo {
namespace {

using Origin = RowEdit::Origin;

// Random, but for beginning a little above the last one of this thread. In random places of their indexes the ids of a
// bulk load would touch each page over and over.
Guid NextGlobalId() {
  thread_local uint64_t leading = 0;
  Guid id = NewGuid();
  leading = leading == 0 ? uint64_t{id.data1} << 16 | id.data2 : leading + 1 + id.data2;
  id.data1 = static_cast<uint32_t>(leading >> 16);
  id.data2 = static_cast<uint16_t>(leading);
  return id;
}

// What a listener hears once the change stands.
struct Notice {
  ComPtr<ITableEvents> sink;
  HRESULT (ITableEvents::*event)(IRow*) noexcept;
  ComPtr<Row> row;
};

// One change with all that follows from it.
class Edit {
 public:
  explicit Edit(Store& store) : m_change(store) {}

  HRESULT Start() { return m_change.Start(); }
  void Add(Notice notice) { m_notices.push_back(std::move(notice)); }

  HRESULT Commit() {
    RETURN_IF_FAILED(m_change.Commit());
    for (const Notice& notice : m_notices) Ignore((notice.sink.Get()->*notice.event)(notice.row));
    return S_OK;
  }

 private:
  AtomicChange m_change;
  std::vector<Notice> m_notices;
};

// Writes one row of one class, inside an edit.
class RowWriter {
 public:
  RowWriter(Table& table, Edit& edit) : m_table(table), m_store(table.GetStore()), m_edit(edit) {}

  HRESULT Insert(RowEdit* row, bool keepId, int64_t* id) {
    RETURN_IF_FAILED(Begin(row));
    const int globalId = Info().globalId;
    if (globalId >= 0 && !HasGiven(globalId)) row->Fill(globalId, Cell::OfText(GuidText(NextGlobalId())));
    RETURN_IF_FAILED(keepId ? KeepId() : NewId());
    if (Info().registered) RETURN_IF_FAILED(FillComputedDefaults());
    RETURN_IF_FAILED(CompleteRow(m_table, *m_plan, row, nullptr));
    RETURN_IF_FAILED(Info().registered ? Run(m_plan->insertAll, m_plan->layout->classFields) : InsertForeign());
    if (row->cells[Info().objectId].IsNull())
      row->Fill(Info().objectId, Cell::OfInt(m_store.Connection().LastInsertId()));
    *id = row->cells[Info().objectId].i;
    if (!Info().registered) RETURN_IF_FAILED(ReadBack(*id));
    return Finish({&m_table, *id, nullptr, row->cells.data()});
  }

  HRESULT Update(int64_t id, RowEdit* row) {
    RETURN_IF_FAILED(Begin(row));
    for (int fixed : {Info().objectId, m_plan->creator, m_plan->created}) {
      if (fixed >= 0) row->origins[fixed] = Origin::None;
    }
    if (Info().globalId >= 0 && !HasGiven(Info().globalId)) row->origins[Info().globalId] = Origin::None;
    RETURN_IF_FAILED(ReadStoredValues(id));
    RETURN_IF_FAILED(CompleteRow(m_table, *m_plan, row, row->stored.Cells()));
    std::vector<int> fields;
    String sql;
    for (int field : m_plan->layout->classFields) {
      if (row->origins[field] == Origin::None || field == Info().objectId) continue;
      sql += (fields.empty() ? " SET " : ", ") + QuoteName(Info().fields[field].name) + " = ?";
      fields.push_back(field);
    }
    if (fields.empty()) return S_OK;
    fields.push_back(Info().objectId);
    RETURN_IF_FAILED(Run("UPDATE " + m_plan->source.target + sql + " WHERE " + m_plan->idColumn + " = ?", fields));
    return Finish({&m_table, id, row->stored.Cells(), row->cells.data()});
  }

  HRESULT Delete(int64_t id, std::vector<RowAddress>* dependents) {
    RowEdit row(m_table.Entry());
    RETURN_IF_FAILED(Begin(&row));
    RETURN_IF_FAILED(ReadStoredValues(id));
    RETURN_IF_FAILED(RunRules(m_table, *m_plan, kOnDelete, &row));
    const int idField[] = {Info().objectId};
    RETURN_IF_FAILED(Run("DELETE FROM " + m_plan->source.target + " WHERE " + m_plan->idColumn + " = ?", idField));
    RETURN_IF_FAILED(AddDependentRows(m_table, row.stored.Cells(), dependents));
    return Finish({&m_table, id, row.stored.Cells(), nullptr});
  }

 private:
  const TableInfo& Info() const { return m_plan->Info(); }
  bool HasGiven(int field) const { return m_row->IsGiven(field) && !m_row->cells[field].IsNull(); }

  // A short statement is over before SQLite looks at the clock.
  HRESULT Begin(RowEdit* row) {
    RETURN_IF_FAILED(CheckDeadline());
    RETURN_IF_FAILED(m_table.GetWritePlan(&m_plan));
    m_row = row;
    row->MoveTo(m_plan->entry);
    return S_OK;
  }

  HRESULT ReadStoredValues(int64_t id) {
    RETURN_IF_FAILED(ReadRow(m_table, m_plan->layout, id, &m_row->stored));
    for (int field : m_plan->layout->classFields) {
      if (m_row->origins[field] == Origin::None) m_row->cells[field] = m_row->stored[field];
    }
    return S_OK;
  }

  HRESULT NewId() {
    int64_t id = 0;
    if (m_plan->drawsIds) RETURN_IF_FAILED(DrawIds(m_store, *m_plan->entry, 1, &id));
    m_row->Fill(Info().objectId, m_plan->drawsIds ? Cell::OfInt(id) : Cell());
    return S_OK;
  }

  HRESULT KeepId() {
    const Cell& id = m_row->cells[Info().objectId];
    if (id.kind != Cell::Int || id.i < 1 || id.i > kHighestObjectId) {
      return RefuseRow(E_FIELD_VALUE, Format("The field '%s' needs an id from 1 to %d.",
                                             Info().fields[Info().objectId].name, kHighestObjectId));
    }
    bool used = false;
    const std::string_view globalId = Info().globalId >= 0 ? m_row->cells[Info().globalId].View() : "";
    RETURN_IF_FAILED(m_store.History().IsIdOfOtherRow(Info(), id.i, globalId, &used));
    if (!used && m_plan->drawsIds) RETURN_IF_FAILED(HasRow(id.i, &used));
    if (used) return RefuseRow(E_FIELD_VALUE, Format("The object id %d is in use in %s.", id.i, Info().name));
    return m_plan->drawsIds ? RaiseSequence(m_store, *m_plan->entry, id.i) : S_OK;
  }

  // The view of a branch has no key that would refuse the id.
  HRESULT HasRow(int64_t id, bool* has) {
    const String sameId = " WHERE " + m_plan->idColumn + " = ?1";
    int64_t found = 0;
    RETURN_IF_FAILED(m_store.QueryInteger("SELECT 1 FROM " + QuoteName(m_plan->entry->tableName) + sameId +
                                              " UNION ALL SELECT 1 FROM " + m_plan->source.name + sameId,
                                          &found, id));
    *has = found != 0;
    return S_OK;
  }

  // Those of a table that another program made. The view of a branch would not compute them.
  HRESULT FillComputedDefaults() {
    for (const auto& [field, sql] : m_plan->entry->computedDefaults) {
      if (m_row->IsGiven(field) || !m_row->cells[field].IsNull()) continue;
      CachedStatement statement;
      RETURN_IF_FAILED(m_store.Prepare("SELECT " + sql, &statement));
      RETURN_IF_FAILED(statement->Step());
      const FieldType type = Info().fields[field].type;
      String memory;
      Cell cell;
      RETURN_IF_FAILED(VariantToCell(schema::ValueAt(*statement, 0, type), type, &memory, &cell));
      m_row->Fill(field, cell);
    }
    return S_OK;
  }

  // A foreign table may have defaults, computed columns and triggers of its own: they get their turn.
  HRESULT InsertForeign() {
    std::vector<int> fields;
    for (int field : m_plan->layout->classFields) {
      const bool hasValue = !m_row->cells[field].IsNull() && Info().fields[field].editable;
      if (field == Info().objectId || m_row->IsGiven(field) || hasValue) fields.push_back(field);
    }
    return Run(InsertStatement(*m_plan, fields), fields);
  }

  HRESULT ReadBack(int64_t id) {
    RETURN_IF_FAILED(ReadRow(m_table, m_plan->layout, id, &m_row->stored));
    for (int field : m_plan->layout->classFields) {
      if (m_row->cells[field].IsNull() && !m_row->stored[field].IsNull()) m_row->Fill(field, m_row->stored[field]);
    }
    return S_OK;
  }

  // The statement has a parameter for each of the fields.
  HRESULT Run(std::string_view sql, std::span<const int> fields) {
    assert(m_store.InUnit());
    RETURN_IF_FAILED(m_store.History().BeforeWrite(Info(), m_table.Owner().State()));
    CachedStatement statement;
    RETURN_IF_FAILED(m_store.Prepare(sql, &statement));
    int parameter = 0;
    for (int field : fields) RETURN_IF_FAILED(BindCell(*statement, ++parameter, m_row->cells[field]));
    const HRESULT result = statement->Run();
    // A constraint or a trigger of another program may have SQLite pass over the row without a word.
    if (Succeeded(result) && m_plan->source.changed.empty() && m_store.Connection().Changes() == 0) {
      return RefuseRow(E_FIELD_VALUE, Format("A constraint or trigger of %s ignores the edit.", Info().name));
    }
    if (result != E_FIELD_VALUE) return result;
    return RefuseRow(result, TakeErrorInfo().value_or(ErrorInfo()).description);
  }

  HRESULT Finish(const RowChange& change) {
    RETURN_IF_FAILED(FollowChange(m_table, *m_plan, change));
    const auto event = !change.before  ? &ITableEvents::OnCreate
                       : !change.after ? &ITableEvents::OnDelete
                                       : &ITableEvents::OnChange;
    for (const Store::Listener& listener : m_store.Listeners()) {
      if (listener.table->Id() != m_plan->entry->id) continue;
      const auto row = Make<Row>(m_table, m_plan->layout);
      row->Fill(change.after ? change.after : change.before, change.id);
      m_edit.Add({listener.sink, event, row});
    }
    return S_OK;
  }

  Table& m_table;
  Store& m_store;
  Edit& m_edit;
  std::shared_ptr<const WritePlan> m_plan;
  RowEdit* m_row = nullptr;
};

}  // namespace

RowEdit::RowEdit(DatasetEntryPtr of)
    : entry(std::move(of)), cells(entry->table->fields.Count()), origins(cells.size(), Origin::None) {}

void RowEdit::Fill(int field, const Cell& cell) {
  cells[field] = cell;
  if (cell.kind == Cell::Text || cell.kind == Cell::Blob) cells[field].bytes = memory.emplace_front(cell.View()).data();
  origins[field] = Origin::Filled;
}

void RowEdit::MoveTo(const DatasetEntryPtr& changed) {
  if (changed == entry) return;
  RowEdit moved(changed);
  for (int field = 0; field < changed->table->fields.Count(); ++field) {
    const int old = entry->table->fields.Find(changed->table->fields[field].name);
    if (old < 0) continue;
    moved.cells[field] = cells[old];
    moved.origins[field] = origins[old];
  }
  moved.memory = std::move(memory);
  moved.recalculates = recalculates;
  *this = std::move(moved);
}

HRESULT InsertRow(Table& table, RowEdit* row, bool keepId, int64_t* id) {
  Edit edit(table.GetStore());
  RETURN_IF_FAILED(edit.Start());
  int64_t given = -1;
  RETURN_IF_FAILED(RowWriter(table, edit).Insert(row, keepId, &given));
  RETURN_IF_FAILED(edit.Commit());
  if (id) *id = given;
  return S_OK;
}

HRESULT UpdateRow(Table& table, int64_t id, RowEdit* row) {
  Edit edit(table.GetStore());
  RETURN_IF_FAILED(edit.Start());
  RETURN_IF_FAILED(RowWriter(table, edit).Update(id, row));
  return edit.Commit();
}

// A list in place of recursion: a class may be composed of itself to any depth, and in circles.
HRESULT DeleteRow(Table& table, int64_t id) {
  Edit edit(table.GetStore());
  RETURN_IF_FAILED(edit.Start());
  std::vector<RowAddress> dependents;
  RETURN_IF_FAILED(RowWriter(table, edit).Delete(id, &dependents));
  for (size_t next = 0; next < dependents.size(); ++next) {
    const RowAddress row = dependents[next];
    const HRESULT deleted = RowWriter(*row.table, edit).Delete(row.id, &dependents);
    if (deleted != E_NO_SUCH_ROW) RETURN_IF_FAILED(deleted);
    if (deleted == E_NO_SUCH_ROW) ClearErrorInfo();
  }
  return edit.Commit();
}

HRESULT ReadRow(Table& table, const RowLayoutPtr& layout, int64_t id, RowValues* values) {
  const TableInfo& info = *layout->entry->table;
  TableSource source;
  RETURN_IF_FAILED(table.GetSource(&source));
  if (info.objectId >= 0) {
    String sql;
    for (const Field& field : info.fields) sql += (sql.empty() ? "SELECT " : ", ") + QuoteName(field.name);
    sql += " FROM " + source.name + " WHERE " + QuoteName(info.fields[info.objectId].name) + " = ?";
    CachedStatement statement;
    RETURN_IF_FAILED(table.GetStore().Prepare(sql, &statement, id));
    const HRESULT stepped = statement->Step();
    RETURN_IF_FAILED(stepped);
    if (stepped == S_OK) {
      *values = RowValues(layout->Count());
      values->PutAll(CellReader(layout).Read(*statement));
      return S_OK;
    }
  }
  return Refuse(E_NO_SUCH_ROW, Format("%s has no row with the object id %d.", info.name, id));
}

}  // namespace kelvo
