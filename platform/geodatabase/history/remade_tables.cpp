#include "geodatabase/history/remade_tables.h"

#include <sqlite3.h>

#include <algorithm>
#include <limits>
#include <ranges>

#include "base/text.h"
#include "geodatabase/history/first_rows.h"
#include "geodatabase/history/history_state.h"
#include "geodatabase/history/image_index.h"
#include "geodatabase/history/portions.h"
#include "geodatabase/history/row_matching.h"
#include "geodatabase/schema/catalogue_sql.h"
#include "geodatabase/schema/column_types.h"
#include "geodatabase/schema/global_ids.h"
#include "geodatabase/schema/read_transaction.h"
#include "geodatabase/schema/stored_reference.h"
#include "geodatabase/schema/table_definition.h"
#include "geodatabase/schema/table_layout.h"
#include "geodatabase/store/sql_functions.h"
#include "geometry/projection.h"
#include "geometry/stored.h"

namespace kelvo::history {
namespace {

// The catalogue keeps the fields of columns that the table has lost.
struct KnownField {
  Field field;
  int64_t place = 0;
};
using KnownFields = std::map<String, KnownField, NoCaseLess>;

KnownFields ReadKnownFields(SqliteConnection& connection, int32_t dataset) {
  KnownFields known;
  for (SqliteStatement row(connection, "SELECT name, type, length, position FROM kelvo_field WHERE dataset = ?",
                           dataset);
       row.Next();) {
    Field field;
    field.name = row.Text(0);
    field.type = static_cast<FieldType>(row.Integer(1));
    field.length = row.Integer32(2);
    known.emplace(field.name, KnownField{field, row.Integer(3)});
  }
  return known;
}

// Of the one field of that type. Empty when there is none.
String NameOfType(const KnownFields& known, FieldType type) {
  const auto found = std::ranges::find_if(known, [&](const auto& item) { return item.second.field.type == type; });
  return found == known.end() ? String() : found->first;
}

constexpr char kProject[] = "kelvo_project";

// From now on that function brings a shape into the other reference. It gives NULL for one without a place there.
void OfferProjection(SqliteConnection& connection, ISpatialReference* from, ISpatialReference* to, int32_t srsId) {
  struct Way {
    std::shared_ptr<const Projector> projector;
    int32_t srsId;
  };
  const auto project = [](sqlite3_context* call, int, sqlite3_value** arguments) {
    const HRESULT result = Guarded([&] {
      const auto& way = *static_cast<const Way*>(sqlite3_user_data(call));
      const std::string_view stored = BytesOf(arguments[0]);
      Shape shape;
      if (!TryReadStored(stored, nullptr, &shape) || shape.IsEmpty()) return sqlite3_result_value(call, arguments[0]);
      if (!way.projector->Apply(&shape)) return;
      String bytes;
      const bool isMulti = StartsWithNoCase(ReadStoredHeader(stored).typeName, "MULTI");
      RewriteStored(shape, way.srsId, &bytes, isMulti ? StoredForm::multi : StoredForm::single);
      sqlite3_result_blob64(call, bytes.data(), bytes.size(), SQLITE_TRANSIENT);
    });
    if (Failed(result)) sqlite3_result_error(call, "A shape could not be projected.", -1);
  };
  CheckSqlite(sqlite3_create_function_v2(connection.Handle(), kProject, 1, SQLITE_UTF8,
                                         new Way{Projector::Create(from, to), srsId}, project, nullptr, nullptr,
                                         [](void* way) { delete static_cast<Way*>(way); }),
              connection.Handle());
}

struct Column {
  String name, definition, value;
  int64_t place = 0;
  String before;  // its name in the other program's table; empty for one that this lacks
  bool lacksTimes = false;
};

String RowsOf(int32_t dataset) { return Format("temp.kelvo_row_%d", dataset); }

class TableCopy {
 public:
  TableCopy(HistoryState& state, const DatasetEntry& entry)
      : m_state(state),
        m_connection(state.store.Connection()),
        m_entry(entry),
        m_info(*entry.table),
        m_known(ReadKnownFields(m_connection, entry.id)),
        m_history(ClassHistory::Read(m_connection, entry.id)),
        m_missing(FindMissingColumns(state, entry)) {
    m_key = NameOfType(m_known, FieldType::OID);
    if (m_key.empty()) m_key = m_info.objectId < 0 ? "object_id" : m_info.fields[m_info.objectId].name;
    if (m_info.shape >= 0) m_shape = "t." + QuoteName(m_info.fields[m_info.shape].name);
  }

