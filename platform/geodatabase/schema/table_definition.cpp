/*
 * Edits stored CREATE TABLE statements for changes that ALTER TABLE does not offer: types,
 * defaults, UNIQUE and AUTOINCREMENT. Words splits a statement, FindColumn and EndOfPrimaryKey
 * turn the words into offsets, and the text is edited there, so that the rest of the statement
 * stays as it was written. The changed rows go to RewriteSchema, which an open SchemaBatch can
 * hold back. The rows of the table itself are not converted, so a default that they take from the
 * old statement must be written into them first.
 */
#include "geodatabase/schema/table_definition.h"

#include <sqlite3.h>

#include <algorithm>
#include <cctype>
#include <map>
#include <vector>

#include "base/text.h"
#include "geodatabase/schema/catalogue_sql.h"
#include "geodatabase/schema/cell_types.h"
#include "geodatabase/schema/column_types.h"
#include "geodatabase/schema/schema_batch.h"
#include "geodatabase/store/sql_functions.h"

namespace kelvo::schema {
namespace {

// Each of these ends a column's type, and also the value behind DEFAULT, so `DEFAULT 5 NOT NULL`
// has the value 5.
constexpr std::string_view kEndsOfType[] = {"CONSTRAINT", "PRIMARY", "NOT",        "NULL",      "UNIQUE", "CHECK",
                                            "DEFAULT",    "COLLATE", "REFERENCES", "GENERATED", "AS"};

bool IsOfWord(char letter) {
  const auto byte = static_cast<unsigned char>(letter);
  // Bytes above 0x7F are parts of UTF-8 letters, which SQLite allows in names without quotes.
  return std::isalnum(byte) || byte == '_' || byte == '$' || byte > 0x7F;
}

// Walks SQL that SQLite has accepted, word by word. What stands in brackets or quotes is one word.
class Words {
 public:
  // Starting at an offset lets a caller enter a bracket: from just behind the '(' its inner words
  // come singly. Next runs at once, so the first word is ready.
  Words(std::string_view sql, size_t start) : m_sql(sql), m_end(start) { Next(); }

  bool IsAtEnd() const { return m_start >= m_sql.size(); }
  size_t Start() const { return m_start; }
  size_t End() const { return m_end; }
  std::string_view Word() const { return m_sql.substr(m_start, m_end - m_start); }

  void Next() {
    m_start = SkipSpace(m_end);
    m_end = IsAtEnd() ? m_start : EndOf(m_start);
  }

 private:
  size_t SkipSpace(size_t at) const {
    while (at < m_sql.size()) {
      const std::string_view rest = m_sql.substr(at);
      if (std::isspace(static_cast<unsigned char>(rest[0]))) {
        ++at;
      } else if (rest.starts_with("--")) {
        // The line feed is left for the next turn, which skips it as space.
        at = std::min(m_sql.find('\n', at), m_sql.size());
      } else if (rest.starts_with("/*")) {
        const size_t end = m_sql.find("*/", at + 2);
        at = end == m_sql.npos ? m_sql.size() : end + 2;
      } else {
        break;
      }
    }
    return at;
  }

  // A doubled quote ends one text and begins the next.
  size_t EndOfQuoted(size_t at, char quote) const {
    // In 'it''s' the first find stops at offset 3. Offset 4 is a quote too, so the search goes on
    // from 5, finds offset 6 and returns 7. SQLite knows no doubled ']', so the first one ends the
    // name.
    size_t end = at;
    do {
      end = m_sql.find(quote, end + 1);
      if (end == m_sql.npos) return m_sql.size();
      ++end;
    } while (end < m_sql.size() && m_sql[end] == quote && quote != ']');
    return end;
  }

