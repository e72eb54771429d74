#pragma once

#include <memory>
#include <string_view>
#include <variant>
#include <vector>

#include "geodatabase/store/sql_functions.h"
#include "geodatabase/store/statement_cache.h"
#include "sql/expression.h"

namespace kelvo {

class Store;

// A statement as it is put together: its text, and the values of its parameters in their order. Texts are appended as
// they are, everything else becomes a parameter. It must outlive the statement's run.
class SqlText {
 public:
  SqlText& operator<<(std::string_view sql);
  // A number or a date.
  SqlText& operator<<(const Cell& value);
  SqlText& operator<<(const ExpressionPtr& expression);
  SqlText& operator<<(ValueList list);
  SqlText& operator<<(std::shared_ptr<RowTest> test);
  SqlText& operator<<(const SqlText& other);
  SqlText& AddText(String value);

  bool IsEmpty() const { return m_text.empty(); }
  // Before each item of a list: nothing before the first.
  SqlText& Separate(std::string_view separator) { return IsEmpty() ? *this : *this << separator; }

  // With all parameters bound.
  CachedStatement Prepare(Store& store) const;
  // As SqliteStatement::Next; a failed row test gives its own failure.
  bool Next(SqliteStatement& statement) const;

 private:
  String m_text;
  std::vector<std::variant<Cell, const ValueList*, RowTest*>> m_arguments;
  std::vector<std::shared_ptr<const void>> m_kept;
};

// Without a copy of the cell's bytes. A date is bound in its stored form.
void BindCell(SqliteStatement& statement, int parameter, const Cell& cell);

}  // namespace kelvo