  void MakeAhead() {
    if (FindFormerReference()) return;
    FindOwnRow();
    ReadColumns();
    CreateCopy();
    const HistoryState::CopyAhead ahead{Describe(), DataVersion()};
    {
      const schema::ReadTransaction reading(m_connection);
      FindRows();
    }
    CopyRows();
    if (const Column* shape = ShapeColumn()) schema::IndexCopy(m_connection, m_entry, m_key, shape->name);
    m_state.copiesAhead[m_entry.id] = ahead;
  }

  // Whether the copy that was made ahead still holds what their table does.
  bool IsRight() {
    const HistoryState::CopyAhead& ahead = m_state.copiesAhead.at(m_entry.id);
    if (ahead.dataVersion == DataVersion()) return true;
    FindOwnRow();
    ReadColumns();
    if (ahead.made != Describe()) return false;
    String values, copies;
    for (const Column& column : m_columns) {
      if (column.before.empty()) continue;
      values += ", " + column.value;
      copies += ", c." + QuoteName(column.name);
    }
    // A global id that no row had is one that was given since.
    const String isNewId = m_globalIds.empty()
                               ? "0"
                               : Sql("$given <> i.guid AND $guid NOT IN (SELECT guid FROM $rows)",
                                     {{"given", m_globalIds}, {"guid", schema::GuidInOurForm(m_globalIds)}});
    return QueryNumber(m_connection, Sql(R"(
        SELECT (SELECT count(*) FROM $copy) = (SELECT count(*) FROM $T) AND NOT EXISTS (
          SELECT 1 FROM $T t LEFT JOIN $rows i ON i.row = $row LEFT JOIN $copy c ON c.$key = i.id
          WHERE (1 $values) IS NOT (c.$key NOT NULL $copies) OR $isNewId))",
                                         {{"values", values}, {"copies", copies}, {"isNewId", isNewId}})) != 0;
  }

  void Make() {
    if (HasHistory(m_entry)) WriteAllFirstImages(m_connection, m_history);
    AgreeOnReference();
    FindOwnRow();
    ReadColumns();
    const auto ahead = m_state.copiesAhead.find(m_entry.id);
    if (ahead == m_state.copiesAhead.end() || ahead->second.made != Describe()) {
      FindRows();
      CreateCopy();
      CopyRows();
    }
    if (QueryNumber(m_connection, Sql("SELECT (SELECT count(*) FROM $copy) <> (SELECT count(*) FROM $T)")) != 0) {
      Fail(E_DATABASE, "Not all of its rows could be copied.");
    }
    Exchange();
    m_state.copiesAhead.erase(m_entry.id);
    m_state.remade.insert(m_entry.id);
  }

 private:
  int64_t DataVersion() const { return QueryNumber(m_connection, "PRAGMA data_version"); }
  bool HasImages(const String& column) const {
    return HasHistory(m_entry) &&
           QueryNumber(m_connection, "SELECT 1 FROM pragma_table_info(?) WHERE name = ? COLLATE NOCASE",
                       m_history.images, "c_" + column) != 0;
  }

