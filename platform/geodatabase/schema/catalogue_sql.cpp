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

HRESULT FileReader::ReadNames() {
  const auto note = [&](const SqliteStatement& row) {
    if (row.Text(0) == "trigger") {
      m_triggers[String(row.Text(2))].emplace_back(row.Text(1));
    } else {
      m_tables.emplace(row.Text(1), row.Text(0) == "view");
    }
    return S_OK;
  };
  m_knowsNames = true;
  return schema::ForEachRow(m_connection,
                            "SELECT type, name, tbl_name FROM sqlite_master "
                            "WHERE type IN ('table', 'view') OR (type = 'trigger' AND name GLOB 'kelvo_*')",
                            note);
}

bool FileReader::HasTable(std::string_view name) const {
  return m_knowsNames ? m_tables.contains(name) : schema::HasTable(m_connection, name);
}

bool FileReader::IsView(std::string_view name) const {
  if (!m_knowsNames) return HasTable(name) && !IsTable(m_connection, String(name));
  const auto found = m_tables.find(name);
  return found != m_tables.end() && found->second;
}

std::vector<String> FileReader::OurTriggers(std::string_view table) const {
  if (!m_knowsNames) return FindOurTriggers(m_connection, table);
  const auto found = m_triggers.find(table);
  return found == m_triggers.end() ? std::vector<String>() : found->second;
}

bool HasTable(SqliteConnection& connection, std::string_view name) {
  if (IsTable(connection, String(name))) return true;
  int found = 0;
  const HRESULT result = connection.QueryValue(
      "SELECT 1 FROM sqlite_master WHERE type = 'view' AND name = ? COLLATE NOCASE", &found, name);
  if (Failed(result)) Fail(result);
  return found != 0;
}

bool IsTable(SqliteConnection& connection, const String& name) {
  return sqlite3_table_column_metadata(connection.Handle(), "main", name.c_str(), nullptr, nullptr, nullptr, nullptr,
                                       nullptr, nullptr) == SQLITE_OK;
}

std::vector<String> FindOurTriggers(SqliteConnection& connection, std::string_view table) {
  std::vector<String> names;
  const auto note = [&](const SqliteStatement& row) {
    names.emplace_back(row.Text(0));
    return S_OK;
  };
  const HRESULT result = ForEachRow(connection,
                                    "SELECT name FROM sqlite_master WHERE type = 'trigger' AND name GLOB 'kelvo_*' "
                                    "AND tbl_name = ? COLLATE NOCASE",
                                    note, table);
  if (Failed(result)) Fail(result);
  return names;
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