  size_t EndOf(size_t at) const {
    const char first = m_sql[at];
    if (first == '"' || first == '\'' || first == '`') return EndOfQuoted(at, first);
    if (first == '[') return EndOfQuoted(at, ']');
    // Goes through the bracket word by word, and into inner brackets by recursion, so a ')' in a
    // text, a quoted name or a comment does not close it. `(10, 2)` is one word.
    if (first == '(') {
      size_t inner = SkipSpace(at + 1);
      while (inner < m_sql.size() && m_sql[inner] != ')') inner = SkipSpace(EndOf(inner));
      return std::min(inner + 1, m_sql.size());
    }
    // A character that belongs to no word stands alone, such as ',' or ')'. FindColumn needs this
    // to see where a column ends.
    size_t end = at + 1;
    while (IsOfWord(first) && end < m_sql.size() && IsOfWord(m_sql[end])) ++end;
    return end;
  }

  std::string_view m_sql;
  size_t m_start = 0, m_end;
};

// Where the words of one column stand.
struct ColumnPlace {
  // Offsets into the statement that was searched, which an edit before them makes stale. Equal
  // offsets of the type mean that there is none, and a `standardEnd` of 0 means no DEFAULT.
  size_t type = 0, typeEnd = 0;
  size_t standard = 0, standardEnd = 0;  // DEFAULT and its value
  bool isUnique = false;
};

std::optional<ColumnPlace> FindColumn(std::string_view sql, std::string_view column) {
  // In `CREATE TABLE t(a VARCHAR(10) DEFAULT 'x' NOT NULL, b)` the walk enters the bracket at
  // offset 14. For `a` the type is 17 to 28, and DEFAULT with its value 29 to 40. For `b`, which
  // has no type, both offsets are the end of its name.
  Words head(sql, 0);
  while (!head.IsAtEnd() && !head.Word().starts_with('(')) head.Next();
  if (head.IsAtEnd()) return {};
  for (Words words(sql, head.Start() + 1); !words.IsAtEnd() && words.Word() != ")"; words.Next()) {
    const bool isWanted = EqualNoCase(Unquoted(words.Word()), column);
    ColumnPlace place{words.End(), words.End()};
    words.Next();
    const auto endsColumn = [&] { return words.IsAtEnd() || words.Word() == "," || words.Word() == ")"; };
    const auto endsType = [&] {
      return std::ranges::any_of(kEndsOfType, [&](std::string_view word) { return EqualNoCase(words.Word(), word); });
    };
    if (!endsColumn() && !endsType()) place.type = words.Start();
    for (; !endsColumn() && !endsType(); words.Next()) place.typeEnd = words.End();
    while (!endsColumn()) {
      // This sees only a UNIQUE at the column itself, not one that stands as a constraint of the
      // table.
      place.isUnique |= EqualNoCase(words.Word(), "UNIQUE");
      const bool isDefault = EqualNoCase(words.Word(), "DEFAULT");
      if (isDefault) place.standard = words.Start();
      words.Next();
      // The value has one word at least, which may be NULL.
      if (!isDefault) continue;
      // A value can be several words, as -1 is, and runs to the next word that begins a
      // constraint.
      do {
        place.standardEnd = words.End();
        words.Next();
      } while (!endsColumn() && !endsType());
    }
    if (isWanted) return place;
    if (words.IsAtEnd() || words.Word() == ")") break;
  }
  return {};
}

// Where AUTOINCREMENT belongs, behind the column's PRIMARY KEY or in that of the table.
std::optional<size_t> EndOfPrimaryKey(std::string_view sql) {
  Words words(sql, 0);
  while (!words.IsAtEnd() && !words.Word().starts_with('(')) words.Next();
  if (words.IsAtEnd()) return {};
  for (words = Words(sql, words.Start() + 1); !words.IsAtEnd() && words.Word() != ")"; words.Next()) {
    if (!EqualNoCase(words.Word(), "PRIMARY")) continue;
    words.Next();
    // The word here is KEY. With `PRIMARY KEY ASC ON CONFLICT FAIL` the place moves behind ASC and
    // then behind FAIL, since SQLite takes AUTOINCREMENT only after both.
    size_t end = words.End();
    words.Next();
    // A bracket behind KEY makes it the table's constraint, where the place is just before the
    // ')', as in `PRIMARY KEY(id AUTOINCREMENT)`.
    if (words.Word().starts_with('(')) return words.End() - 1;
    if (EqualNoCase(words.Word(), "ASC")) {
      end = words.End();
      words.Next();
    }
    if (EqualNoCase(words.Word(), "ON")) {
      words.Next();
      words.Next();
      end = words.End();
    }
    return end;
  }
  return {};
}

std::optional<SchemaRow> ReadDefinition(SqliteConnection& connection, std::string_view table) {
  SqliteStatement row(
      connection, "SELECT rowid, name, sql FROM sqlite_master WHERE type = 'table' AND name = ? COLLATE NOCASE", table);
  if (!row.Next()) return {};
  return SchemaRow{row.Integer(0), String(row.Text(1)), String(row.Text(2))};
}

// `columns` is the key that matches an index with a constraint: the names in lower case, each in
// hex, with commas between. 'Name' gives 6E616D65, and a comma within a name cannot be taken for a
// separator. `isOurs` marks an index that a UNIQUE at its column can replace.
struct UniqueIndex {
  String columns, name, firstColumn;
  bool isConstraint = false, isOurs = false;
};

// By their columns.
std::vector<UniqueIndex> ReadUniqueIndexes(SqliteConnection& connection, std::string_view table) {
  std::vector<UniqueIndex> indexes;
  // Origin 'c' is an index made by CREATE INDEX; the others belong to constraints. Partial indexes
  // are left out, as they do not hold for the whole table.
  for (SqliteStatement row(connection, R"(
      SELECT i.name, i.origin <> 'c', i.name GLOB 'index_*', group_concat(hex(lower(c.name))), count(*), max(c.desc),
        max(c.coll <> 'BINARY'), max(c.name)
      FROM pragma_index_list(?1) i JOIN pragma_index_xinfo(i.name) c ON c.key
      WHERE i."unique" AND NOT i.partial GROUP BY i.seq)",
                           table);
       row.Next();) {
    const bool isConstraint = row.Integer(1) != 0;
    // Only a single ascending column with BINARY collation will do, since the UNIQUE is put at one
    // column and says nothing of order or collation.
    const bool isPlain = row.Integer(4) == 1 && !row.Integer(5) && !row.Integer(6);
    indexes.push_back({String(row.Text(3)), String(row.Text(0)), String(row.Text(7)), isConstraint,
                       !isConstraint && isPlain && row.Integer(2) != 0});
  }
  return indexes;
}

// The names that SQLite itself gives to the indexes of the constraints, by their columns.
std::map<String, String> NamesOfConstraints(std::string_view definition, std::string_view table) {
  // Runs the definition in an empty database in memory and reads back what SQLite made of it, so
  // that names like sqlite_autoindex_t_1 get SQLite's own numbers. The store's functions are
  // registered because the definition may call them. It throws if the statement does not run
  // there.
  SqliteConnection scratch;
  scratch.Open(":memory:", SqliteOpen::create);
  RegisterStoreFunctions(scratch.Handle());
  scratch.Execute(definition);
  std::map<String, String> names;
  for (const UniqueIndex& index : ReadUniqueIndexes(scratch, table)) names.emplace(index.columns, index.name);
  return names;
}

// Gives the table's indexes the names of the constraints that they serve. False when these do not fit, or when the
// definition needs something of its file: the indexes then stay what they are.
bool RenameIndexes(std::string_view definition, std::string_view table, const std::vector<UniqueIndex>& indexes,
                   const StoredDefinitions& definitions, std::vector<SchemaRow>* rows) {
  std::map<String, String> names;
  try {
    names = NamesOfConstraints(definition, table);
  } catch (const HResultError&) {
    return false;
  }
  // Each constraint of the new definition must find an index with the same columns, whose row then
  // takes the constraint's name and gives up its SQL.
  for (const auto& [columns, name] : names) {
    const auto serves = [&](const UniqueIndex& index) { return index.columns == columns; };
    // A constraint that doubles an index keeps its own.
    auto index = std::ranges::find_if(indexes, [&](const auto& each) { return each.isConstraint && serves(each); });
    if (index == indexes.end()) index = std::ranges::find_if(indexes, serves);
    const auto stored = index == indexes.end() ? definitions.end() : definitions.find(index->name);
    // `rows` may be partly filled by now, so MendDefinition clears it when this fails.
    if (stored == definitions.end()) return false;
    rows->push_back({stored->second.row, name, std::nullopt});
  }
  return true;
}

String InsertUnique(String sql, std::string_view column) {
  const std::optional<ColumnPlace> place = FindColumn(sql, column);
  // It goes right behind the type: `name TEXT NOT NULL` becomes `name TEXT UNIQUE NOT NULL`.
  return !place || place->isUnique ? sql : sql.insert(place->typeEnd, " UNIQUE");
}

// The column that a type declares, and how much of it the field needs.
bool IsTooNarrow(std::string_view declared, const Field& field) {
  Field column;
  ReadColumnType(declared, &column);
  if (IsWider(field.type, column.type)) return true;
  // A length of 0 is no limit. A column of length 50 is too narrow for a field of 80 or of 0,
  // while a column of 0 takes a text of either.
  if (column.type != FieldType::String || field.type != FieldType::String || column.length == 0) return false;
  return field.length == 0 || field.length > column.length;
}

bool IsTooWide(std::string_view declared, const Field& field) {
  Field column;
  ReadColumnType(declared, &column);
  // Only the type counts here, not the length, and a column that declares no type is never too
  // wide.
  return !DeclaresNoType(declared) && IsWider(column.type, field.type);
}

// Rows that are older than their column have its default without holding it.
void WriteDefaultIntoRows(SqliteConnection& connection, const String& table, const String& column,
                          const String& standard) {
  // Such a row takes its default from the statement whenever it is read, so a new default would
  // change its value. The temp table turns the default's SQL into a value, and setting the column
  // to itself stores that value in the row. IS matches NULL as well, so where there was no default
  // the rows come to hold their NULL.
  connection.Execute(Format("CREATE TEMP TABLE kelvo_default(cell%s)", DefaultClause(standard)));
  connection.Execute("INSERT INTO temp.kelvo_default DEFAULT VALUES");
  ExecuteWithoutTriggers(connection, Format("UPDATE %1 SET %2 = %2 WHERE %2 IS (SELECT cell FROM temp.kelvo_default)",
                                            QuoteName(table), QuoteName(column)));
  connection.Execute("DROP TABLE temp.kelvo_default");
}

// Empty for none.
String DefaultOf(const Field& field) {
  const String literal = StoredLiteral(field.defaultValue, field.type);
  return literal == "NULL" ? String() : " DEFAULT " + literal;
}

}  // namespace