  String Sql(std::string_view sql, Placeholders values = {}) const {
    return Fill(sql, values,
                {{"T", QuoteName(m_entry.tableName)},
                 {"row", m_row},
                 {"id", std::to_string(m_entry.id)},
                 {"rows", m_rows},
                 {"copy", m_copy},
                 {"key", QuoteName(m_key)},
                 {"H", m_history.images}});
  }

  // Null where the new data say the same.
  ComPtr<ISpatialReference> FindFormerReference() const {
    if (m_info.shape < 0) return nullptr;
    ComPtr<ISpatialReference> former = schema::ReferenceOfText(
        m_connection.QueryValue<String>("SELECT spatial_reference FROM kelvo_dataset WHERE id = ?", m_entry.id)
            .value_or(""));
    const bool isSame = SameReference(former, m_entry.reference) && schema::NamesReference(m_connection, m_entry.srsId);
    return isSame ? nullptr : former;
  }

  // As the numbers of a building site are, which has an origin of its own.
  bool HadNumbersLikeDegrees() const {
    const String shape = NameOfType(m_known, FieldType::Geometry);
    return HasImages(shape) && QueryNumber(m_connection, Sql(R"(
        SELECT min(ST_MinX($image)) >= -360 AND max(ST_MaxX($image)) <= 360 AND min(ST_MinY($image)) >= -90
          AND max(ST_MaxY($image)) <= 90 FROM $H)",
                                                             {{"image", QuoteName("c_" + shape)}})) != 0;
  }

  // A shapefile has often lost its .prj. Degrees are no metres, though.
  bool NamesNoReference(ISpatialReference* former) const {
    if (!IsUsable(former) || schema::NamesReference(m_connection, m_entry.srsId)) return false;
    const bool mayBeDegrees = IsUsable(m_entry.reference);
    return mayBeDegrees == (former->Kind() == ReferenceKind::Geographic) || (mayBeDegrees && HadNumbersLikeDegrees()) ||
           QueryNumber(m_connection, Sql("SELECT EXISTS (SELECT 1 FROM $T)")) == 0;
  }

  // The past comes into the reference of the new data. A network, a topology or a dataset has one for all that are in
  // it, so there the new data come into that. Data that name none are in the layer's.
  void AgreeOnReference() {
    const ComPtr<ISpatialReference> former = FindFormerReference();
    if (!former) return;
    const bool namesNone = NamesNoReference(former);
    const ComPtr<ISpatialReference> given = namesNone ? former : m_entry.reference;
    const bool canProject = IsUsable(former) && IsUsable(given);
    if (m_entry.parent > 0 || !m_entry.controllers.empty() || namesNone) {
      const int32_t srsId = schema::WriteSrs(m_connection, former);
      if (canProject) {
        OfferProjection(m_connection, given, former, srsId);
        m_shape = Format("%s(%s)", kProject, m_shape);
      }
      for (const char* list : {"gpkg_geometry_columns SET", "gpkg_contents SET min_x = NULL,"}) {
        m_connection.Execute(Format("UPDATE %s srs_id = ? WHERE table_name = ? COLLATE NOCASE", list), srsId,
                             m_entry.tableName);
      }
    } else {
      m_connection.Execute("UPDATE kelvo_dataset SET spatial_reference = ? WHERE id = ?",
                           schema::ReferenceText(m_entry.reference), m_entry.id);
      if (canProject) ProjectImages(former);
    }
  }

  void ProjectImages(ISpatialReference* former) {
    const String shape = NameOfType(m_known, FieldType::Geometry);
    if (!HasImages(shape)) return;
    OfferProjection(m_connection, former, m_entry.reference, m_entry.srsId);
    // Both indexes are made again when they are needed.
    m_connection.Execute(
        Sql("UPDATE $H SET $image = $project($image); DROP TABLE IF EXISTS $ofImages; "
            "DROP TABLE IF EXISTS $ofPast",
            {{"image", QuoteName("c_" + shape)},
             {"project", kProject},
             {"ofImages", ImageIndexOf(m_history.images)},
             {"ofPast", PastIndexOf(m_history.images)}}));
  }

