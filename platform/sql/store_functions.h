#pragma once

#include <span>

#include "sql/date_zone.h"
#include "sql/fields.h"

struct sqlite3;
struct sqlite3_stmt;
struct sqlite3_value;

// Lets SQLite call our evaluator, and reads its columns as cells.
namespace kelvo {

// Gives a connection the functions that Expression::StoreText and StoreKey call. Once for each connection.
void RegisterSqlFunctions(sqlite3* connection);

// While it lives, what the store evaluates on this thread takes `now` for the present moment; 0: the clock.
class ClockScope {
 public:
  explicit ClockScope(Moment now) noexcept;
  ClockScope(const ClockScope&) = delete;
  ClockScope& operator=(const ClockScope&) = delete;
  ~ClockScope();

 private:
  const Moment m_outer;
};

// The SQL by which a column is ordered or told apart: its quoted name, for dates a function round it.
String StoreKey(const Field& field, const DateZone* dates = nullptr);

// As what the cells of a column are read.
struct CellForm {
  CellForm(FieldType type) : type(type), kind(CellKindOf(type)) {}
  CellForm(const Field& field) : type(field.type), kind(CellKindOf(type)), isLoose(field.isLoose) {}

  FieldType type;
  Cell::Kind kind;
  bool isLoose = false;
};

// A value of SQLite (also sqlite3_column_value) as the cell of such a column; null when it does not fit the type.
Cell ReadCell(sqlite3_value* value, const CellForm& form, const DateZone* dates = nullptr);
// The same for the first columns of a row. Gives the first of them that does not fit, else -1.
int ReadCells(sqlite3_stmt* statement, std::span<const CellForm> forms, Cell* cells, const DateZone* dates = nullptr);

}  // namespace kelvo
