/*
 * Builds geodatabases for tests, fills them and turns their rows into text. A Class gathers a
 * TableInfo by chained calls, which TestGeodatabase::Create hands to the workspace. Insert, Update
 * and ValueOf find fields by name and throw on an unknown one, so that a misspelt test does not
 * pass by chance. Sql and the foreign constructor go past the workspace, on SQLite connections of
 * their own. When a TestGeodatabase ends, its destructor checks the file that the test leaves
 * behind.
 */
#include "support/geodatabase.h"

#include <stdexcept>

#include "base/errors.h"
#include "base/sqlite.h"
#include "base/text.h"
#include "com/error_info.h"
#include "geodatabase/attachments.h"
#include "geodatabase/store/sql_functions.h"
#include "geometry/encoding.h"
#include "geometry/geometry.h"
#include "geometry/stored.h"
#include "support/gdal.h"
#include "support/sound_file.h"

namespace kelvo::test {
namespace {

// ForeignFeatures fills gpkg_geometry_columns by position, so the order of its columns here must
// stay as it is.
constexpr std::string_view kForeignGeoPackage = R"sql(
PRAGMA application_id = 0x47504B47;
PRAGMA user_version = 10200;
CREATE TABLE gpkg_spatial_ref_sys (srs_name TEXT NOT NULL, srs_id INTEGER NOT NULL PRIMARY KEY,
  organization TEXT NOT NULL, organization_coordsys_id INTEGER NOT NULL, definition TEXT NOT NULL, description TEXT);
INSERT INTO gpkg_spatial_ref_sys VALUES ('none', -1, 'NONE', -1, 'undefined', ''), ('none', 0, 'NONE', 0, 'undefined', ''),
  ('WGS 84', 4326, 'epsg', 4326, 'undefined', ''), ('Pseudo-Mercator', 3857, 'EPSG', 3857, 'undefined', '');
CREATE TABLE gpkg_contents (table_name TEXT NOT NULL PRIMARY KEY, data_type TEXT NOT NULL, identifier TEXT UNIQUE,
  description TEXT DEFAULT '', last_change DATETIME NOT NULL DEFAULT (strftime('%Y-%m-%dT%H:%M:%fZ','now')),
  min_x DOUBLE, min_y DOUBLE, max_x DOUBLE, max_y DOUBLE, srs_id INTEGER REFERENCES gpkg_spatial_ref_sys(srs_id));
CREATE TABLE gpkg_geometry_columns (table_name TEXT NOT NULL UNIQUE REFERENCES gpkg_contents(table_name),
  column_name TEXT NOT NULL, geometry_type_name TEXT NOT NULL, srs_id INTEGER NOT NULL, z TINYINT NOT NULL,
  m TINYINT NOT NULL, PRIMARY KEY (table_name, column_name));
)sql";

// Whatever is neither text, double nor date counts as an integer, an empty value too.
FieldType TypeOf(const Variant& value) {
  if (value.IsText()) return FieldType::String;
  if (value.IsDouble()) return FieldType::Double;
  return value.Type() == VT_DATE ? FieldType::Date : FieldType::Integer;
}

int FindField(const Fields& fields, std::string_view name) {
  const int field = fields.Find(name);
  if (field < 0) throw std::runtime_error(Format("no field '%s'", name));
  return field;
}

void Put(IRow* row, const Values& values) {
  for (const auto& [name, value] : values) {
    const int field = FindField(row->GetFields(), name);
    // The value decides, not the name: a geometry goes to PutShape whichever field it was given
    // for, though that name must exist.
    query<IGeometry>(value.Object()) ? row->PutShape(ShapeOf(value)) : row->PutRaw(field, value);
  }
}

// Null is asked for first, then the two kinds of object. Bytes come out as they are and geometries
// as JSON, so that the plain conversion is left for simple values.
String TextOf(const Variant& value) {
  if (value.IsNothing()) return "null";
  if (auto bytes = query<IMemoryStream>(value.Object())) return String(bytes->Bytes());
  String text;
  if (auto geometry = query<IGeometry>(value.Object())) {
    AppendShape(geometry->Get(), false, &text);
    return text;
  }
  return value.AsText();
}

String CreateForeignTable(std::string_view name, std::vector<String> columns) {
  // Callers may pass an empty text for no further columns. Without this it would leave a comma
  // with nothing behind it, which SQLite refuses.
  std::erase(columns, "");
  return Format("CREATE TABLE %s (fid INTEGER PRIMARY KEY AUTOINCREMENT NOT NULL%s%s);\n", QuoteName(name),
                columns.empty() ? "" : ", ", Join(columns, ", "));
}

}  // namespace

