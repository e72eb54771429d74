/*
 * Lets an SQL statement read a C++ ValueList as a table, kelvo_list, through a single bound
 * parameter. BindList binds the list's address, BestIndex asks SQLite to pass it to Filter, and
 * the cursor then walks the numbers first and the texts after them. Nothing is copied: the list
 * must stay alive and unchanged while the statement reads it.
 */
#include <sqlite3.h>

#include <new>

#include "base/sqlite.h"
#include "geodatabase/store/sql_functions.h"

namespace kelvo {
namespace {

// The tag must be the same in BindList and Filter, or SQLite yields null in place of the pointer.
constexpr char kListPointer[] = "kelvo_list";
constexpr int kArgumentColumn = 1;

struct ListCursor : sqlite3_vtab_cursor {
  const ValueList* list = nullptr;
  size_t position = 0;
};

ListCursor& CursorOf(sqlite3_vtab_cursor* cursor) { return *static_cast<ListCursor*>(cursor); }

int Connect(sqlite3* connection, void*, int, const char* const*, sqlite3_vtab** table, char**) {
  // A hidden column serves as the argument of a table-valued function, as in kelvo_list(?).
  const int declared = sqlite3_declare_vtab(connection, "CREATE TABLE x(value, list HIDDEN)");
  if (declared != SQLITE_OK) return declared;
  *table = new (std::nothrow) sqlite3_vtab{};
  return *table ? SQLITE_OK : SQLITE_NOMEM;
}

int Disconnect(sqlite3_vtab* table) {
  delete table;
  return SQLITE_OK;
}

int BestIndex(sqlite3_vtab*, sqlite3_index_info* plan) {
  for (int i = 0; i < plan->nConstraint; ++i) {
    const auto& constraint = plan->aConstraint[i];
    if (constraint.iColumn != kArgumentColumn || !constraint.usable) continue;
    // argvIndex 1 makes the argument arrive as arguments[0] in Filter; omit spares SQLite from
    // checking the constraint again.
    plan->aConstraintUsage[i] = {.argvIndex = 1, .omit = 1};
    plan->estimatedCost = 1;
    plan->estimatedRows = 100;
    return SQLITE_OK;
  }
  // Without its argument the table has no rows to give. This answer makes the planner look for
  // another order of the joins.
  return SQLITE_CONSTRAINT;
}

int Open(sqlite3_vtab*, sqlite3_vtab_cursor** cursor) {
  *cursor = new (std::nothrow) ListCursor{};
  return *cursor ? SQLITE_OK : SQLITE_NOMEM;
}

int Close(sqlite3_vtab_cursor* cursor) {
  // Deleted as the type that Open made, since the base has no virtual destructor.
  delete &CursorOf(cursor);
  return SQLITE_OK;
}

int Filter(sqlite3_vtab_cursor* cursor, int, const char*, int, sqlite3_value** arguments) {
  CursorOf(cursor).list = static_cast<const ValueList*>(sqlite3_value_pointer(arguments[0], kListPointer));
  CursorOf(cursor).position = 0;
  return CursorOf(cursor).list ? SQLITE_OK : SQLITE_MISUSE;
}

int Next(sqlite3_vtab_cursor* cursor) {
  ++CursorOf(cursor).position;
  return SQLITE_OK;
}

int AtEnd(sqlite3_vtab_cursor* cursor) {
  const ListCursor& at = CursorOf(cursor);
  // With 2 numbers and 3 texts, positions 0 and 1 are numbers, 2 to 4 texts, and 5 is the end.
  return at.position >= at.list->numbers.size() + at.list->texts.size();
}

int Column(sqlite3_vtab_cursor* cursor, sqlite3_context* context, int column) {
  if (column == kArgumentColumn) return SQLITE_OK;
  const ListCursor& at = CursorOf(cursor);
  if (at.position < at.list->numbers.size()) {
    sqlite3_result_int64(context, at.list->numbers[at.position]);
  } else {
    const String& text = at.list->texts[at.position - at.list->numbers.size()];
    sqlite3_result_text64(context, text.data(), text.size(), SQLITE_STATIC, SQLITE_UTF8);
  }
  return SQLITE_OK;
}

int RowId(sqlite3_vtab_cursor* cursor, sqlite3_int64* id) {
  *id = static_cast<sqlite3_int64>(CursorOf(cursor).position);
  return SQLITE_OK;
}

constexpr sqlite3_module kModule = [] {
  // With xCreate left null the table exists under its module's name without CREATE VIRTUAL TABLE;
  // without xUpdate it is read only.
  sqlite3_module module{};
  module.xConnect = Connect;
  module.xBestIndex = BestIndex;
  module.xDisconnect = Disconnect;
  module.xOpen = Open;
  module.xClose = Close;
  module.xFilter = Filter;
  module.xNext = Next;
  module.xEof = AtEnd;
  module.xColumn = Column;
  module.xRowid = RowId;
  return module;
}();

}  // namespace

void RegisterValueList(sqlite3* connection) {
  CheckSqlite(sqlite3_create_module(connection, "kelvo_list", &kModule, nullptr), connection);
}

// With no destructor given, the list stays the caller's. The const is cast away for SQLite's
// signature alone; Filter reads it as const again.
void BindList(sqlite3_stmt* statement, int parameter, const ValueList* list) {
  sqlite3_bind_pointer(statement, parameter, const_cast<ValueList*>(list), kListPointer, nullptr);
}

}  // namespace kelvo
