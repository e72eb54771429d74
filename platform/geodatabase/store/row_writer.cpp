/*
 * Inserts, updates and deletes single rows, each together with its rules, checks and follow-up
 * changes in one atomic edit. The free functions start an Edit, let a RowWriter work inside it and
 * commit; the events that the writer has collected go out only after that. A RowWriter first
 * fetches the write plan and fits the RowEdit to it, then completes the values, checks them, runs
 * the SQL and passes the change on. A failing step throws, so the commit is not reached.
 * Registered classes and foreign tables part ways on insert, because the latter may compute values
 * of their own.
 */
#include "geodatabase/store/row_writer.h"

#include <sqlite3.h>

#include <algorithm>

#include "base/deadline.h"
#include "geodatabase/history/history_state.h"
#include "geodatabase/schema/catalogue_sql.h"
#include "geodatabase/store/dependent_rows.h"
#include "geodatabase/store/object_ids.h"
#include "geodatabase/store/row_checks.h"
#include "geodatabase/store/row_duties.h"
#include "geodatabase/store/sql_text.h"
#include "geodatabase/store/store.h"
#include "geodatabase/table.h"
#include "sql/conversions.h"

namespace kelvo {
namespace {

using Origin = RowEdit::Origin;

// Random, but for beginning a little above the last one of this thread. In random places of their indexes the ids of a
// bulk load would touch each page over and over.
Guid NextGlobalId() {
  // The leading 48 bits of the id, kept for each thread; the remaining bits stay random.
  thread_local uint64_t leading = 0;
  Guid id = NewGuid();
  // Each step adds 1 to 65536, so the ids of a thread rise. From data1 0xA and data2 0xFFFF, a
  // random 0 leads to data1 0xB and data2 0: the carry passes from the low 16 bits into data1.
  leading = leading == 0 ? uint64_t{id.data1} << 16 | id.data2 : leading + 1 + id.data2;
  id.data1 = static_cast<uint32_t>(leading >> 16);
  id.data2 = static_cast<uint16_t>(leading);
  return id;
}

// What a listener hears once the change stands.
struct Notice {
  ComPtr<ITableEvents> sink;
  HRESULT (ITableEvents::*event)(IRow*) noexcept;
  ComPtr<IRow> row;
};

// One change with all that follows from it.
class Edit {
 public:
  explicit Edit(Store& store) : m_change(store) {}

  void Start() { m_change.Start(); }
  void Add(Notice notice) { m_notices.push_back(std::move(notice)); }

  void Commit() {
    m_change.Commit();
    // If the commit throws, no listener is called. What a listener returns is dropped, as it can
    // no longer stop the change.
    for (const Notice& notice : m_notices) Ignore((notice.sink.Get()->*notice.event)(notice.row));
  }

 private:
  AtomicChange m_change;
  std::vector<Notice> m_notices;
};

// Writes one row of one class, inside an edit.
class RowWriter {
 public:
  RowWriter(ITable& table, Edit& edit) : m_table(table), m_store(table.GetStore()), m_edit(edit) {}

  int64_t Insert(RowEdit* row, bool keepId) {
    // Has to come first: Info() and the helpers read the plan and the row that it sets.
    Begin(row);
    const int globalId = Info().globalId;
    // Done ahead of KeepId, which looks at the global id. A null that was given counts as missing
    // and is replaced.
    if (globalId >= 0 && !HasGiven(globalId)) row->Fill(globalId, Cell::OfText(GuidText(NextGlobalId())));
    keepId ? KeepId() : NewId();
    // The insert of a registered class binds its whole layout, nulls included, and SQLite applies
    // a column's default only where the column is left out.
    if (Info().registered) FillComputedDefaults();
    CompleteRow(m_table, *m_plan, row, nullptr);
    CheckUniqueValues(row->cells[Info().objectId].i, nullptr);
    Info().registered ? Run(m_plan->insertAll, m_plan->layout->classFields) : InsertForeign();
    // NewId leaves a null when the plan draws no ids, and SQLite then chooses one. It is read
    // before Finish, whose follow-up work could insert other rows.
    if (row->cells[Info().objectId].IsNull())
      row->Fill(Info().objectId, Cell::OfInt(m_store.Connection().LastInsertId()));
    const int64_t id = row->cells[Info().objectId].i;
    if (!Info().registered) ReadBack(id);
    Finish({&m_table, id, nullptr, row->cells.data()});
    return id;
  }