String Explain(HRESULT result) {
  const std::optional<ErrorInfo> error = TakeErrorInfo();
  return Format("0x%08X %s: %s", result, ErrorName(result), error ? ErrorInfoText(*error) : "");
}

::testing::AssertionResult IsOk(HRESULT result) {
  // Stricter than Must: a success code other than S_OK, such as S_FALSE, fails here.
  return result == S_OK ? ::testing::AssertionSuccess() : ::testing::AssertionFailure() << Explain(result);
}

void Must(HRESULT result) {
  if (Failed(result)) throw std::runtime_error(Explain(result));
}

ComPtr<ISpatialReference> Reference(int32_t code) { return FindReference(code); }

Variant Point(double x, double y) { return MakeGeometry(PointShape({x, y})); }

Variant Line(const Vertices& vertices) {
  Shape line;
  line.type = GeometryType::Polyline;
  for (const Vertex& vertex : vertices) line.AddVertex(vertex);
  return MakeGeometry(std::move(line));
}

Variant Polygon(const std::vector<Vertices>& rings) {
  Shape polygon;
  polygon.type = GeometryType::Polygon;
  for (const Vertices& ring : rings) {
    // The polygon is empty until the first ring has put in a vertex, so that ring becomes the
    // outer one and those after it holes.
    polygon.StartPart(polygon.IsEmpty() ? PartKind::outerRing : PartKind::hole);
    for (const Vertex& vertex : ring) polygon.AddVertex(vertex);
    // The first vertex again closes the ring: the four corners of a Box make five vertices. A ring
    // therefore needs at least one vertex, and callers must not close it themselves.
    polygon.AddVertex(ring.front());
  }
  return MakeGeometry(std::move(polygon));
}

Variant Box(double xMin, double yMin, double xMax, double yMax) {
  return Polygon({{{xMin, yMin}, {xMax, yMin}, {xMax, yMax}, {xMin, yMax}}});
}

// A value without a geometry gives an empty Shape, not an error.
Shape ShapeOf(const Variant& value) {
  const auto geometry = query<IGeometry>(value.Object());
  return geometry ? geometry->Get() : Shape();
}

DomainPtr Codes(std::string_view name, std::vector<CodedValue> codes) {
  auto domain = std::make_shared<Domain>();
  domain->name = name;
  // Read before the codes are moved away in the next line. An empty list throws here.
  domain->fieldType = TypeOf(codes.at(0).code);
  domain->codes = std::move(codes);
  return domain;
}

DomainPtr Range(std::string_view name, const Variant& low, const Variant& high) {
  auto domain = std::make_shared<Domain>();
  domain->name = name;
  domain->type = DomainType::Range;
  // The type of the upper end is not compared, so both ends should be written alike:
  // Range("depths", 0, 99) is one of integers, 0.0 as the low end makes it one of doubles.
  domain->fieldType = TypeOf(low);
  domain->low = low;
  domain->high = high;
  return domain;
}

Class::Class(std::string_view name) {
  info.name = name;
  Add("object_id", FieldType::OID);
}

