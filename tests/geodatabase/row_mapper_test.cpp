/*
 * Checks attributes and a geometry, as a service receives them, against a table and writes them to
 * a row through RowMapper. The helper Edit runs Init, Check, Write and Store in that order and
 * returns the text of the first refusal, so most tests need no more than a list of cases. The
 * first fixture covers fields, subtypes, domains, dates and shapes; the second covers field groups
 * whose values may be combined in listed ways only, and the answers that describe them.
 */
#include "geodatabase/row_mapper.h"

#include <gmock/gmock.h>

#include "base/property_set.h"
#include "com/error_info.h"
#include "geodatabase/edits.h"
#include "geodatabase/schema/contingent_values.pb.h"
#include "geometry/geometry.h"
#include "support/geodatabase.h"
#include "version_helpers.h"

namespace kelvo::test {
namespace {

using ::testing::ElementsAre;
using ::testing::HasSubstr;

ComPtr<IPropertySet> Attributes(const Values& values) {
  ComPtr<IPropertySet> set;
  Must(CreatePropertySet(set.Out()));
  for (const auto& [name, value] : values) Must(set->SetProperty(name, value));
  return set;
}

// Edits as the service does: the text of the refusal, or nothing. Id 0 adds a row.
String Edit(ITable* table, RowMapping how, int64_t id, const Values& values, const Variant& shape = {}) {
  how.insert = id == 0;
  RowMapper mapper;
  Must(mapper.Init(table, how));
  const ComPtr<IRow> row = how.insert ? table->CreateRow() : table->GetRow(id);
  const auto attributes = Attributes(values);
  const auto geometry = query<IGeometry>(shape.Object());
  EditError error;
  // Write runs only if Check has passed. For a new row Check gets no row, as there are no stored
  // values to weigh the given ones against.
  if (Failed(mapper.Check(attributes, geometry, how.insert ? nullptr : row.Get(), &error)) ||
      Failed(mapper.Write(attributes, geometry, row, &error))) {
    EXPECT_EQ(error.code, ErrorOf(how.insert ? EditErrorKind::NotAdded : EditErrorKind::NotUpdated).code);
    return error.text;
  }
  // Store knows nothing of the EditError, so its refusal is read from the error info.
  return Succeeded(Guarded([&] { row->Store(); })) ? "" : ErrorInfoText(TakeErrorInfo().value_or(ErrorInfo()));
}

class Mapper : public ::testing::Test {
 protected:
  TestGeodatabase database;
  ComPtr<ITable> pipes =
      database.Create(Class("pipes")
                          .Lines()
                          .SubtypeField("kind")
                          .Text("name", 4)
                          .NotNull()
                          .Integer("bore", Range("bores", 10, 900))
                          .Text("note")
                          .Date("laid")
                          .Tracked()
                          .Subtype(1, "Service", {{"bore", 20}})
                          .Subtype(2, "Main", {{"bore", 400}}, {{"bore", Range("mains", 200, 900)}}));
};

TEST_F(Mapper, RefusesWithTheFieldsName) {
  // The limit of 4 counts characters: five are refused, while the four after the loop pass with
  // eight bytes. A bore of 20 fits 'bores' (10 to 900) but not 'mains' (200 to 900), which kind 2
  // brings in.
  const std::tuple<Values, Variant, const char*> cases[] = {
      {{{"bore", 20}}, {}, "'name' needs a value"},
      {{{"name", nullptr}}, {}, "'name' needs a value"},
      {{{"name", "äöüßx"}}, {}, "'name' takes at most 4"},
      {{{"name", "a"}, {"bore", "wide"}}, {}, "'bore' does not fit"},
      {{{"name", "a"}, {"bore", 20}, {"kind", 2}}, {}, "domain 'mains'"},
      {{{"name", "a"}, {"kind", 3}}, {}, "no subtype"},
      {{{"name", "a"}}, Point(1, 2), "kelvoGeometryPolyline"},
      {{{"name", "a"}}, Line({{1, 2}, {1, 2}}), "without extent"},
      {{{"name", "a"}}, Line({{1, 2}, {HUGE_VAL, 2}}), "invalid coordinate"},
  };
  for (const auto& [values, shape, text] : cases) EXPECT_THAT(Edit(pipes, {}, 0, values, shape), HasSubstr(text));
  EXPECT_EQ(Edit(pipes, {}, 0, {{"name", "äöüß"}}), "");
}

TEST_F(Mapper, OneRowObjectServesAllInsertsWithoutCarryingOver) {
  RowMapping how;
  how.insert = true;
  const As ada("ada");
  RowMapper mapper;
  ASSERT_OK(mapper.Init(pipes, how));
  const ComPtr<IRow> row = pipes->CreateRow();
  const ComPtr<IInsertCursor> cursor = pipes->OpenInsert(true);
  // The first row finds its field in capitals and gets the bore 400 from its subtype. The second
  // turns the text "35" into a number and falls back to kind 1 with an empty note, so nothing is
  // left from the first. Its object id, creator and unknown x are passed over without an error.
  for (const Values& values :
       {Values{{"NAME", "a"}, {"kind", 2}, {"note", "first"}},
        Values{{"bore", "35"}, {"name", "b"}, {"object_id", 77}, {"creator", "eve"}, {"x", 1}}}) {
    ASSERT_OK(mapper.Write(Attributes(values), nullptr, row, nullptr));
    cursor->Insert(row);
  }
  cursor->Flush();
  EXPECT_THAT(Rows(pipes, "object_id, kind, name, bore, note, creator"),
              ElementsAre("1|2|a|400|first|ada", "2|1|b|35|null|ada"));
}

TEST_F(Mapper, AnUpdateTouchesOnlyWhatIsGivenAndPublished) {
  Insert(pipes, {{"kind", 2}, {"name", "a"}, {"bore", 300}, {"note", "secret"}, {"creator", "ada"}});
  RowMapping how;
  const As bram("bram");
  // The note is not published, so the value sent for it below is dropped without a refusal.
  for (const char* name : {"name", "bore", "kind"})
    how.published.Add(pipes->Info()->fields[pipes->Info()->fields.Find(name)]);
  // The kind is not sent, so it is taken from the stored row: 20 is too small for kind 2.
  EXPECT_THAT(Edit(pipes, how, 1, {{"bore", 20}}), HasSubstr("mains"));
  // An empty Variant leaves the name as it is, while nullptr sets the bore to null.
  EXPECT_EQ(Edit(pipes, how, 1, {{"name", Variant()}, {"bore", nullptr}, {"note", "told"}}), "");
  EXPECT_THAT(Rows(pipes, "name, bore, note, creator, editor"), ElementsAre("a|null|secret|ada|bram"));

  const ComPtr<IRow> row = pipes->GetRow(1);
  // The creator may reach the row in whatever case the name is written; the later editor may not.
  EXPECT_TRUE(MayAccess(row, "ADA", row->GetFields().Find("creator")));
  EXPECT_FALSE(MayAccess(row, "bram", row->GetFields().Find("creator")));
}

TEST_F(Mapper, MovesDatesAndShapesIntoTheClassesTerms) {
  RowMapping how;
  how.reference = Reference(4326);
  // Berlin is two hours ahead of UTC in July, so noon is stored as 10:00.
  how.dates = FindDateWays(pipes->Info()->fields, nullptr, DateZone::Named("Europe/Berlin"));
  ASSERT_EQ(Edit(pipes, how, 0, {{"name", "a"}, {"laid", "2020-07-01T12:00:00"}}, Line({{0, 0}, {1, 0}})), "");
  EXPECT_THAT(Rows(pipes, "laid"), ElementsAre("2020-07-01 10:00:00"));
  // One degree along the equator is 6378137 * pi / 180 = 111319.49 metres.
  EXPECT_NEAR(ShapeOf(ValueOf(pipes, 1, "shape")).VertexAt(1).x, 111319.49, 0.01);
}

TEST_F(Mapper, GuardsHeightsMeasuresAndCurves) {
  const auto cables = database.Create(Class("cables").Shapes(GeometryType::Polyline, kTestReference, true, true));
  Shape arc = ShapeOf(Line({{0, 0}}));
  arc.AddArc({1, 1}, {2, 0});
  RowMapping how;
  // Fills in the height that the arc lacks; without it the class, which has z, would refuse the
  // shape, as the last case shows.
  how.defaultZ = 7;
  ASSERT_EQ(Edit(cables, how, 0, {}, MakeGeometry(arc)), "");
  EXPECT_EQ(ShapeOf(ValueOf(cables, 1, "shape")).VertexAt(2).z, 7);

  const Variant flat = Line({{0, 0}, {2, 0}});
  how.allowNoM = false;
  EXPECT_THAT(Edit(cables, how, 1, {}, flat), HasSubstr("m values"));
  // Row 1 holds an arc, which someone who cannot see curves would flatten without knowing it.
  // Missing m values are still forbidden here, so this refusal comes before that one, as does the
  // one for z below.
  how.trueCurves = false;
  EXPECT_THAT(Edit(cables, how, 1, {}, flat), HasSubstr("may not be replaced"));
  EXPECT_THAT(Edit(cables, how, 0, {}, MakeGeometry(arc)), HasSubstr("not allowed"));
  how.defaultZ = kNoOrdinate;
  EXPECT_THAT(Edit(cables, how, 0, {}, flat), HasSubstr("z values"));
}

class ContingentValues : public ::testing::Test {
 protected:
  static Class Poles() {
    using Kind = ContingentValue::Entry::Kind;
    Class poles = Class("poles").Text("material").Integer("height").Text("note");
    // The group ties material and height together: wood with 5 to 12, steel with an entry that
    // sets no limit, or both null. The last line, for lead, is retired: rows may keep it, but new
    // ones may not take it up.
    poles.info.fieldGroups = {{0,
                               "build",
                               {1, 2},
                               true,
                               {{{{Kind::Code, "wood", {}}, {Kind::Range, 5, 12}}},
                                {{{Kind::Code, "steel", {}}, {}}},
                                {{{Kind::Null, {}, {}}, {Kind::Null, {}, {}}}},
                                {{{Kind::Code, "lead", {}}, {}}, -1, true}}}};
    return poles;
  }