String Unquoted(std::string_view word) {
  // Within quotes the quote itself is doubled, so "a""b" gives a"b. A word that begins with a
  // letter or digit has no quotes to lose.
  if (word.size() < 2 || IsOfWord(word.front())) return String(word);
  const char quote = word.back();
  return Replace(word.substr(1, word.size() - 2), String(2, quote), String(1, quote));
}

StoredDefinitions ReadDefinitions(SqliteConnection& connection) {
  StoredDefinitions definitions;
  for (SqliteStatement row(connection, "SELECT rowid, name, sql FROM sqlite_master WHERE type IN ('table', 'index')");
       row.Next();) {
    // A NULL is kept apart from an empty text, as it marks the index of a constraint.
    std::optional<String> sql;
    if (!row.IsNull(2)) sql = row.Text(2);
    definitions.emplace(row.Text(1), SchemaRow{row.Integer(0), String(row.Text(1)), std::move(sql)});
  }
  return definitions;
}

// Reads the definitions of the whole file for one table, so whoever mends many should read them
// once and use the other overload. Without `before` only narrow types and unique indexes are seen
// to.
void MendDefinition(SqliteConnection& connection, const String& table, const Fields& fields) {
  MendDefinition(connection, ReadDefinitions(connection), table, fields);
}

// Compares the fields with the columns, writes former defaults into the rows, edits a copy of the
// statement, and rewrites the schema only if something has to change. `before` holds the fields as
// they were: only a field that is found there can get a narrower type or another default.
void MendDefinition(SqliteConnection& connection, const StoredDefinitions& definitions, const String& table,
                    const Fields& fields, const Fields* before) {
  const std::vector<UniqueIndex> indexes = ReadUniqueIndexes(connection, table);
  std::map<String, String> types, defaults, formerDefaults;
  for (SqliteStatement row(connection, "SELECT name, type, dflt_value FROM pragma_table_info(?) WHERE NOT pk", table);
       row.Next();) {
    const String name(row.Text(0));
    const int position = fields.Find(name), former = before ? before->Find(name) : -1;
    if (position < 0) continue;
    const Field& field = fields[position];
    if (IsTooNarrow(row.Text(1), field) || (former >= 0 && IsTooWide(row.Text(1), field))) {
      types[name] = ColumnType(field);
    }
    if (former < 0 || DefaultOf((*before)[former]) == DefaultOf(field)) continue;
    defaults[name] = DefaultOf(field);
    // The default as the file has it, which is what the rows show, and not what `before` says.
    formerDefaults[name] = row.Text(2);
  }
  for (const auto& [column, standard] : formerDefaults) WriteDefaultIntoRows(connection, table, column, standard);
  const bool declares = std::ranges::any_of(indexes, &UniqueIndex::isOurs);
  if (types.empty() && defaults.empty() && !declares) return;

  const auto stored = definitions.find(table);
  if (stored == definitions.end()) return;
  SchemaRow definition = stored->second;
  String& sql = *definition.sql;
  for (const auto& [column, type] : types) {
    // Sought anew for each column, since every edit shifts the offsets behind it.
    const std::optional<ColumnPlace> place = FindColumn(sql, column);
    if (place) sql.replace(place->type, place->typeEnd - place->type, type);
  }
  for (const auto& [column, standard] : defaults) {
    const std::optional<ColumnPlace> place = FindColumn(sql, column);
    if (!place) continue;
    const bool hasDefault = place->standardEnd > 0;
    const size_t start = hasDefault ? place->standard : place->typeEnd;
    // An empty `standard` leaves only a blank, which removes the DEFAULT. When 5 becomes 7, `
    // DEFAULT 7 ` takes the place of `DEFAULT 5`.
    sql.replace(start, hasDefault ? place->standardEnd - start : 0, standard + " ");
  }
  // Kept for the case that the indexes cannot be renamed: types and defaults are then written
  // without the new UNIQUEs.
  const String changed = sql;
  for (const UniqueIndex& index : indexes) {
    if (index.isOurs) sql = InsertUnique(std::move(sql), index.firstColumn);
  }
  std::vector<SchemaRow> rows;
  if (!declares || !RenameIndexes(sql, table, indexes, definitions, &rows)) {
    sql = changed;
    rows.clear();
    if (types.empty() && defaults.empty()) return;
  }
  rows.push_back(std::move(definition));
  RewriteSchema(connection, std::move(rows));
}