  void Update(int64_t id, RowEdit* row) {
    Begin(row);
    // Values given for these fields are dropped without an error. This precedes ReadStoredValues,
    // which puts the stored value into every field whose origin is None.
    for (int fixed : {Info().objectId, m_plan->creator, m_plan->created}) {
      if (fixed >= 0) row->origins[fixed] = Origin::None;
    }
    // A global id can be replaced by another but not cleared: a null keeps the stored one.
    if (Info().globalId >= 0 && !HasGiven(Info().globalId)) row->origins[Info().globalId] = Origin::None;
    if (!ReadStoredValues(id)) FailMissingRow(Info(), id);
    CompleteRow(m_table, *m_plan, row, row->stored.Cells());
    CheckUniqueValues(id, row->stored.Cells());
    // Collected after CompleteRow, so that fields it has filled are written too. With fields 3 and
    // 7 set, the statement has two assignments, and its parameters come from fields 3, 7 and the
    // object id.
    std::vector<int> fields;
    String sql;
    for (int field : m_plan->layout->classFields) {
      if (row->origins[field] == Origin::None || field == Info().objectId) continue;
      sql += (fields.empty() ? " SET " : ", ") + QuoteName(Info().fields[field].name) + " = ?";
      fields.push_back(field);
    }
    // With nothing to write, neither the follow-up work nor an event takes place, though a missing
    // row has already failed above.
    if (fields.empty()) return;
    // The cell holds the stored id by now, since its origin was set to None.
    fields.push_back(Info().objectId);
    Run("UPDATE " + m_plan->source.target + sql + " WHERE " + m_plan->idColumn + " = ?", fields);
    Finish({&m_table, id, row->stored.Cells(), row->cells.data()});
  }

  bool Delete(int64_t id, std::vector<RowAddress>* dependents) {
    // Nothing is given, so ReadStoredValues fills every cell, among them the id that the statement
    // binds.
    RowEdit row(m_table.Entry());
    Begin(&row);
    // No error here: DeleteRow may meet a row that is already gone.
    if (!ReadStoredValues(id)) return false;
    RunRules(m_table, *m_plan, kOnDelete, &row);
    const int idField[] = {Info().objectId};
    Run("DELETE FROM " + m_plan->source.target + " WHERE " + m_plan->idColumn + " = ?", idField);
    // The row has left the table, so its dependents are found from the stored copy.
    AddDependentRows(m_table, row.stored.Cells(), dependents);
    Finish({&m_table, id, row.stored.Cells(), nullptr});
    return true;
  }

 private:
  const TableInfo& Info() const { return m_plan->Info(); }
  bool HasGiven(int field) const { return m_row->IsGiven(field) && !m_row->cells[field].IsNull(); }

  // A short statement is over before SQLite looks at the clock.
  void Begin(RowEdit* row) {
    CheckDeadline();
    m_plan = m_table.GetWritePlan();
    m_row = row;
    // From here on the positions in the row are those of the plan's class.
    row->MoveTo(m_plan->entry);
  }

  bool ReadStoredValues(int64_t id) {
    std::optional<RowValues> stored = FindRow(m_table, m_plan->layout, id);
    if (!stored) return false;
    m_row->stored = std::move(*stored);
    for (int field : m_plan->layout->classFields) {
      // Shares its bytes with the stored values, which must therefore stay in place as long as the
      // cells are used.
      if (m_row->origins[field] == Origin::None) m_row->cells[field] = m_row->stored[field];
    }
    return true;
  }

  void NewId() {
    m_row->Fill(Info().objectId, m_plan->drawsIds ? Cell::OfInt(DrawIds(m_store, *m_plan->entry, 1)) : Cell());
  }

  void KeepId() {
    const Cell& id = m_row->cells[Info().objectId];
    // A null or a text fails on its kind before the number is looked at.
    if (id.kind != Cell::Int || id.i < 1 || id.i > kHighestObjectId) {
      FailRow(E_FIELD_VALUE, Format("The field '%s' needs an id from 1 to %d.", Info().fields[Info().objectId].name,
                                    kHighestObjectId));
    }
    const std::string_view globalId = Info().globalId >= 0 ? m_row->cells[Info().globalId].View() : "";
    if (m_store.History().IsIdOfOtherRow(Info(), id.i, globalId) || (m_plan->drawsIds && HasRow(id.i))) {
      FailRow(E_FIELD_VALUE, Format("The object id %d is in use in %s.", id.i, Info().name));
    }
    if (m_plan->drawsIds) RaiseSequence(m_store, *m_plan->entry, id.i);
  }

  // The view of a branch has no key that would refuse the id.
  bool HasRow(int64_t id) {
    // With ?1 the id is bound once for both halves. It counts as taken if either the table or the
    // source has it.
    const String sameId = " WHERE " + m_plan->idColumn + " = ?1";
    return m_store
        .QueryInteger("SELECT 1 FROM " + QuoteName(m_plan->entry->tableName) + sameId + " UNION ALL SELECT 1 FROM " +
                          m_plan->source.name + sameId,
                      id)
        .has_value();
  }

