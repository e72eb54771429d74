#pragma once

#include <gtest/gtest.h>

#include <initializer_list>
#include <string_view>
#include <utility>
#include <vector>

#include "base/files.h"
#include "geodatabase/table.h"
#include "geodatabase/workspace.h"

// Geodatabases for tests. Whatever fails here throws, with the error text, and so fails the test.
//
//   TestGeodatabase town;
//   auto wells = town.Create(Class("wells").Points().Text("name", 20).Integer("depth", Range("depths", 0, 99)));
//   Insert(wells, {{"name", "Old well"}, {"depth", 12}, {"shape", Point(3, 4)}});
//   EXPECT_THAT(Rows(wells, "name, depth"), ElementsAre("Old well|12"));
namespace kelvo::test {

// The code with its name and the thread's error text.
String Explain(HRESULT result);
::testing::AssertionResult IsOk(HRESULT result);
// Throws on a failure.
void Must(HRESULT result);

// Both want exactly S_OK.
#define EXPECT_OK(...) EXPECT_TRUE(::kelvo::test::IsOk(__VA_ARGS__))
#define ASSERT_OK(...) ASSERT_TRUE(::kelvo::test::IsOk(__VA_ARGS__))

// That of classes which name no other: metres, so that small whole numbers make easy shapes.
inline constexpr int32_t kTestReference = 3857;
ComPtr<ISpatialReference> Reference(int32_t code = kTestReference);

// Shapes without a reference, as values for the field "shape"; ShapeOf gives the Shape in one.
using Vertices = std::vector<Vertex>;
Variant Point(double x, double y);
Variant Line(const Vertices& vertices);
// Rings are closed here; those behind the first are holes.
Variant Polygon(const std::vector<Vertices>& rings);
Variant Box(double xMin, double yMin, double xMax, double yMax);
Shape ShapeOf(const Variant& value);

// The field type is that of the first code or end.
DomainPtr Codes(std::string_view name, std::vector<CodedValue> codes);
DomainPtr Range(std::string_view name, const Variant& low, const Variant& high);

using Values = std::vector<std::pair<String, Variant>>;

// Describes a class: "object_id", then the fields in the order of the calls, then "global_id".
class Class {
 public:
  explicit Class(std::string_view name);

  // The field "shape". Lines and polygons get no measures unless asked.
  Class& Shapes(GeometryType type, int32_t reference = kTestReference, bool hasZ = false, bool hasM = false);
  Class& Points(int32_t reference = kTestReference) { return Shapes(GeometryType::Point, reference); }
  Class& Lines(int32_t reference = kTestReference) { return Shapes(GeometryType::Polyline, reference); }
  Class& Polygons(int32_t reference = kTestReference) { return Shapes(GeometryType::Polygon, reference); }
  Class& Measures();

  Class& Add(std::string_view name, FieldType type, DomainPtr domain = nullptr);
  Class& Text(std::string_view name, int32_t length = 0, DomainPtr domain = nullptr);
  Class& Integer(std::string_view name, DomainPtr domain = nullptr) { return Add(name, FieldType::Integer, domain); }
  Class& Double(std::string_view name, DomainPtr domain = nullptr) { return Add(name, FieldType::Double, domain); }
  Class& Date(std::string_view name) { return Add(name, FieldType::Date); }

  // Of the field added last.
  Class& Alias(std::string_view alias);
  Class& NotNull();
  Class& Default(const Variant& value);
  Class& Indexed(bool unique = false);
  Class& FullText();

  // The first subtype is the default one.
  Class& SubtypeField(std::string_view name);
  Class& Subtype(int32_t code, std::string_view name, const Values& defaults = {},
                 const std::vector<std::pair<String, DomainPtr>>& domains = {});
  // "creator", "created", "editor", "edited".
  Class& Tracked();
  Class& History(Registration registration);
  Class& Calculation(std::string_view field, std::string_view expression, int32_t events = kOnInsert | kOnUpdate);
  Class& Constraint(std::string_view expression, std::string_view message, int32_t events = kOnInsert | kOnUpdate);

  // For all the rest.
  TableInfo info;
  ComPtr<ISpatialReference> reference;

 private:
  Field& Last() { return info.fields[info.fields.Count() - 1]; }
  int Position(std::string_view field) const;
};

// A GeoPackage in a temporary folder, which goes with it.
class TestGeodatabase {
 public:
  // New and empty, with our catalogue.
  TestGeodatabase();
  // As another program would write it: GeoPackage's own tables with the references 4326 and 3857, then this SQL. See
  // ForeignTable and ForeignFeatures.
  static TestGeodatabase Foreign(std::string_view sql) { return TestGeodatabase(ForeignSql{sql}); }
  // A copy of that file, of the sample for instance.
  static TestGeodatabase CopyOf(const path& file) { return TestGeodatabase(file); }
  // Whatever the test has done, the file must be sound (sound_file.h).
  ~TestGeodatabase();

  const String& Path() const { return m_path; }
  const path& Folder() const { return m_folder.Path(); }
  IWorkspace* Get() const { return m_workspace; }
  IWorkspace* operator->() const { return m_workspace; }
  // Another connection to the same file.
  ComPtr<IWorkspace> Connect() const;

  ComPtr<ITable> Create(const Class& wanted);
  ComPtr<ITable> Open(std::string_view name) const;
  // One to many: `foreignKey` of the destination holds the origin's global id when it is a GUID field, else its
  // object id.
  ComPtr<IRelationshipClass> Relate(std::string_view name, ITable* origin, ITable* destination,
                                    std::string_view foreignKey, bool composite = false);
  // By object ids, in the columns "origin_id" and "destination_id" of its own table.
  ComPtr<IRelationshipClass> RelateManyToMany(std::string_view name, ITable* origin, ITable* destination);
  ComPtr<IAttachments> EnableAttachments(ITable* table);

  // Plain SQL on a connection of its own, which knows the functions of the spatial index. Rows as in `Rows`.
  std::vector<String> Sql(std::string_view sql) const;

 private:
  struct ForeignSql {
    std::string_view text;
  };
  explicit TestGeodatabase(ForeignSql sql);
  explicit TestGeodatabase(const path& file);

  TempFolder m_folder;
  String m_path = m_folder.Path() / "test.gpkg";
  ComPtr<IWorkspace> m_workspace;
};

// SQL for TestGeodatabase::Foreign: a table with the key "fid" and these columns, and its rows in GeoPackage's tables.
// Features have the column "geom" of that type ("POINT"), and no spatial index.
String ForeignTable(std::string_view name, std::string_view columns);
String ForeignFeatures(std::string_view name, std::string_view geometryType, std::string_view columns,
                       int32_t srsId = 4326, bool hasZ = false, bool hasM = false);
// A shape as an SQL literal for such a column.
String ShapeLiteral(const Variant& shape, int32_t srsId = 4326);

// As a plan does it for a table that is there.
void MakeHistory(IWorkspace* workspace, std::string_view table, Registration registration);

// Both write read-only fields too. Insert gives the object id.
int64_t Insert(ITable* table, const Values& values);
void Update(ITable* table, int64_t id, const Values& values);
void Delete(ITable* table, int64_t id);
Variant ValueOf(ITable* table, int64_t id, std::string_view field);
// One text for each row, by object id: the fields with "|" between them, "null" for none, shapes as JSON.
std::vector<String> Rows(ITable* table, std::string_view fields, std::string_view where = {});
// The same for what is left of a cursor, in its order.
std::vector<String> Rows(ICursor* cursor, std::string_view fields);

}  // namespace kelvo::test