Class& Class::Shapes(GeometryType type, int32_t code, bool hasZ, bool hasM) {
  Add("shape", FieldType::Geometry);
  // Add has just put the field at the end, so Last() is the shape here.
  Last().geometryType = type;
  Last().hasZ = hasZ;
  Last().hasM = hasM;
  reference = Reference(code);
  return *this;
}

// Needs Shapes before it, or Position throws. Lines get the length alone, other types the length
// and the area.
Class& Class::Measures() {
  Double(kLengthField);
  return info.fields[Position("shape")].geometryType == GeometryType::Polyline ? *this : Double(kAreaField);
}

// The new field goes to the end, where Last() finds it. Alias, NotNull, Default, Indexed and
// FullText therefore belong directly behind the call that adds their field.
Class& Class::Add(std::string_view name, FieldType type, DomainPtr domain) {
  info.fields.Add({});
  Last().name = name;
  Last().type = type;
  Last().domain = std::move(domain);
  return *this;
}

Class& Class::Text(std::string_view name, int32_t length, DomainPtr domain) {
  Add(name, FieldType::String, std::move(domain)).Last().length = length;
  return *this;
}

Class& Class::Alias(std::string_view alias) {
  Last().alias = alias;
  return *this;
}

Class& Class::NotNull() {
  Last().nullable = false;
  return *this;
}

Class& Class::Default(const Variant& value) {
  Last().defaultValue = value;
  return *this;
}

Class& Class::Indexed(bool unique) {
  // Indexes name their fields by position: after "object_id", "shape" and "name" the last one is
  // 2. Fields are only ever appended by these methods, so positions noted earlier stay right.
  info.indexes.push_back({"", {info.fields.Count() - 1}, true, unique});
  return *this;
}

Class& Class::FullText() {
  info.fullText.push_back(info.fields.Count() - 1);
  return *this;
}

Class& Class::SubtypeField(std::string_view name) {
  // Taken before the field is there, the count is the position that it will get: with two fields
  // so far, the new one is number 2.
  info.subtypeField = info.fields.Count();
  return Integer(name);
}

// Defaults and domains are kept by field position, so their fields must have been added before
// this call; an unknown one throws.
Class& Class::Subtype(int32_t code, std::string_view name, const Values& defaults,
                      const std::vector<std::pair<String, DomainPtr>>& domains) {
  // Asked before the new subtype goes in, as the list is not empty afterwards.
  if (info.subtypes.empty()) info.defaultSubtype = code;
  kelvo::Subtype& subtype = info.subtypes.emplace_back();
  subtype.code = code;
  subtype.name = name;
  for (const auto& [field, value] : defaults) subtype.defaults[Position(field)] = value;
  for (const auto& [field, domain] : domains) subtype.domains[Position(field)] = domain;
  return *this;
}

Class& Class::Tracked() {
  info.tracking.enabled = true;
  info.tracking.creator = "creator";
  info.tracking.created = "created";
  info.tracking.editor = "editor";
  info.tracking.edited = "edited";
  // These names must match those in info.tracking above. Afterwards "edited" is the last field, to
  // which a following Alias or NotNull would apply.
  return Text("creator", 255).Date("created").Text("editor", 255).Date("edited");
}

Class& Class::History(Registration registration) {
  info.registration = registration;
  return *this;
}

// Makes a constraint without a message and turns it into a calculation, so both kinds share one
// numbering. The target field must have been added already.
Class& Class::Calculation(std::string_view field, std::string_view expression, int32_t events) {
  Constraint(expression, "", events);
  info.rules.back().kind = RuleKind::Calculation;
  info.rules.back().field = Position(field);
  return *this;
}

Class& Class::Constraint(std::string_view expression, std::string_view message, int32_t events) {
  AttributeRule& rule = info.rules.emplace_back();
  // The size already counts this rule, so the first is "rule 1".
  rule.name = Format("rule %d", info.rules.size());
  rule.kind = RuleKind::Constraint;
  rule.events = events;
  rule.expression = expression;
  rule.message = message;
  return *this;
}

