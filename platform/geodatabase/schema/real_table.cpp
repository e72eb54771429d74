/*
 * Describes a table or view from what the file says of it, without our own catalogue rows.
 * ReadRealTable takes the columns first, since the shape, the spatial index and the other indexes
 * are all told by positions in `info->fields`. Tables that are not registered, those with a null
 * guid, get more care: their untyped columns are judged by their cells, and columns with an
 * unknown collation are marked. Several questions are answered by preparing a statement and
 * watching whether SQLite refuses it. ReadDataColumns is a later step of its own, which adds
 * aliases and domains to fields already read.
 */
#include "geodatabase/schema/real_table.h"

#include "base/enum_values.h"
#include "base/log.h"
#include "geodatabase/schema/catalogue_sql.h"
#include "geodatabase/schema/cell_types.h"
#include "geodatabase/schema/column_types.h"
#include "geodatabase/schema/domains.h"
#include "geodatabase/schema/table_layout.h"
#include "sql/conversions.h"

namespace kelvo::schema {
namespace {

// In the columns z and m of gpkg_geometry_columns.
constexpr int kOptionalOrdinate = 2;

// Not `'A' || number || 'B'`.
bool IsQuoted(std::string_view sql) {
  // Takes off the outer quotes and then all doubled ones; a quote that is left means more than one
  // literal. 'it''s' leaves its and passes, while 'A' || 'B' leaves a single quote and does not.
  if (sql.size() < 2 || (sql.front() != '\'' && sql.front() != '"') || sql.back() != sql.front()) return false;
  return Replace(sql.substr(1, sql.size() - 2), String(2, sql.front()), "").find(sql.front()) == String::npos;
}

// Only a literal is a value that can be shown; any other default is an expression.
Variant DefaultOfColumn(std::string_view sql, FieldType type) {
  Variant value;
  if (IsQuoted(sql)) {
    value = Replace(sql.substr(1, sql.size() - 2), String(2, sql.front()), sql.substr(0, 1));
  } else if (EqualNoCase(sql, "true") || EqualNoCase(sql, "false")) {
    value = int32_t{EqualNoCase(sql, "true")};
  } else if (const auto integer = ParseInteger(sql)) {
    // Whole numbers are tried first, so that 5 stays an integer and only 5.5 goes on to the next
    // branch.
    value = *integer;
  } else if (const auto number = ParseNumber(sql)) {
    value = *number;
  }
  // A literal that does not fit the type of the field counts as no value too.
  return value.IsNothing() ? Variant() : FitValue(value, type).value_or(Variant());
}

void MakeObjectId(TableInfo* info, int position) {
  Field& field = info->fields[position];
  field.type = FieldType::OID;
  field.nullable = field.editable = field.isLoose = false;
  field.required = true;
  info->objectId = position;
}

// A registered class has only columns that it writes, a stranger's file must not make us compute, and another
// program's expression may call functions that we lack.
bool ShowsGenerated(SqliteConnection& connection, const DatasetEntry& entry, std::string_view column) {
  // Comes before the trial below, so that for such tables the expression is not even compiled.
  if (entry.guid != kNullGuid || ReadsOnlyStoredTables(connection)) return false;
  try {
    // Preparing is enough: SQLite looks up functions then, and no row is computed as the statement
    // is never stepped.
    SqliteStatement(connection, "SELECT " + QuoteName(column) + " FROM " + QuoteName(entry.tableName));
    return true;
  } catch (const HResultError&) {
    return false;
  }
}

// `untyped` holds positions in `fields`, not column numbers of SQLite, which differ once a
// generated column has been left out.
void ReadLooseTypes(SqliteConnection& connection, const DatasetEntry& entry, std::span<const int> untyped,
                    Fields* fields) {
  if (untyped.empty() || entry.guid != kNullGuid) return;
  for (const int field : untyped) (*fields)[field].isLoose = true;
  if (!ReadsOnlyStoredTables(connection)) NameTypesByCells(connection, entry.tableName, untyped, fields);
  // Waits for the types from the cells, because the length follows from the type.
  for (const int field : untyped) (*fields)[field].length = UsualLength((*fields)[field].type);
}

// Whether SQLite knows how to compare these columns. Android gives them an order of its own.
bool CanCompare(SqliteConnection& connection, const DatasetEntry& entry, std::span<const String> columns) {
  // An empty list would leave a WHERE with no column in it, which is no valid SQL.
  if (columns.empty()) return true;
  try {
    // For columns a and b the condition reads "a" < '' OR "b" < ''. A comparison needs the
    // collation of its column, so SQLite refuses the statement while preparing it if one is
    // unknown.
    SqliteStatement(connection,
                    "SELECT 1 FROM " + QuoteName(entry.tableName) + " WHERE " + Join(columns, " < '' OR ") + " < ''");
    return true;
  } catch (const HResultError&) {
    return false;
  }
}

void FindForeignOrders(SqliteConnection& connection, const DatasetEntry& entry, Fields* fields) {
  std::vector<String> names;
  for (const Field& field : *fields) names.push_back(QuoteName(field.name));
  // One statement clears all columns in the usual case; only after a refusal is each column tried
  // alone to find those to blame.
  if (CanCompare(connection, entry, names)) return;
  for (int i = 0; i < fields->Count(); ++i)
    (*fields)[i].hasForeignOrder = !CanCompare(connection, entry, {&names[i], 1});
}

void ReadColumns(FileReader& file, DatasetEntry& entry, TableInfo* info) {
  // Both hold positions in `info->fields`. Each is noted before the field is added, when the count
  // is still the position it will get.
  std::vector<int> keys, untyped;
  for (CachedStatement row = file.Query(R"(SELECT name, type, "notnull", dflt_value, pk, hidden
                                 FROM pragma_table_xinfo(?) WHERE hidden <> 1)",
                                        entry.tableName);
       row->Next();) {
    // The value 1, left out by the query, marks hidden columns of virtual tables; the other values
    // above zero mark generated columns.
    const bool isGenerated = row->Integer(5) != 0;
    if (isGenerated && !ShowsGenerated(file.Connection(), entry, row->Text(0))) continue;
    Field field;
    field.editable = !isGenerated;
    field.name = field.alias = field.modelName = row->Text(0);
    ReadColumnType(row->Text(1), &field);
    if (DeclaresNoType(row->Text(1))) untyped.push_back(info->fields.Count());
    field.defaultValue = DefaultOfColumn(row->Text(3), field.type);
    // Another program's column that computes its default needs no value from us, and refuses null by itself.
    const bool fillsItself = !row->IsNull(3) && field.defaultValue.IsNothing();
    if (fillsItself) entry.computedDefaults[info->fields.Count()] = row->Text(3);
    // A null here means that the caller may leave the value out, which holds for each column that
    // the file fills by itself, even one declared NOT NULL.
    field.nullable = row->Integer(2) == 0 || fillsItself || isGenerated;
    if (row->Integer(4) != 0) keys.push_back(info->fields.Count());
    info->fields.Add(std::move(field));
  }
  ReadLooseTypes(file.Connection(), entry, untyped, &info->fields);
  // Our own tables are spared these trial statements.
  if (entry.guid == kNullGuid) FindForeignOrders(file.Connection(), entry, &info->fields);
  // GeoPackage lets the first column of a view stand for its key. A computed one may be a count.
  const bool isComputed = !untyped.empty() && untyped[0] == 0;
  if (entry.isView && info->fields.Count() > 0 && !isComputed) keys = {0};
  // A key over two columns, or one of another type, gives no object id, and ReadRealTable then
  // makes the table read-only.
  if (keys.size() == 1 && info->fields[keys[0]].type == FieldType::BigInteger) MakeObjectId(info, keys[0]);
}

void ReadShapeColumn(FileReader& file, DatasetEntry* entry, TableInfo* info) {
  if (!file.HasTable("gpkg_geometry_columns")) return;
  for (CachedStatement row =
           file.Query("SELECT column_name, geometry_type_name, srs_id, z, m FROM gpkg_geometry_columns "
                      "WHERE table_name = ? COLLATE NOCASE LIMIT 1",
                      entry->tableName);
       row->Next();) {
    info->shape = info->fields.Find(row->Text(0));
    // The registered column may be missing from the fields; the table then goes on as one without
    // a shape.
    if (info->shape < 0) continue;
    Field& field = info->fields[info->shape];
    field.type = FieldType::Geometry;
    field.length = 0;
    field.required = true;
    field.geometryType = GeometryTypeOfColumn(row->Text(1));
    field.hasZ = row->Integer(3) != 0;
    field.hasM = row->Integer(4) != 0;
    // The file holds 0, 1 or 2 here: 1 and 2 both set `hasZ`, and only 2 also marks z as optional.
    // The same goes for m.
    entry->optionalZ = row->Integer(3) == kOptionalOrdinate;
    entry->optionalM = row->Integer(4) == kOptionalOrdinate;
    entry->geometryType = ToUpper(row->Text(1));
    entry->srsId = row->Integer32(2);
    const String tree = SpatialIndexName(entry->tableName, field.name);
    // The tree refers to rows by their integer key, so it is of no use without an object id.
    if (info->objectId >= 0 && file.HasTable(tree) && file.FollowsTable(tree, entry->tableName))
      entry->spatialIndex = tree;
  }
}

// Those over expressions or over a part of the rows say nothing about fields.
void ReadIndexes(FileReader& file, const DatasetEntry& entry, TableInfo* info) {
  // Gives one row for each key column, those of one index together and in key order. The filter on
  // c.key drops the row id that SQLite appends to an index.
  for (CachedStatement row = file.Query(R"(SELECT i.name, i."unique", c.name, c."desc"
                                 FROM pragma_index_list(?) i, pragma_index_xinfo(i.name) c
                                 WHERE c.key AND NOT i.partial ORDER BY i.seq DESC, c.seqno)",
                                        entry.tableName);
       row->Next();) {
    // A new name opens a new entry, so the direction of the first column stands for the whole
    // index. An index on (a, b DESC) gives two rows but one entry, which counts as ascending.
    if (info->indexes.empty() || info->indexes.back().name != row->Text(0)) {
      info->indexes.push_back({String(row->Text(0)), {}, row->Integer(3) == 0, row->Integer(1) != 0});
    }
    info->indexes.back().fields.push_back(row->IsNull(2) ? -1 : info->fields.Find(row->Text(2)));
  }
  // The whole index goes and not just the unknown column: a unique one over a and an expression
  // would otherwise claim that a alone is unique.
  std::erase_if(info->indexes,
                [](const Index& index) { return std::count(index.fields.begin(), index.fields.end(), -1) > 0; });
}

