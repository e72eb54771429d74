/*
 * Gives the schema code its low-level access to SQLite: which tables, views and triggers exist,
 * how the columns of the range constraints are spelled, and how a Variant becomes a bound
 * parameter or a literal, or comes back from a column. A FileReader asks SQLite for each name
 * until ReadNames has run; afterwards it answers from the maps filled there. StoredCell is the
 * common step of BindValue and StoredLiteral, so both write a value in the same form.
 */
#include "geodatabase/schema/catalogue_sql.h"

#include <sqlite3.h>

#include "base/text.h"
#include "sql/conversions.h"
#include "sql/store_functions.h"

namespace kelvo::schema {
namespace {

// Dates become their stored texts.
Cell StoredCell(const Variant& value, FieldType type, String* memory) {
  // Text in the returned cell can point into *memory, so callers keep that string alive as long as
  // the cell.
  const std::optional<Cell> cell = VariantToCell(value, type, memory);
  if (!cell) Fail(E_FIELD_VALUE, Format("The value '%s' does not fit the type of its field.", value.AsText()));
  if (cell->kind != Cell::Date) return *cell;
  *memory = StoredDateText(cell->i).View();
  return Cell::OfText(*memory);
}

}  // namespace

void FileReader::ReadNames() {
  // What is created or dropped after this does not show in the answers from memory.
  m_knowsNames = true;
  for (SqliteStatement row(m_connection,
                           "SELECT type, name, tbl_name FROM sqlite_master "
                           "WHERE type IN ('table', 'view') "
                           "OR (type = 'trigger' AND (name GLOB 'kelvo_*' OR name LIKE 'rtree_%_insert'))");
       row.Next();) {
    // An R-tree trigger is kept by its own name with its table, for FollowsTable; ours are grouped
    // by table, for OurTriggers.
    if (row.Text(0) == "trigger" && !row.Text(1).starts_with("kelvo_")) {
      m_treeTriggers.emplace(row.Text(1), row.Text(2));
    } else if (row.Text(0) == "trigger") {
      m_triggers[String(row.Text(2))].emplace_back(row.Text(1));
    } else {
      m_tables.emplace(row.Text(1), row.Text(0) == "view");
    }
  }
}

bool FileReader::HasTable(std::string_view name) const {
  return m_knowsNames ? m_tables.contains(name) : schema::HasTable(m_connection, name);
}

bool FileReader::IsView(std::string_view name) const {
  // IsTable says no to a view, so what HasTable finds and IsTable does not is one.
  if (!m_knowsNames) return HasTable(name) && !IsTable(m_connection, String(name));
  const auto found = m_tables.find(name);
  return found != m_tables.end() && found->second;
}

std::vector<String> FileReader::OurTriggers(std::string_view table) const {
  if (!m_knowsNames) return FindOurTriggers(m_connection, table);
  const auto found = m_triggers.find(table);
  return found == m_triggers.end() ? std::vector<String>() : found->second;
}

const String& FileReader::QueryOfConstraints() {
  if (m_queryOfConstraints) return *m_queryOfConstraints;
  constexpr char kHasRanges[] =
      "SELECT 1 FROM pragma_table_info('gpkg_data_column_constraints') "
      "WHERE name COLLATE NOCASE IN ('min_is_inclusive', 'minIsInclusive')";
  if (!QueryNumber(m_connection, kHasRanges)) return m_queryOfConstraints.emplace();
  return m_queryOfConstraints.emplace(
      SpellRangeEnds(m_connection,
                     "SELECT constraint_type, value, description, min, min_is_inclusive, max, max_is_inclusive "
                     "FROM gpkg_data_column_constraints WHERE constraint_name = ?"));
}

bool FileReader::FollowsTable(std::string_view tree, std::string_view table) const {
  // For a tree rtree_roads_geom this is rtree_roads_geom_insert. SQLite drops triggers along with
  // their table, so a tree whose trigger went that way does not pass as up to date.
  const String trigger = String(tree) + "_insert";
  if (m_knowsNames) {
    const auto found = m_treeTriggers.find(trigger);
    return found != m_treeTriggers.end() && EqualNoCase(found->second, table);
  }
  return QueryNumber(m_connection,
                     "SELECT 1 FROM sqlite_master WHERE type = 'trigger' AND name = ? COLLATE NOCASE "
                     "AND tbl_name = ? COLLATE NOCASE",
                     trigger, table) != 0;
}

bool HasTable(SqliteConnection& connection, std::string_view name) {
  if (IsTable(connection, String(name))) return true;
  return QueryNumber(connection, "SELECT 1 FROM sqlite_master WHERE type = 'view' AND name = ? COLLATE NOCASE", name) !=
         0;
}

bool IsTable(SqliteConnection& connection, const String& name) {
  // Without a column name SQLite only checks that the table exists; a view gives an error.
  return sqlite3_table_column_metadata(connection.Handle(), "main", name.c_str(), nullptr, nullptr, nullptr, nullptr,
                                       nullptr, nullptr) == SQLITE_OK;
}

std::vector<String> FindOurTriggers(SqliteConnection& connection, std::string_view table) {
  std::vector<String> names;
  for (SqliteStatement row(connection,
                           "SELECT name FROM sqlite_master WHERE type = 'trigger' AND name GLOB 'kelvo_*' "
                           "AND tbl_name = ? COLLATE NOCASE",
                           table);
       row.Next();) {
    names.emplace_back(row.Text(0));
  }
  return names;
}

bool IsKey(SqliteConnection& connection, int32_t dataset, std::string_view field) {
  // The field counts on whichever side it is a key: a name that is a key of the destination also
  // answers yes for the origin.
  return QueryNumber(connection, R"(
      SELECT count(*) FROM kelvo_relationship WHERE ?1 IN (dataset, origin, destination) AND ?2 COLLATE NOCASE IN
        (origin_key, origin_foreign_key, destination_key, destination_foreign_key))",
                     dataset, field) != 0;
}