int Class::Position(std::string_view field) const { return FindField(info.fields, field); }

TestGeodatabase::TestGeodatabase() { m_workspace = CreateScratchWorkspace(kGeoPackageFactory, m_path); }

TestGeodatabase::TestGeodatabase(ForeignSql sql) {
  SqliteConnection connection;
  connection.Open(m_path, SqliteOpen::create);
  // The given SQL may write to tables whose triggers call the functions of the spatial index,
  // which plain SQLite does not have.
  RegisterStoreFunctions(connection.Handle());
  // Not waiting for the disk saves time, and a file that lives as long as one test need not
  // survive a power cut.
  connection.Execute("PRAGMA synchronous = OFF");
  connection.Execute(kForeignGeoPackage);
  // Comes after the catalogue, because the texts of ForeignTable and ForeignFeatures insert into
  // its tables.
  connection.Execute(sql.text);
  connection.Close();
  m_workspace = Connect();
}

TestGeodatabase::TestGeodatabase(const path& file) {
  std::filesystem::copy_file(file, m_path);
  m_workspace = Connect();
}

TestGeodatabase::~TestGeodatabase() {
  // A test may have removed the file itself; then there is nothing to check.
  if (!std::filesystem::exists(m_path)) return;
  // A destructor must not throw, so a failed check is reported as a failed expectation. The
  // workspace is still connected meanwhile: members go after this body, in reverse order, the
  // workspace before the folder.
  EXPECT_OK(Guarded([&] { CheckFile(m_path); }));
}

ComPtr<IWorkspace> TestGeodatabase::Connect() const { return OpenWorkspace(kGeoPackageFactory, m_path); }

ComPtr<ITable> TestGeodatabase::Create(const Class& wanted) {
  return m_workspace->CreateClass(wanted.info, wanted.reference);
}

ComPtr<ITable> TestGeodatabase::Open(std::string_view name) const { return m_workspace->OpenTable(name); }

ComPtr<IRelationshipClass> TestGeodatabase::Relate(std::string_view name, ITable* origin, ITable* destination,
                                                   std::string_view foreignKey, bool composite) {
  const TableInfoPtr info = destination->Info();
  RelationshipInfo wanted;
  wanted.origin = origin->Id();
  wanted.destination = destination->Id();
  wanted.originForeignKey = foreignKey;
  // The type of the key field decides what it refers to, so the destination must have the field
  // already; a missing one throws.
  wanted.byGlobalId = info->fields[FindField(info->fields, foreignKey)].type == FieldType::GUID;
  wanted.composite = composite;
  return m_workspace->CreateRelationshipClass(name, wanted);
}

ComPtr<IRelationshipClass> TestGeodatabase::RelateManyToMany(std::string_view name, ITable* origin,
                                                             ITable* destination) {
  RelationshipInfo wanted;
  wanted.origin = origin->Id();
  wanted.destination = destination->Id();
  wanted.cardinality = Cardinality::ManyToMany;
  return m_workspace->CreateRelationshipClass(name, wanted);
}

// The relationship itself is not handed out; the attachments are asked of the table once it
// exists. For "wells" it is called "wells_has_attachments".
ComPtr<IAttachments> TestGeodatabase::EnableAttachments(ITable* table) {
  RelationshipInfo wanted;
  wanted.origin = table->Id();
  wanted.attachment = true;
  const ComPtr<IRelationshipClass> relationship =
      m_workspace->CreateRelationshipClass(table->Name() + "_has_attachments", wanted);
  return table->GetAttachments();
}