  // A key need not be the row id, and may be null then.
  void FindOwnRow() {
    for (const char* name : {"rowid", "_rowid_", "oid"}) {
      if (m_info.fields.Find(name) < 0) {
        m_row = Format("t.%s", name);
        return;
      }
    }
    Fail(E_DATABASE, "Its rows have no id that could be read.");
  }

  void ReadColumns() {
    const String shape = NameOfType(m_known, FieldType::Geometry);
    for (SqliteStatement row(m_connection,
                             "SELECT name, type, dflt_value, hidden FROM pragma_table_xinfo(?) WHERE hidden <> 1",
                             m_entry.tableName);
         row.Next();) {
      const String name(row.Text(0));
      if (row.Integer(3)) Fail(E_DATABASE, Format("Its column %s is computed.", name));
      const int position = m_info.fields.Find(name);
      const auto known = m_known.find(name);
      const String value = "t." + QuoteName(name);
      if (EqualNoCase(name, m_key)) m_formerIds = value;
      // A mere number of the row.
      const bool isNumber = position == m_info.objectId && known == m_known.end();
      if (isNumber && m_formerIds.empty()) m_formerIds = value;
      if (isNumber || EqualNoCase(name, m_key)) continue;
      Column column{name, String(row.Text(1)), value, std::numeric_limits<int64_t>::max(), name};
      String standard = schema::DefaultClause(String(row.Text(2)));
      if (position == m_info.shape) {
        column.definition = m_entry.geometryType;
        column.value = m_shape;
        if (!shape.empty()) column.name = shape;
      } else if (EqualNoCase(name, shape)) {
        column.name = FindFreeName(name);
      } else if (known != m_known.end()) {
        const Field& field = m_info.fields[position];
        // Clients know it by that, and shapefiles are often in capitals.
        column.name = known->first;
        column.definition = schema::ColumnType(field);
        column.value = ValueFor(field, value);
        column.lacksTimes = field.type == FieldType::Date && EqualNoCase(row.Text(1), "DATE");
        const String literal = schema::StoredLiteral(field.defaultValue, field.type);
        if (literal != "NULL") standard = " DEFAULT " + literal;
      }
      if (position >= 0 && position == m_info.length) column.value = MeasureShape("kelvo_length");
      if (position >= 0 && position == m_info.area) column.value = MeasureShape("kelvo_area");
      column.definition += standard;
      if (const auto place = m_known.find(column.name); place != m_known.end()) column.place = place->second.place;
      if (EqualNoCase(name, m_history.globalIdName)) m_globalIds = value;
      m_columns.push_back(std::move(column));
    }
    AddFilledColumns();
    for (Column& column : m_columns) {
      if (IsUnique(column)) column.definition += " UNIQUE";
    }
    std::ranges::stable_sort(m_columns, {}, &Column::place);
  }

  // Those that the service fills.
  void AddFilledColumns() {
    const String& globalId = m_history.globalIdName;
    if (!globalId.empty() && m_globalIds.empty()) AddMissing(globalId, "");
    for (Column& column : m_columns) {
      if (EqualNoCase(column.name, globalId)) column = {column.name, "TEXT(38)", "i.guid", column.place, column.before};
    }
    for (const MissingColumn& column : m_missing) {
      const String lastImage = "(SELECT h.$image FROM $H h WHERE h.fid = i.id AND h.h_version = 0 AND h.h_to = $LIVE)";
      AddMissing(column.name, !column.measure.empty()  ? MeasureShape(column.measure)
                              : HasImages(column.name) ? Sql(lastImage, {{"image", QuoteName("c_" + column.name)}})
                                                       : "NULL");
    }
  }

  // The images have the shapes under their former name, so another column that has it by now takes one of its own.
  String FindFreeName(std::string_view taken) const {
    String name;
    for (int number = 1; name.empty() || m_info.fields.Find(name) >= 0; ++number) name = Format("%s_%d", taken, number);
    return name;
  }