void ChangeColumnType(SqliteConnection& connection, std::string_view table, std::string_view column,
                      std::string_view type) {
  std::optional<SchemaRow> definition = ReadDefinition(connection, table);
  const std::optional<ColumnPlace> place = definition ? FindColumn(*definition->sql, column) : std::nullopt;
  if (!place) return;
  definition->sql->replace(place->type, place->typeEnd - place->type, type);
  RewriteSchema(connection, {*std::move(definition)});
}

void AddComputedDefault(SqliteConnection& connection, std::string_view table, std::string_view column,
                        std::string_view expression) {
  std::optional<SchemaRow> definition = ReadDefinition(connection, table);
  const std::optional<ColumnPlace> place = definition ? FindColumn(*definition->sql, column) : std::nullopt;
  if (!place) return;
  // SQLite takes an expression as a default only in brackets.
  definition->sql->insert(place->typeEnd, Format(" DEFAULT (%s)", expression));
  RewriteSchema(connection, {*std::move(definition)});
}

bool MakeKeyRising(SqliteConnection& connection, std::string_view table, std::string_view key) {
  std::optional<SchemaRow> definition = ReadDefinition(connection, table);
  const std::optional<size_t> place = definition ? EndOfPrimaryKey(*definition->sql) : std::nullopt;
  if (!place) return false;
  definition->sql->insert(*place, " AUTOINCREMENT");
  // A trial in memory, since SQLite does not check what is written to sqlite_master. It takes
  // AUTOINCREMENT only for an INTEGER PRIMARY KEY, and what it refuses here leaves the file as it
  // was.
  try {
    NamesOfConstraints(*definition->sql, table);
  } catch (const HResultError&) {
    return false;
  }
  // Its own batch, flushed here, puts the new statement in force before the sequence is set,
  // instead of leaving it noted in a batch that is already open.
  SchemaBatch atOnce(connection);
  RewriteSchema(connection, {*std::move(definition)});
  atOnce.Flush();
  // max gives a row for an empty table too, so `seq` is then 0. With a highest key of 41 the next
  // row gets 42, even if 41 is deleted before.
  connection.Execute(Format("INSERT INTO sqlite_sequence(name, seq) SELECT %s, ifnull(max(%s), 0) FROM %s",
                            QuoteText(table), QuoteName(key), QuoteName(table)));
  return true;
}