// Null and empty text stay apart: a row of 1, NULL and '' becomes "1|null|".
std::vector<String> TestGeodatabase::Sql(std::string_view sql) const {
  SqliteConnection connection;
  connection.Open(m_path, SqliteOpen::readWrite);
  RegisterStoreFunctions(connection.Handle());
  SqliteStatement statement(connection, sql);
  std::vector<String> rows;
  while (statement.Next()) {
    std::vector<String> cells;
    for (int i = 0; i < statement.ColumnCount(); ++i)
      cells.emplace_back(statement.IsNull(i) ? "null" : statement.Text(i));
    rows.push_back(Join(cells, "|"));
  }
  // Comes after the last step of the statement, as a later write would give the log a new time.
  // The open workspace can then take up the change without a wait.
  LetRest(m_path);
  return rows;
}

String ForeignTable(std::string_view name, std::string_view columns) {
  return CreateForeignTable(name, {String(columns)}) +
         Format("INSERT INTO gpkg_contents(table_name, data_type) VALUES(%s, 'attributes');\n", QuoteText(name));
}

// The numbered places let one argument serve twice, so that both catalogue rows get the same table
// name and reference.
String ForeignFeatures(std::string_view name, std::string_view geometryType, std::string_view columns, int32_t srsId,
                       bool hasZ, bool hasM) {
  return CreateForeignTable(name, {"geom " + String(geometryType), String(columns)}) +
         Format(
             "INSERT INTO gpkg_contents(table_name, data_type, srs_id) VALUES(%1, 'features', %2);\n"
             "INSERT INTO gpkg_geometry_columns VALUES(%1, 'geom', %3, %2, %4, %5);\n",
             QuoteText(name), srsId, QuoteText(geometryType), int{hasZ}, int{hasM});
}

String ShapeLiteral(const Variant& shape, int32_t srsId) {
  String bytes;
  // The reference goes into the bytes too, so it should be the one that the column was declared
  // with.
  WriteStored(ShapeOf(shape), srsId, &bytes, StoredForm::single);
  return "X'" + EncodeHex(bytes) + "'";
}

void MakeHistory(IWorkspace* workspace, std::string_view table, Registration registration) {
  const ComPtr<ITable> changed = workspace->OpenTable(table);
  // A copy, so that the info which the open table holds stays as it was until ChangeClass has done
  // its work.
  TableInfo wanted = *changed->Info();
  wanted.registration = registration;
  workspace->ChangeClass(changed, wanted);
}

int64_t Insert(ITable* table, const Values& values) {
  const ComPtr<IRow> row = table->CreateRow();
  // An unknown field throws here, before Store, so no half-filled row is written.
  Put(row, values);
  row->Store();
  return row->Id();
}

// Fields that are not named keep what GetRow has read.
void Update(ITable* table, int64_t id, const Values& values) {
  const ComPtr<IRow> row = table->GetRow(id);
  Put(row, values);
  row->Store();
}

void Delete(ITable* table, int64_t id) { table->GetRow(id)->Delete(); }

Variant ValueOf(ITable* table, int64_t id, std::string_view field) {
  const ComPtr<IRow> row = table->GetRow(id);
  return row->GetValue(FindField(row->GetFields(), field));
}

std::vector<String> Rows(ITable* table, std::string_view fields, std::string_view where) {
  const TableInfoPtr info = table->Info();
  QueryFilter filter;
  filter.where = where;
  // Makes the order certain for comparisons. A table without an object id comes in the order that
  // the search gives.
  if (info->objectId >= 0) filter.orderBy = QuoteName(info->fields[info->objectId].name);
  const ComPtr<ICursor> cursor = table->Search(filter);
  return Rows(cursor, fields);
}

std::vector<String> Rows(ICursor* cursor, std::string_view fields) {
  std::vector<String> rows;
  while (const ComPtr<IRow> row = cursor->NextRow()) {
    std::vector<String> cells;
    for (const String& name : Split(fields, ",")) {
      // Names are looked up row by row, so without rows a wrong name goes unnoticed.
      const Variant value = row->GetValue(FindField(row->GetFields(), name));
      cells.push_back(TextOf(value));
    }
    rows.push_back(Join(cells, "|"));
  }
  return rows;
}

}  // namespace kelvo::test