  void AddMissing(const String& name, String value) {
    const auto known = m_known.find(name);
    if (known == m_known.end()) Fail(E_DATABASE, Format("Nothing is known of its lost column %s.", name));
    m_columns.push_back({name, schema::ColumnType(known->second.field), std::move(value), known->second.place, ""});
  }

  const Column* ShapeColumn() const {
    if (m_info.shape < 0) return nullptr;
    const auto found = std::ranges::find(m_columns, m_info.fields[m_info.shape].name, &Column::before);
    return found == m_columns.end() ? nullptr : &*found;
  }
  String MeasureShape(std::string_view measure) const { return Format("%s(%s)", measure, m_shape); }

  bool IsUnique(const Column& column) const {
    if (EqualNoCase(column.name, m_history.globalIdName)) return true;
    return std::ranges::any_of(m_info.indexes, [&](const Index& index) {
      return index.unique && index.ascending && index.fields.size() == 1 &&
             m_info.fields[index.fields[0]].name == column.before;
    });
  }

  // For each of their rows the object id and the global id that it is to have. Of two rows with one global id the
  // second is a copy, and so a new one.
  void FindRows() {
    m_connection.Execute(Sql(R"(
        DROP TABLE IF EXISTS $rows;
        CREATE TABLE $rows(row INTEGER PRIMARY KEY, id INTEGER UNIQUE, guid TEXT UNIQUE))"));
    TakeGlobalIds();
    const bool remembersGlobalIds = !m_history.globalIdName.empty() && HasImages(m_history.globalIdName);
    if (remembersGlobalIds) {
      m_connection.Execute(Sql(R"(
          UPDATE OR IGNORE $rows SET id = (SELECT h.fid FROM $H h WHERE h.$image = guid AND h.fid > 0
            ORDER BY h.h_version = 0 AND h.h_to = $LIVE DESC, h.h_id DESC LIMIT 1);
          DELETE FROM $rows WHERE id IS NULL)",
                               {{"image", QuoteName("c_" + m_history.globalIdName)}}));
      FindRowsByValues();
      TakeGlobalIds();
    }
    m_connection.Execute(Sql("INSERT OR IGNORE INTO $rows(row) SELECT $row FROM $T t"));
    if (!remembersGlobalIds && !m_formerIds.empty()) {
      m_connection.Execute(Sql(R"(
          UPDATE OR IGNORE $rows AS k SET id = (SELECT CAST($former AS INTEGER) FROM $T t
            WHERE $row = k.row AND CAST($former AS INTEGER) = $former AND CAST($former AS INTEGER) > 0))",
                               {{"former", m_formerIds}}));
    }
    const int64_t highest = std::max(QueryNumber(m_connection, Sql("SELECT max(id) FROM $rows")), HighestId());
    m_connection.Execute(Sql(R"(
        UPDATE $rows SET id = ? + number FROM (
          SELECT row AS new, row_number() OVER (ORDER BY row) AS number FROM $rows WHERE id IS NULL)
        WHERE row = new)"),
                         highest);
    if (!m_history.globalIdName.empty())
      m_connection.Execute(schema::FormGlobalIdsSql(m_rows.substr(m_rows.find('.') + 1), "guid"));
  }

  // That the history or a reservation has.
  int64_t HighestId() const {
    return QueryNumber(m_connection,
                       Sql(R"(
        SELECT max(id) FROM (SELECT max(first + count - 1) AS id FROM kelvo_reserved_ids WHERE dataset = $id $ofHistory))",
                           {{"ofHistory", HasHistory(m_entry) ? Sql("UNION ALL SELECT max(fid) FROM $H") : ""}}));
  }

  void TakeGlobalIds() {
    if (m_globalIds.empty()) return;
    m_connection.Execute(Sql(R"(
        INSERT OR IGNORE INTO $rows(row, guid)
          SELECT $row, $guid FROM $T t WHERE $guid NOT NULL ORDER BY $row)",
                             {{"guid", schema::GuidInOurForm(m_globalIds)}}));
  }

  // What the two sides have in common: their columns in SQL, each after a comma.
  struct Common {
    String images, values;
    std::vector<CellForm> forms;
  };
  Common FindCommonColumns() const {
    Common common;
    for (const Column& column : m_columns) {
      const int position = m_info.fields.Find(column.before);
      if (column.before.empty() || m_info.IsFilled(position) || !HasImages(column.name)) continue;
      // A shapefile knows days alone, as they are written, whatever the zone.
      const char* const form = column.lacksTimes ? ", substr(%s, 1, 10)" : ", %s";
      common.images += Format(form, "h." + QuoteName("c_" + column.name));
      common.values += Format(form, column.value);
      common.forms.emplace_back(m_info.fields[position].type);
    }
    return common;
  }

  // A row without a global id that is known is the one that says the same, wherever it stands. Who fits best comes
  // first: rows as they are, but for some centimetres, then as they once were, the latest first, then less than a metre
  // away. Rows that have gone come back to their own place only.
  void FindRowsByValues() {
    const Common common = FindCommonColumns();
    const Tolerances& tolerances = TolerancesOf(m_entry.reference);
    const bool hasHeights = m_info.shape >= 0 && m_info.fields[m_info.shape].hasZ;
    const MatchingGrid exact{.xy = tolerances.xy, .z = hasHeights ? tolerances.z : 0};
    const NewRows table{
        m_connection, m_rows, common.forms, exact,
        Sql("SELECT $row $values FROM $T t WHERE NOT EXISTS (SELECT 1 FROM $rows k WHERE k.row = $row) ORDER BY 1",
            {{"values", common.values}})};
    // By way of the last images, since few rows are left, but each may have many.
    const auto formerRows = [&](std::string_view which) {
      return Sql(R"(
          SELECT l.fid, l.$globalId $images FROM $H l CROSS JOIN $H h ON h.fid = l.fid AND h.h_version = 0
          WHERE l.h_version = 0 AND l.h_to = $LIVE AND l.fid > 0 AND NOT EXISTS (SELECT 1 FROM $rows k WHERE k.id = l.fid)
            AND $which)",
                 {{"globalId", QuoteName("c_" + m_history.globalIdName)}, {"images", common.images}, {"which", which}});
    };
    const String last = formerRows(Sql("h.h_to = $LIVE AND NOT l.h_deleted ORDER BY l.fid"));
    const bool isOpen = MatchSame(table, last);
    RestMatcher rest(table);
    const auto matchNearby = [&](double tolerance) {
      if (hasHeights) rest.MatchNearby(tolerances.xy * tolerance, tolerances.z * tolerance);
      rest.MatchNearby(tolerances.xy * tolerance, 0);
    };
    if (isOpen) {
      rest.AddFormerRows(last);
      matchNearby(100);
      rest.AddFormerRows(formerRows(Sql("h.h_to < $LIVE AND NOT l.h_deleted ORDER BY h.h_id DESC")));
      rest.MatchSame();
      matchNearby(100);
      matchNearby(1000);
    }
    rest.AddFormerRows(formerRows("l.h_deleted ORDER BY h.h_id DESC"));
    rest.MatchSame();
  }

  // All that the copy depends on but for the rows of their table. Of another that has come in its place the rows are
  // others, too: it stands behind the copy in the schema.
  String Describe() const {
    const Common common = FindCommonColumns();
    String made = common.images + common.values;
    for (const CellForm& form : common.forms) made += Format(" %d", static_cast<int>(form.type));
    for (const Column& column : m_columns) made += Format("; %s %s %s", column.name, column.definition, column.value);
    const int64_t lastImage = HasHistory(m_entry) ? QueryNumber(m_connection, Sql("SELECT max(h_id) FROM $H")) : 0;
    const int64_t place =
        QueryNumber(m_connection, "SELECT rowid FROM sqlite_master WHERE type = 'table' AND name = ? COLLATE NOCASE",
                    m_entry.tableName);
    return Format("%s; %d %d %d", made, lastImage, HighestId(), place);
  }

  void CreateCopy() {
    String definitions;
    for (const Column& column : m_columns) definitions += ", " + QuoteName(column.name) + " " + column.definition;
    schema::DropCopy(m_connection, m_entry.id);
    m_connection.Execute(Sql("CREATE TABLE $copy($key INTEGER PRIMARY KEY AUTOINCREMENT NOT NULL $definitions)",
                             {{"definitions", definitions}}));
  }

  void CopyRows() {
    String names, values;
    for (const Column& column : m_columns) {
      if (column.value.empty()) continue;
      names += ", " + QuoteName(column.name);
      values += ", " + column.value;
    }
    const String copy = Sql(R"(
        INSERT INTO $copy($key $names) SELECT i.id $values FROM $rows i CROSS JOIN $T t ON $row = i.row
          WHERE i.id BETWEEN ? AND ? ORDER BY i.id)",
                            {{"names", names}, {"values", values}});
    ForEachPortion(m_connection, m_rows, "id",
                   [&](int64_t first, int64_t last) { m_connection.Execute(copy, first, last); });
  }

  // What else the other program has made stays. A view that names a column of the former table must not keep the copy
  // from getting its name.
  void Exchange() {
    std::vector<String> others;
    for (SqliteStatement row(m_connection, R"(
        SELECT sql FROM sqlite_master WHERE tbl_name = ? COLLATE NOCASE AND sql NOT NULL AND (type = 'index'
          OR (type = 'trigger' AND name NOT GLOB 'rtree_*' AND name NOT GLOB 'kelvo_*')) ORDER BY type, rowid)",
                             m_entry.tableName);
         row.Next();) {
      String sql(row.Text(0));
      // The shapes come last: the column whose name they take has given it up by then.
      for (const Column& column : std::views::reverse(m_columns)) {
        if (!column.before.empty() && column.before != column.name)
          sql = schema::RenameInSql(sql, column.before, column.name);
      }
      others.push_back(std::move(sql));
    }
    const Column* shape = ShapeColumn();
    if (shape) schema::MoveShapeColumn(m_connection, m_entry, shape->name);
    m_connection.Execute("PRAGMA legacy_alter_table = ON");
    const HRESULT exchanged = Guarded([&] {
      m_connection.Execute(Sql("DROP TABLE $T; ALTER TABLE $copy RENAME TO $T"));
      if (shape) schema::TakeIndexOfCopy(m_connection, m_entry, m_key, shape->name);
    });
    m_connection.Execute("PRAGMA legacy_alter_table = OFF");
    ThrowIfFailed(exchanged);
    for (const String& sql : others) {
      SqliteTransaction step(m_connection);
      if (Succeeded(Guarded([&] { m_connection.Execute(sql); }))) step.Commit();
    }
  }

  HistoryState& m_state;
  SqliteConnection& m_connection;
  const DatasetEntry& m_entry;
  const TableInfo& m_info;
  const KnownFields m_known;
  const ClassHistory m_history;
  const std::vector<MissingColumn> m_missing;
  const String m_rows = RowsOf(m_entry.id), m_copy = schema::CopyOf(m_entry.id);
  String m_key;
  std::vector<Column> m_columns;
  // SQL for a row `t` of their table. All but the first are empty where it has no such column.
  String m_row, m_shape, m_formerIds, m_globalIds;
};

}  // namespace

