/*
 * Finds types for columns that declare none by looking at the cells they hold. NameTypesByCells
 * keeps what it learns in a record for each file, shared by all connections of the process and
 * guarded by that file's mutex, so that a type once found stays the same for everybody. Columns
 * without any cell stay open there, and both it and CountNamedTypes look at them again from time
 * to time. SettleTypes stands apart: it reads the whole table, without that record, and makes the
 * types final.
 */
#include "geodatabase/schema/cell_types.h"

#include <sqlite3.h>

#include <algorithm>
#include <atomic>
#include <chrono>
#include <limits>
#include <map>
#include <mutex>
#include <vector>

#include "base/quoting.h"
#include "base/text.h"
#include "geodatabase/preparing.h"
#include "geodatabase/schema/column_types.h"
#include "geodatabase/store/store.h"
#include "geodatabase/table.h"

namespace kelvo::schema {
namespace {

using Clock = std::chrono::steady_clock;

// So many filled cells are enough to name a column. Where cells are rare, kMostRows ends the
// search.
constexpr int kCellsOfColumn = 200;
constexpr int kMostRows = 1'000'000;
// Looking for cells again and again takes no more than this part of the time.
constexpr int kShareOfTime = 1000;
constexpr std::chrono::milliseconds kLongestWait{50};

// What the cells of one column have in common.
class CommonKind {
 public:
  // NULL says nothing about a type and is not counted. A single text that is no date with a day
  // rules out dates for good, while a single time among dates is enough for m_haveTime.
  void Add(const SqliteStatement& row, int column) {
    const int type = sqlite3_column_type(row.Handle(), column);
    if (type == SQLITE_NULL) return;
    ++m_count;
    m_has[type] = true;
    if (type != SQLITE_TEXT || !m_areDates) return;
    const std::optional<DateParts> parts = ParseDateParts(row.Text(column));
    m_areDates = parts && parts->hasDay;
    m_haveTime |= m_areDates && parts->hasTime;
  }

  int64_t Count() const { return m_count; }

  // Picks the narrowest type that holds all cells seen. 3 and 4.5 give Double; two dates, one of
  // them with a time, give Date; a number beside them makes it String. Nothing if all cells were
  // NULL.
  std::optional<FieldType> Type() const {
    if (m_count == 0) return std::nullopt;
    const bool hasNumbers = m_has[SQLITE_INTEGER] || m_has[SQLITE_FLOAT];
    if (m_has[SQLITE_TEXT]) {
      if (hasNumbers || m_has[SQLITE_BLOB] || !m_areDates) return FieldType::String;
      return m_haveTime ? FieldType::Date : FieldType::DateOnly;
    }
    if (m_has[SQLITE_BLOB]) return FieldType::Blob;
    return m_has[SQLITE_FLOAT] ? FieldType::Double : FieldType::BigInteger;
  }

 private:
  int64_t m_count = 0;
  // Indexed by SQLite's own type codes, of which SQLITE_NULL is the highest.
  bool m_has[SQLITE_NULL + 1] = {};
  bool m_areDates = true, m_haveTime = false;
};

// A column without a value is still open. A new table's nextLook is the clock's zero, so the first
// look is not put off.
struct LooseTable {
  std::map<String, FieldType> casts;
  std::map<String, std::optional<FieldType>> columns;
  Clock::time_point nextLook;