// That of a narrower field serves a wider one if it could hold all values.
bool Serves(const Domain& known, const Domain& told) {
  // For ranges both ends must fit: a known 0 to 255 serves a told 0 to 100, but not 0 to 70000.
  return known.type == told.type && known.codes.size() >= told.codes.size() &&
         (told.type != DomainType::Range || (Allows(known, told.low) && Allows(known, told.high)));
}

// GeoPackage's constraints have no type, as our domains do: one for texts and numbers becomes two domains.
DomainPtr DomainFor(FileReader& file, std::string_view constraint, FieldType type, Domains* domains) {
  // Indexed by Cell::Kind, so the order must follow that enum; the assertion checks only the
  // number of entries.
  static constexpr const char* kKinds[] = {"", "_integer", "_real", "_text", "_blob", "_date"};
  static_assert(std::size(kKinds) == ValueCount<Cell::Kind>());
  const Cell::Kind kind = CellKindOf(type);
  std::shared_ptr<Domain> told;
  String name(constraint);
  // Tries the plain name, then the one with the suffix. If "size" is already a domain of integers
  // and a text field asks for it, the first round finds no match and the second adds "size_text",
  // which later fields of that type find by name.
  for (const char* suffix : {"", kKinds[kind]}) {
    name += suffix;
    const auto found = domains->find(name);
    const DomainPtr known = found == domains->end() ? nullptr : found->second;
    if (known && known->fieldType == type) return known;
    if (!told) told = ReadConstraint(file, constraint, type);
    // With nothing readable in the file, a known domain of the same kind is still good enough.
    if (known && CellKindOf(known->fieldType) == kind && (!told || Serves(*known, *told))) return known;
    if (!told) return nullptr;
    if (!known) {
      told->name = name;
      return domains->emplace(name, told).first->second;
    }
  }
  // Both names are taken by domains that do not serve this field.
  return nullptr;
}

}  // namespace