std::vector<MissingColumn> FindMissingColumns(HistoryState& state, const DatasetEntry& entry) {
  const TableInfo& info = *entry.table;
  const bool isRemade = IsRemade(entry);
  if (!isRemade && info.registration == Registration::NotVersioned) return {};
  std::vector<MissingColumn> missing;
  for (SqliteStatement row(state.store.Connection(), R"(
      SELECT f.name, CASE f.name WHEN d.length_field THEN 'kelvo_length' WHEN d.area_field THEN 'kelvo_area' END
      FROM kelvo_dataset d JOIN kelvo_field f ON f.dataset = d.id
      WHERE d.id = ?1 AND (f.name IN (d.creator_field, d.created_field, d.editor_field, d.edited_field)
        OR (?2 AND (f.name IN (d.length_field, d.area_field) OR f.name IN (
          SELECT field FROM kelvo_rule r WHERE r.dataset = d.id AND r.kind = ?3 AND r.enabled))))
      ORDER BY f.position)",
                           entry.id, isRemade, RuleKind::Calculation);
       row.Next();) {
    const GeometryType shapes = info.shape < 0 ? GeometryType::None : info.fields[info.shape].geometryType;
    const bool isMeasured = row.Text(1) == "kelvo_area" ? HasArea(shapes) : HasLength(shapes);
    if (info.fields.Find(row.Text(0)) < 0 && (row.IsNull(1) || isMeasured))
      missing.push_back({String(row.Text(0)), String(row.Text(1))});
  }
  return missing;
}