  bool HasOpenColumns() const {
    return std::ranges::any_of(columns, [](const auto& column) { return !column.second; });
  }
};

// `named` is atomic because CountNamedTypes also reads it without holding the mutex.
struct LooseFile {
  std::timed_mutex mutex;
  std::map<std::pair<String, String>, LooseTable> tables;  // by name and definition
  std::atomic<int64_t> named = 0;
};

// The reference outlives the lock: a std::map does not move its elements, and none is taken out.
LooseFile& FileOf(SqliteConnection& connection) {
  static std::mutex mutex;
  static std::map<String, LooseFile> files;
  const std::lock_guard lock(mutex);
  return files[sqlite3_db_filename(connection.Handle(), "main")];
}

// `columns` must be quoted already and not be empty, which the callers see to. The row is fetched
// last in the condition, so none is read once each column has enough cells.
std::vector<CommonKind> ReadKinds(SqliteConnection& connection, const String& table, std::span<const String> columns,
                                  int enough, int64_t mostRows) {
  std::vector<CommonKind> kinds(columns.size());
  const auto isKnown = [&](const CommonKind& kind) { return kind.Count() >= enough; };
  SqliteStatement row(connection, "SELECT " + Join(columns, ", ") + " FROM " + QuoteName(table));
  for (int64_t rows = 0; rows < mostRows && !std::ranges::all_of(kinds, isKnown) && row.Next(); ++rows) {
    for (size_t i = 0; i < kinds.size(); ++i) {
      if (!isKnown(kinds[i])) kinds[i].Add(row, static_cast<int>(i));
    }
  }
  return kinds;
}

// The caller holds the file's mutex. The pointers in `open` stay valid, since nothing is added to
// the map meanwhile.
void LookForCells(SqliteConnection& connection, const String& name, LooseFile& file, LooseTable& table) {
  const Clock::time_point start = Clock::now();
  std::vector<std::optional<FieldType>*> open;
  std::vector<String> columns;
  for (auto& [column, type] : table.columns) {
    if (type) continue;
    open.push_back(&type);
    columns.push_back(QuoteName(column));
  }
  const std::vector<CommonKind> kinds = ReadKinds(connection, name, columns, kCellsOfColumn, kMostRows);
  for (size_t i = 0; i < kinds.size(); ++i) {
    *open[i] = kinds[i].Type();
    file.named += open[i]->has_value();
  }
  const Clock::time_point end = Clock::now();
  // A look that took 20 ms puts the next one off by 20 s.
  table.nextLook = end + kShareOfTime * (end - start);
}

// What a CAST gives SQLite tells of a table that it makes of the view, without running any of it.
std::map<String, FieldType> ReadCasts(SqliteConnection& connection, const String& view) {
  // Each table gets a name of its own, so one that could not be dropped is not in the way of the
  // next.
  static std::atomic<int> count = 0;
  const String made = Format("kelvo_casts_%d", ++count);
  connection.Execute("CREATE TEMP TABLE " + made + " AS SELECT * FROM " + QuoteName(view) + " LIMIT 0");
  std::map<String, FieldType> casts;
  for (SqliteStatement row(connection, "SELECT name, type FROM pragma_table_info(?, 'temp')", made); row.Next();) {
    if (DeclaresNoType(row.Text(1))) continue;
    Field field;
    ReadColumnType(row.Text(1), &field);
    casts.emplace(row.Text(0), field.type);
  }
  // SQLite refuses while a search is open. The table is empty, and goes with the connection.
  Ignore(Guarded([&] { connection.Execute("DROP TABLE temp." + made); }));
  return casts;
}

}  // namespace

// The definition is part of the key, so a table that was made anew under its old name is read
// afresh.
void NameTypesByCells(SqliteConnection& connection, const String& table, std::span<const int> columns, Fields* fields) {
  SqliteStatement definition(connection, "SELECT sql FROM sqlite_master WHERE name = ? COLLATE NOCASE", table);
  const String sql(definition.Next() ? definition.Text(0) : "");
  LooseFile& file = FileOf(connection);
  // Held during the reading too: whoever waits here finds the names ready and need not read a slow
  // view again.
  const std::lock_guard lock(file.mutex);
  const auto [found, isNew] = file.tables.try_emplace({table, sql});
  LooseTable& known = found->second;
  if (isNew && StartsWithNoCase(sql, "CREATE VIEW")) known.casts = ReadCasts(connection, table);
  for (const int column : columns) {
    const String& name = (*fields)[column].name;
    // Does nothing for a column that is known, whose type must not change.
    if (!known.casts.contains(name)) known.columns.try_emplace(name);
  }
  if (known.HasOpenColumns() && Clock::now() >= known.nextLook) LookForCells(connection, table, file, known);
  for (const int column : columns) {
    Field& field = (*fields)[column];
    const auto cast = known.casts.find(field.name);
    field.isLoose = cast == known.casts.end();
    // A column that is still open keeps the type that it came with.
    field.type = field.isLoose ? known.columns[field.name].value_or(field.type) : cast->second;
  }
}

int64_t CountNamedTypes(SqliteConnection& connection) {
  LooseFile& file = FileOf(connection);
  // Others do not wait for a slow view.
  const std::unique_lock lock(file.mutex, kLongestWait);
  // The count so far will do. The columns are looked at in a later call.
  if (!lock) return file.named;
  for (auto& [key, table] : file.tables) {
    if (!table.HasOpenColumns() || Clock::now() < table.nextLook) continue;
    // A table may have gone, or be in the midst of a change.
    table.nextLook = Clock::now() + std::chrono::seconds(1);
    // If this fails, the second set above holds; if not, LookForCells sets its own time.
    Ignore(Guarded([&] { LookForCells(connection, key.first, file, table); }));
  }
  return file.named;
}

}  // namespace kelvo::schema

namespace kelvo {

// Reads every row, not just the first cells, because the type is about to become a real one that
// all cells have to fit. A column without any cell keeps the type it was named by.
void SettleTypes(ITable& table, TableInfo* wanted) {
  std::vector<Field*> fields;
  std::vector<String> columns;
  for (Field& field : wanted->fields) {
    if (!field.isLoose) continue;
    fields.push_back(&field);
    columns.push_back(QuoteName(field.name));
  }
  if (fields.empty()) return;
  constexpr int kAll = std::numeric_limits<int>::max();
  const auto kinds = schema::ReadKinds(table.GetStore().Connection(), table.Entry()->tableName, columns, kAll, kAll);
  for (size_t i = 0; i < kinds.size(); ++i) {
    fields[i]->type = kinds[i].Type().value_or(fields[i]->type);
    fields[i]->length = schema::UsualLength(fields[i]->type);
    fields[i]->isLoose = false;
  }
}

}  // namespace kelvo