  TestGeodatabase database;
  ComPtr<ITable> poles = database.Create(Poles());
};

TEST_F(ContingentValues, OnlyListedCombinationsComeIn) {
  Insert(poles, {});
  // Lead can no longer come in by an edit, so SQL plants it. There is no WHERE, so this must run
  // while row 1 is alone.
  database.Sql("UPDATE poles SET material = 'lead', height = 3");
  Insert(poles, {{"material", "steel"}, {"height", 30}});
  // The bound 12 is included and 13 is not. Fields that are not sent count with their stored
  // values: row 2 has a height of 30, which wood does not allow. Row 1 may keep its lead when the
  // combination stays the same.
  const std::tuple<int64_t, Values, bool> cases[] = {
      {0, {{"material", "wood"}, {"height", 12}}, true},
      {0, {{"material", "wood"}, {"height", 13}}, false},
      {0, {{"material", "wood"}}, false},
      {0, {}, true},
      {0, {{"material", "lead"}}, false},
      {1, {{"material", "lead"}, {"note", "may stay"}}, true},
      {2, {{"material", "wood"}}, false},
  };
  for (const auto& [id, values, allowed] : cases) {
    EXPECT_EQ(Edit(poles, {}, id, values), allowed ? "" : "The values of the field group 'build' may not be combined.");
  }
}

TEST_F(ContingentValues, AreAnsweredInBothFormats) {
  database.Create(Class("plain"));
  // The class without field groups is left out of the answer, and "POLES" finds its table despite
  // the capitals. The answer speaks of the layer by the id given here, 7.
  const LayerClass layers[] = {{3, "plain"}, {7, "POLES"}};
  Variant answer = database->QueryContingentValues(layers, "JSON");
  EXPECT_THAT(String(answer.Text()),
              ::testing::StartsWith(R"({"layers":[{"id":7,"fieldGroups":[{"name":"build","restrictive":true,)"
                                    R"("fields":["material","height"],"contingentValues":[{"values":[)"
                                    R"({"type":"code","code":"wood"},{"type":"range","min":5,"max":12}]},)"));
  answer = database->QueryContingentValues(layers, "pbf");
  kelvoPBuffer::ContingentValues message;
  ASSERT_TRUE(message.ParseFromString(String(answer.Bytes())));
  // The same groups in binary form: the upper bound for wood arrives as an integer, and the fourth
  // combination, lead, is marked as retired.
  EXPECT_EQ(message.layers(0).fieldgroups(0).contingentvalues(0).values(1).high().integer(), 12);
  EXPECT_TRUE(message.layers(0).fieldgroups(0).contingentvalues(3).retired());
}

}  // namespace
}  // namespace kelvo::test