String ValueFor(const Field& field, std::string_view column) {
  if (field.type == FieldType::String) return String(column);
  // What is empty comes as an empty text where GDAL takes the column for one of texts.
  const String value = Format("nullif(%s, '')", column);
  if (field.type == FieldType::GUID) return Format("coalesce(%s, %s)", schema::GuidInOurForm(column), value);
  if (field.type != FieldType::DateOnly && field.type != FieldType::Date) return value;
  // Some formats give each day a time: midnight, which may be that of another zone.
  const std::string_view read =
      field.type == FieldType::DateOnly
          ? "WHEN $column LIKE '____/__/__%' OR $column LIKE '____-__-__T00:00:00%' "
            "THEN date(replace(substr($column, 1, 10), '/', '-')) "
            "WHEN $column LIKE '%.%.____%' THEN date(kelvo_day_first($column))"
          : "WHEN $column LIKE '____/__/__%' THEN strftime('%Y-%m-%dT%H:%M:%fZ', replace($column, '/', '-') || "
            "iif($column GLOB '*:*[-+][0-9][0-9]', ':00', '')) "
            "WHEN $column LIKE '%.%.____%' THEN strftime('%Y-%m-%dT%H:%M:%fZ', kelvo_day_first($column))";
  return Fill("coalesce(CASE $read END, $value)", {{"read", Fill(read, {{"column", column}})}, {"value", value}});
}

void CopyAhead(HistoryState& state, const DatasetEntry& entry) {
  SqliteConnection& connection = state.store.Connection();
  if (HasHistory(entry)) WriteAllFirstImages(connection, ClassHistory::Read(connection, entry.id));
  TableCopy(state, entry).MakeAhead();
}

bool HasCopyAhead(HistoryState& state, const DatasetEntry& entry) {
  if (!state.copiesAhead.contains(entry.id)) return false;
  // They cannot be compared once another thread has taken the copy, or the table cannot be copied any more.
  bool isRight = false;
  Ignore(Guarded([&] { isRight = TableCopy(state, entry).IsRight(); }));
  if (!isRight) state.copiesAhead.erase(entry.id);
  return isRight;
}

void ForgetRows(HistoryState& state) noexcept {
  for (const int32_t dataset : std::exchange(state.remade, {})) {
    Ignore(Guarded([&] { state.store.Connection().Execute("DROP TABLE IF EXISTS " + RowsOf(dataset)); }));
  }
}

void RemakeTable(HistoryState& state, const DatasetEntry& entry) { TableCopy(state, entry).Make(); }

}  // namespace kelvo::history