// SQLite tells a default without its brackets; in them, a word would be taken for a column.
String DefaultClause(const String& sql) {
  if (sql.empty()) return {};
  // Words such as 5, NULL or CURRENT_TIMESTAMP and quoted names stand bare, while -1 or 'x' gets
  // brackets. The line feed before the ')' ends a `--` comment in the expression, which would
  // otherwise swallow the bracket.
  const bool isWord = std::string_view("\"`[").find(sql.front()) != String::npos || std::ranges::all_of(sql, IsOfWord);
  return Format(isWord ? " DEFAULT %s" : " DEFAULT (%s\n)", sql);
}

String RetypeInSql(String sql, std::string_view column, std::string_view former, std::string_view type) {
  const std::optional<ColumnPlace> place = FindColumn(sql, column);
  // A column that is not found, has no type or has another than `former` leaves the statement
  // unchanged, which Redeclare takes to mean that nothing is to be done.
  const size_t size = place ? place->typeEnd - place->type : 0;
  if (size > 0 && EqualNoCase(std::string_view(sql).substr(place->type, size), former))
    sql.replace(place->type, size, type);
  return sql;
}

// A name is matched without its quotes and in either case, so old, "OLD" and [Old] all count,
// while a text in single quotes stays as it is.
String RenameInSql(std::string_view sql, std::string_view before, std::string_view after) {
  String renamed;
  size_t copied = 0;
  // Brackets are entered here, since the name may stand in them.
  for (size_t start = 0; start < sql.size();) {
    const Words words(sql, start);
    if (words.IsAtEnd()) break;
    start = words.Word().starts_with('(') ? words.Start() + 1 : words.End();
    if (words.Word().starts_with('\'') || !EqualNoCase(Unquoted(words.Word()), before)) continue;
    renamed.append(sql.substr(copied, words.Start() - copied)).append(QuoteName(after));
    copied = words.End();
  }
  return renamed.append(sql.substr(copied));
}

}  // namespace kelvo::schema
