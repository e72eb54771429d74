#include "geodatabase/schema/catalogue_sql.h"

#include <sqlite3.h>

#include "base/text.h"
#include "com/error_info.h"
#include "sql/conversions.h"
#include "sql/store_functions.h"

namespace kelvo::schema {
namespace {

// Dates become their stored texts.
HRESULT StoredCell(const Variant& value, FieldType type, String* memory, Cell* cell) {
  if (Failed(VariantToCell(value, type, memory, cell))) {
    return Refuse(E_FIELD_VALUE, Format("The value '%s' does not fit the type of its field.", value.AsText()));
  }
  if (cell->kind == Cell::Date) {
    *memory = StoredDateText(cell->i).View();
    *cell = Cell::OfText(*memory);
  }
  return S_OK;
}

}  // namespace

bool HasTable(SqliteConnection& connection, std::string_view name) {
  int found = 0;
  const HRESULT result = connection.QueryValue(
      "SELECT 1 FROM sqlite_master WHERE type IN ('table', 'view') AND name = ? COLLATE NOCASE", &found, name);
  if (Failed(result)) throw HResultError(result);
  return found != 0;
}

bool ReadsOnlyStoredTables(SqliteConnection& connection) {
  int hasViews = 0;
  sqlite3_db_config(connection.Handle(), SQLITE_DBCONFIG_ENABLE_VIEW, -1, &hasViews);
  return !hasViews;
}

HRESULT BindValue(SqliteStatement& statement, int parameter, const Variant& value, FieldType type) {
  String memory;
  Cell cell;
  RETURN_IF_FAILED(StoredCell(value, type, &memory, &cell));
  switch (cell.kind) {
    case Cell::Int:
      return statement.BindAt(parameter, cell.i);
    case Cell::Real:
      return statement.BindAt(parameter, cell.r);
    case Cell::Text:
      return statement.BindAt(parameter, cell.View());
    case Cell::Blob:
      return statement.BindAt(parameter, SqliteBlob{cell.View()});
    default:
      return statement.BindAt(parameter, nullptr);
  }
}

Variant ValueAt(const SqliteStatement& statement, int column, FieldType type) {
  const Cell cell = ReadCell(sqlite3_column_value(statement.Handle(), column), type);
  Variant value;
  if (cell.IsNull() || Failed(CellToVariant(cell, type, &value))) return {};
  return value;
}

HRESULT StoredLiteral(const Variant& value, FieldType type, String* literal) {
  String memory;
  Cell cell;
  RETURN_IF_FAILED(StoredCell(value, type, &memory, &cell));
  switch (cell.kind) {
    case Cell::Int:
      *literal = std::to_string(cell.i);
      break;
    case Cell::Real:
      *literal = Variant(cell.r).AsText();
      break;
    case Cell::Text:
      *literal = QuoteText(cell.View());
      break;
    case Cell::Blob:
      *literal = "X'" + EncodeHex(cell.View()) + "'";
      break;
    default:
      *literal = "NULL";
  }
  return S_OK;
}

}  // namespace kelvo::schema