void ExecuteWithoutTriggers(SqliteConnection& connection, std::string_view sql) {
  const auto enable = [&](int on) {
    sqlite3_db_config(connection.Handle(), SQLITE_DBCONFIG_ENABLE_TRIGGER, on, nullptr);
  };
  enable(0);
  // The switch holds for the whole connection, so Guarded catches a failure until triggers are on
  // again, and only then is it thrown.
  const HRESULT result = Guarded([&] { connection.Execute(sql); });
  enable(1);
  ThrowIfFailed(result);
}

bool ReadsOnlyStoredTables(SqliteConnection& connection) {
  int hasViews = 0;
  // -1 reads the setting without changing it.
  sqlite3_db_config(connection.Handle(), SQLITE_DBCONFIG_ENABLE_VIEW, -1, &hasViews);
  return !hasViews;
}

String SpellRangeEnds(SqliteConnection& connection, std::string_view sql) {
  constexpr int32_t kFirstVersion = 0x47503130;  // "GP10"
  // max gives NULL over no rows, so coalesce turns to the application id only when the constraints
  // table does not exist; otherwise the spelling found in the table decides, 1 for the old and 0
  // for the new.
  const bool isOld = QueryNumber(connection, R"(
      SELECT coalesce((SELECT max(name = 'minIsInclusive' COLLATE NOCASE) FROM pragma_table_info('gpkg_data_column_constraints')),
        (SELECT application_id = ? FROM pragma_application_id)))",
                                 kFirstVersion) != 0;
  if (!isOld) return String(sql);
  return Replace(Replace(sql, "min_is_inclusive", "minIsInclusive"), "max_is_inclusive", "maxIsInclusive");
}

void BindValue(SqliteStatement& statement, int parameter, const Variant& value, FieldType type) {
  String memory;
  const Cell cell = StoredCell(value, type, &memory);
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
  // A stored value that does not fit the type reads as null, whereas BindValue fails on one.
  const Cell cell = ReadCell(sqlite3_column_value(statement.Handle(), column), type);
  return cell.IsNull() ? Variant() : TryCellToVariant(cell, type).value_or(Variant());
}

String StoredLiteral(const Variant& value, FieldType type) {
  String memory;
  const Cell cell = StoredCell(value, type, &memory);
  // The two bytes 1 and 16 become X'0110', and text goes through QuoteText.
  switch (cell.kind) {
    case Cell::Int:
      return std::to_string(cell.i);
    case Cell::Real:
      return Variant(cell.r).AsText();
    case Cell::Text:
      return QuoteText(cell.View());
    case Cell::Blob:
      return "X'" + EncodeHex(cell.View()) + "'";
    default:
      return "NULL";
  }
}

}  // namespace kelvo::schema