  void CheckUniqueValues(int64_t id, const Cell* before) {
    if (m_plan->uniqueKeys.empty()) return;
    auto& exchanging = m_store.History().State().exchanging;
    // Clashes with rows listed here are passed over. This row leaves the list first, since its new
    // values now count. If 4 and 9 are listed and trade values, writing 4 ignores the clash with
    // 9, and writing 9 finds 4 already changed.
    exchanging.erase({Info().id, id});
    for (const WritePlan::UniqueKey& key : m_plan->uniqueKeys) {
      const auto isNull = [&](int field) { return m_row->cells[field].IsNull(); };
      const auto changes = [&](int field) { return !before || CompareCells(m_row->cells[field], before[field]) != 0; };
      // As in SQLite's unique indexes, a null in any field frees the row from the key. A key that
      // an update leaves alone needs no query: from (1, 2) to (1, 3) is looked up, from (1, 2) to
      // (1, 2) is not. An insert has no earlier cells, so every field counts as changed.
      if (std::ranges::any_of(key.fields, isNull) || std::ranges::none_of(key.fields, changes)) continue;
      CachedStatement rows = m_store.Prepare(key.find);
      for (size_t i = 0; i < key.fields.size(); ++i)
        BindCell(*rows, static_cast<int>(i) + 1, m_row->cells[key.fields[i]]);
      while (rows->Next()) {
        const int64_t other = rows->Integer(0);
        // An update may find its own row. The text has the form of SQLite's message, so FailTaken
        // gets the same kind of text from here as from Run.
        if (other != id && !exchanging.contains({Info().id, other}))
          FailTaken("UNIQUE constraint failed: " + key.columns);
      }
    }
  }

  // Those of a table that another program made. The view of a branch would not compute them.
  void FillComputedDefaults() {
    for (const auto& [field, sql] : m_plan->entry->computedDefaults) {
      // A null that was given stays null; the default is only for a field nobody has set.
      if (m_row->IsGiven(field) || !m_row->cells[field].IsNull()) continue;
      CachedStatement statement = m_store.Prepare("SELECT " + sql);
      statement->Next();
      const FieldType type = Info().fields[field].type;
      String memory;
      const std::optional<Cell> cell = VariantToCell(schema::ValueAt(*statement, 0, type), type, &memory);
      if (!cell) Fail(E_FIELD_VALUE);
      // Fill copies the bytes, as memory and the statement end with this turn.
      m_row->Fill(field, *cell);
    }
  }

  // A foreign table may have defaults, computed columns and triggers of its own: they get their turn.
  void InsertForeign() {
    std::vector<int> fields;
    for (int field : m_plan->layout->classFields) {
      // A null that nobody gave is left out, so that the column's default applies, while a given
      // null is written as null. Values the geodatabase filled in go along only for editable
      // fields.
      const bool hasValue = !m_row->cells[field].IsNull() && Info().fields[field].editable;
      if (field == Info().objectId || m_row->IsGiven(field) || hasValue) fields.push_back(field);
    }
    Run(InsertStatement(*m_plan, fields), fields);
  }

  void ReadBack(int64_t id) {
    std::optional<RowValues> stored = FindRow(m_table, m_plan->layout, id);
    // A trigger may have removed the row or changed its id.
    if (!stored) FailMissingRow(Info(), id);
    m_row->stored = std::move(*stored);
    for (int field : m_plan->layout->classFields) {
      if (m_row->cells[field].IsNull() && !m_row->stored[field].IsNull()) m_row->Fill(field, m_row->stored[field]);
    }
  }

  // The statement has a parameter for each of the fields.
  void Run(std::string_view sql, std::span<const int> fields) {
    assert(m_store.InUnit());
    m_store.History().BeforeWrite(Info(), m_table.Owner().State());
    CachedStatement statement = m_store.Prepare(sql);
    int parameter = 0;
    // Binds by position, so the fields must come in the order of the statement's placeholders.
    for (int field : fields) BindCell(*statement, ++parameter, m_row->cells[field]);
    try {
      statement->Run();
    } catch (const HResultError& failure) {
      // Read before anything else uses the connection, which would replace the code.
      const int reason = sqlite3_extended_errcode(m_store.Connection().Handle());
      if (reason == SQLITE_CONSTRAINT_UNIQUE || reason == SQLITE_CONSTRAINT_PRIMARYKEY) FailTaken(failure.text);
      if (failure.code == E_FIELD_VALUE) FailRow(failure.code, failure.text);
      throw;
    }
    // A constraint or a trigger of another program may have SQLite pass over the row without a word.
    if (m_plan->source.changed.empty() && m_store.Connection().Changes() == 0) {
      // Not asked of a source with changed rows: SQLite does not count what INSTEAD OF triggers do
      // for a view, so there 0 would prove nothing.
      FailRow(E_FIELD_VALUE, Format("A constraint or trigger of %s ignores the edit.", Info().name));
    }
  }