bool ReadRealTable(FileReader& file, DatasetEntry* entry, TableInfo* info) {
  SqliteConnection& connection = file.Connection();
  // Must come before anything that could run a view or a virtual table on such a connection.
  if (ReadsOnlyStoredTables(connection) && !IsTable(connection, entry->tableName)) return false;
  if (!file.HasTable(entry->tableName)) return false;
  entry->isView = file.IsView(entry->tableName);
  entry->ourTriggers = file.OurTriggers(entry->tableName);

  try {
    ReadColumns(file, *entry, info);
  } catch (const HResultError& error) {
    // A virtual table may need an extension that only another program has.
    const bool isVirtual = QueryNumber(connection,
                                       "SELECT 1 FROM sqlite_master WHERE name = ? COLLATE NOCASE AND rootpage = 0 AND "
                                       "type = 'table'",
                                       entry->tableName) != 0;
    const bool isOfClient = ReadsOnlyStoredTables(connection);
    // Only a view or virtual table that SQLite itself refuses may be left out; any other failure
    // would hide a real problem with the file and goes on to the caller.
    if (error.code != E_DATABASE || isOfClient || !(entry->isView || isVirtual)) throw;
    ServerLogger::LogMessage(
        kLogDegraded, "ReadCatalogue", 0,
        Format("The %s '%s' is left out: %s", isVirtual ? "table" : "view", entry->tableName, error.text));
    return false;
  }
  ReadShapeColumn(file, entry, info);
  info->isView = entry->isView;
  // Without an object id no single row could be addressed for an edit.
  info->editable = !entry->isView && info->objectId >= 0;
  info->classId = info->shape >= 0 ? kFeatureClassId : kTableClassId;
  ReadIndexes(file, *entry, info);
  return true;
}

