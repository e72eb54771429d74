/*
 * Puts a statement together piece by piece and gathers its parameters in the same order. Each
 * value added also adds one question mark, and the two must stay in step, because Prepare binds by
 * position, from 1 on, without a look at the text; SQL appended as text therefore brings no
 * question marks of its own. What the bindings point to is held by shared pointers in the object.
 * Next runs one step and brings back the exception of a failed row test.
 */
#include "geodatabase/store/sql_text.h"

#include <sqlite3.h>

#include "geodatabase/store/store.h"
#include "sql/conversions.h"

namespace kelvo {

SqlText& SqlText::operator<<(std::string_view sql) {
  m_text += sql;
  return *this;
}

SqlText& SqlText::operator<<(const Cell& value) {
  m_arguments.emplace_back(value);
  return *this << "?";
}

SqlText& SqlText::operator<<(const ExpressionPtr& expression) {
  std::vector<Cell> values;
  expression->StoreText(&m_text, &values);
  m_arguments.insert(m_arguments.end(), values.begin(), values.end());
  // The cells may point to bytes that belong to the expression, so it has to live as long as they
  // do.
  m_kept.push_back(expression);
  return *this;
}

SqlText& SqlText::operator<<(ValueList list) {
  auto kept = std::make_shared<const ValueList>(std::move(list));
  // The address is taken before the pointer moves into m_kept; the list itself stays where it is.
  m_arguments.emplace_back(kept.get());
  m_kept.push_back(std::move(kept));
  return *this << "kelvo_list(?)";
}

SqlText& SqlText::operator<<(std::shared_ptr<RowTest> test) {
  m_arguments.emplace_back(test.get());
  m_kept.push_back(std::move(test));
  return *this << "?";
}

// Arguments and text are both appended at the end, so the positions still agree. Ownership is
// shared, so the other object may go before this one runs.
SqlText& SqlText::operator<<(const SqlText& other) {
  m_arguments.insert(m_arguments.end(), other.m_arguments.begin(), other.m_arguments.end());
  m_kept.insert(m_kept.end(), other.m_kept.begin(), other.m_kept.end());
  return *this << other.m_text;
}

SqlText& SqlText::AddText(String value) {
  const auto kept = std::make_shared<const String>(std::move(value));
  m_kept.push_back(kept);
  // The cell is made from the kept copy, not from the parameter, which ends with this call.
  return *this << Cell::OfText(*kept);
}

CachedStatement SqlText::Prepare(Store& store) const {
  CachedStatement statement = store.Prepare(m_text);
  int parameter = 0;
  for (const auto& argument : m_arguments) {
    ++parameter;
    if (const auto* cell = std::get_if<Cell>(&argument)) {
      BindCell(*statement, parameter, *cell);
    } else if (const auto* list = std::get_if<const ValueList*>(&argument)) {
      BindList(statement->Handle(), parameter, *list);
    } else {
      BindTest(statement->Handle(), parameter, std::get<RowTest*>(argument));
    }
  }
  return statement;
}

bool SqlText::Next(SqliteStatement& statement) const {
  try {
    return statement.Next();
  } catch (const HResultError&) {
    // SQLite reports a failed test as a general error only. Without a stored failure the error
    // came from SQLite itself and goes on unchanged.
    for (const auto& argument : m_arguments) {
      RowTest* const* test = std::get_if<RowTest*>(&argument);
      if (test && (*test)->failure) std::rethrow_exception((*test)->failure);
    }
    throw;
  }
}

void BindCell(SqliteStatement& statement, int parameter, const Cell& cell) {
  sqlite3_stmt* handle = statement.Handle();
  const auto checked = [&](int result) { CheckSqlite(result, sqlite3_db_handle(handle)); };
  switch (cell.kind) {
    case Cell::Int:
      return statement.BindAt(parameter, cell.i);
    case Cell::Real:
      return statement.BindAt(parameter, cell.r);
    case Cell::Date:
      return statement.BindAt(parameter, StoredDateText(cell.i).View());
    case Cell::Text:
      // SQLITE_STATIC lets SQLite read the bytes in place: they must stay unchanged until the
      // binding is cleared, as CachedStatement::GiveBack does.
      return checked(sqlite3_bind_text64(handle, parameter, cell.bytes, cell.size, SQLITE_STATIC, SQLITE_UTF8));
    case Cell::Blob:
      return checked(sqlite3_bind_blob64(handle, parameter, cell.bytes, cell.size, SQLITE_STATIC));
    case Cell::Null:
      break;
  }
  statement.BindAt(parameter, nullptr);
}

}  // namespace kelvo