  void Finish(const RowChange& change) {
    FollowChange(m_table, *m_plan, change);
    const auto event = !change.before  ? &ITableEvents::OnCreate
                       : !change.after ? &ITableEvents::OnDelete
                                       : &ITableEvents::OnChange;
    for (const Store::Listener& listener : m_store.Listeners()) {
      // The listeners are those of the whole store, for any table.
      if (listener.table->Id() != m_plan->entry->id) continue;
      const auto row = Make<IRow>(m_table, m_plan->layout);
      // After a delete the listener sees the last stored values.
      row->Fill(change.after ? change.after : change.before, change.id);
      m_edit.Add({listener.sink, event, row});
    }
  }

  ITable& m_table;
  Store& m_store;
  Edit& m_edit;
  std::shared_ptr<const WritePlan> m_plan;
  RowEdit* m_row = nullptr;
};

}  // namespace

// The cells are sized from entry and the origins from cells, which relies on the order in which
// the members are declared.
RowEdit::RowEdit(DatasetEntryPtr of)
    : entry(std::move(of)), cells(entry->table->fields.Count()), origins(cells.size(), Origin::None) {}

void RowEdit::Fill(int field, const Cell& cell) {
  cells[field] = cell;
  // A list, because its strings never move: in a growing vector a short string would move and
  // leave earlier cells pointing at the old place.
  if (cell.kind == Cell::Text || cell.kind == Cell::Blob) cells[field].bytes = memory.emplace_front(cell.View()).data();
  origins[field] = Origin::Filled;
}

void RowEdit::MoveTo(const DatasetEntryPtr& changed) {
  if (changed == entry) return;
  RowEdit moved(changed);
  for (int field = 0; field < changed->table->fields.Count(); ++field) {
    // Fields are matched by name. One that is gone or renamed loses its value, and a new one
    // starts as null with origin None.
    const int old = entry->table->fields.Find(changed->table->fields[field].name);
    if (old < 0) continue;
    moved.cells[field] = cells[old];
    moved.origins[field] = origins[old];
  }
  // Moving the list keeps its strings where they are, so the copied cells still point at them.
  moved.memory = std::move(memory);
  moved.recalculates = recalculates;
  *this = std::move(moved);
}

int64_t InsertRow(ITable& table, RowEdit* row, bool keepId) {
  Edit edit(table.GetStore());
  edit.Start();
  const int64_t id = RowWriter(table, edit).Insert(row, keepId);
  edit.Commit();
  return id;
}

void UpdateRow(ITable& table, int64_t id, RowEdit* row) {
  Edit edit(table.GetStore());
  edit.Start();
  RowWriter(table, edit).Update(id, row);
  edit.Commit();
}

// A list in place of recursion: a class may be composed of itself to any depth, and in circles.
size_t DeleteRow(ITable& table, int64_t id) {
  Edit edit(table.GetStore());
  edit.Start();
  std::vector<RowAddress> dependents;
  // Nothing has been written yet, so there is nothing to commit.
  if (!RowWriter(table, edit).Delete(id, &dependents)) return 0;
  size_t gone = 1;
  for (size_t next = 0; next < dependents.size(); ++next) {
    // A copy, because Delete appends to the list and may move its elements.
    const RowAddress row = dependents[next];
    // A row reached twice counts once, which also ends circles. If 1 and 2 are parts of each
    // other, deleting 1 lists 2, deleting 2 lists 1 again, and that last call adds 0: two rows are
    // gone.
    gone += RowWriter(*row.table, edit).Delete(row.id, &dependents);
  }
  edit.Commit();
  return gone;
}

void FailMissingRow(const TableInfo& info, int64_t id) {
  Fail(E_NO_SUCH_ROW, Format("%s has no row with the object id %d.", info.name, id));
}

std::optional<RowValues> FindRow(ITable& table, const RowLayoutPtr& layout, int64_t id) {
  const TableInfo& info = *layout->entry->table;
  const TableSource source = table.GetSource();
  if (info.objectId < 0) return std::nullopt;
  String sql;
  // Selects every field in class order, so the layout has to be that of the whole class.
  for (const Field& field : info.fields) sql += (sql.empty() ? "SELECT " : ", ") + QuoteName(field.name);
  sql += " FROM " + source.name + " WHERE " + QuoteName(info.fields[info.objectId].name) + " = ?";
  CachedStatement statement = table.GetStore().Prepare(sql, id);
  if (!statement->Next()) return std::nullopt;
  std::optional<RowValues> values(layout->Count());
  // PutAll copies the bytes before the statement is released.
  values->PutAll(CellReader(layout).Read(*statement));
  return values;
}

}  // namespace kelvo