// Expects the aliases and domains of the catalogue to be set already, as it weighs what it finds
// against them.
void ReadDataColumns(FileReader& file, std::string_view table, TableInfo* info, Domains* domains) {
  if (!file.HasTable("gpkg_data_columns")) return;
  // Our tables stand there as we spell them, and are found by the index.
  const String query = String(
                           "SELECT column_name, nullif(name, column_name), constraint_name, title "
                           "FROM gpkg_data_columns WHERE table_name = ?") +
                       (info->registered ? "" : " COLLATE NOCASE");
  for (CachedStatement row = file.Query(query, table); row->Next();) {
    const int position = info->fields.Find(row->Text(0));
    if (position < 0) continue;
    Field& field = info->fields[position];
    // We write the alias into both: the one that differs is another program's.
    const bool isByName = !row->Text(1).empty() && row->Text(1) != field.alias;
    // With a known alias "Population", a name "Population" and a title "People", the name tells
    // nothing new and the title wins. If the name were "Inhabitants", it would win. An empty text
    // leaves the alias alone.
    if (const std::string_view alias = row->Text(isByName ? 1 : 3); !alias.empty()) field.alias = alias;
    // A domain that already bears the name of the constraint is kept, without reading the
    // constraint again.
    if (row->IsNull(2) || (field.domain && EqualNoCase(field.domain->name, row->Text(2)))) continue;

    if (DomainPtr domain = DomainFor(file, row->Text(2), field.type, domains)) field.domain = std::move(domain);
  }
}

}  // namespace kelvo::schema
