/*
 * Checks the dividing of parcels on three levels: requests to a service through Registry, calls to
 * the server object in the process, and the single editing steps that make up a divide. The tests
 * survey or add parcels, divide them and read the tables back as texts. A divide retires the
 * parent under a record and makes the pieces, the lines between them and their end points under
 * the same record, so queries pick rows by record or by being current.
 */
#include <numbers>

#include "geometry/measure.h"
#include "geometry/overlay.h"
#include "module/object_map.h"
#include "parcelfabric/interfaces.h"
#include "registry.h"
#include "support/json_keys.h"

namespace kelvo::test {
namespace {

using namespace orvane::parcelfabric;
using ::testing::Contains;
using ::testing::Each;
using ::testing::ElementsAre;
using ::testing::HasSubstr;
using ::testing::IsEmpty;
using ::testing::SizeIs;
using ::testing::StartsWith;

// Of the current parcels, in the order of their making.
String Heights(Registry& land) {
  // Heights tell the pieces apart since the cuts in the tests that use this run level. Five digits
  // keep 10.002 from reading as 10.
  std::vector<String> heights;
  for (const Shape& parcel : ShapesIn(land.Edited("tax"), Registry::kCurrent))
    heights.push_back(Format("%.5g", parcel.Bounds().Height()));
  return Join(heights, " ");
}

TEST(Divide, MakesParcelsLinesAndPointsUnderTheRecordInTheVersionAlone) {
  Registry land;
  const ParcelReference parent = land.Survey("tax", Corners(0, 0, 20, 20), Stated(400));
  land.Set(parent, {{"FloorOrder", 3}, {"owner", "Miller"}});
  // Taken before the request and compared after it: the divide must show in the edited version and
  // nowhere else.
  const std::vector<String> published = land.Everything();

  const Answer answer = land.Do("divide", land.Dividing(parent, "ProportionalArea", 4, 0));
  EXPECT_EQ(KeysOf(answer.json), "moment,exceededTransferLimit,serviceEdits,success");
  EXPECT_EQ(answer.At("exceededTransferLimit"), "false");
  EXPECT_THAT(Split(answer.At("serviceEdits/*/id"), ","),
              ::testing::IsSupersetOf({land.Layer("tax"), land.Layer("tax_lines"), land.Layer("land_points")}));
  EXPECT_EQ(Heights(land), "5 5 5 5");
  const String byRecord = Format("CreatedByRecord = '%s'", land.record);
  // 400 over 4 is 100 for each piece. FloorOrder goes from the parent to the pieces, but the owner
  // stays with the retired parent.
  EXPECT_THAT(land.Now("tax", "IsSeed, StatedArea, StatedAreaUnit, FloorOrder, owner", byRecord),
              ::testing::AllOf(SizeIs(4), Each("0|100|109404|3|null")));
  EXPECT_THAT(land.Now("tax", "owner", Format("RetiredByRecord = '%s'", land.record)), ElementsAre("Miller"));
  // Three lines part four pieces, and their two ends each give the six points below.
  EXPECT_THAT(land.Now("tax_lines", "shape, Direction, FloorOrder", byRecord),
              ElementsAre(HasSubstr("[[0,15],[20,15]]"), HasSubstr("[[0,10],[20,10]]"),
                          ::testing::AllOf(HasSubstr("[[0,5],[20,5]]"), ::testing::EndsWith("|null|3"))));
  EXPECT_THAT(land.Now("land_points", "shape", byRecord), SizeIs(6));
  EXPECT_THAT(land.ErrorsNow(), IsEmpty());
  EXPECT_EQ(land.Everything(), published);
  EXPECT_THAT(Join(land.Service().log.Texts(), "\n"),
              ::testing::AllOf(HasSubstr(Format("Dividing with record GUID='%s'.", land.record)),
                               ::testing::ContainsRegex("Split parcel lines timer: *0:00:00.000")));
}

TEST(Divide, StripsTakeAllOfTheLand) {
  // At most three strips of 10 are cut. From 45 the rest of 15 is wider than a strip and stays its
  // own parcel. From 35 the rest of 5 goes to the last strip, 10 + 5 = 15, if distribute is set,
  // and is a fourth parcel if not. A rest of 0.002 joins the last strip even without it.
  const struct {
    double height;
    bool distribute;
    const char* strips;
  } kCases[] = {{35, true, "10 10 15"}, {45, true, "10 10 10 15"},      {30, true, "10 10 10"},
                {25, true, "10 15"},    {35, false, "10 10 10 5"},      {30, false, "10 10 10"},
                {25, false, "10 10 5"}, {30.002, false, "10 10 10.002"}};
  Registry land;
  Parcels parents;
  for (const auto& row : kCases) {
    const double x = 20.0 * parents.size();
    parents.push_back(land.Survey("tax", Corners(x, 0, x + 8, row.height), Stated(1)));
  }
  for (size_t i = 0; i < parents.size(); ++i) {
    land.Do("divide", land.Dividing(parents[i], "EqualWidth", 3, 10,
                                    kCases[i].distribute ? R"("divideDistributeRemainder": true)" : ""));
  }
  std::vector<String> expected;
  for (const auto& row : kCases) expected.push_back(row.strips);
  EXPECT_EQ(Heights(land), Join(expected, " "));
  // Cutting by width shares out no stated area.
  EXPECT_THAT(land.Now("tax", "StatedArea, StatedAreaUnit"), Each("null|null"));
  EXPECT_THAT(land.ErrorsNow(), IsEmpty());
}

TEST(Divide, MeasuresInTheUnitOfTheFabric) {
  Registry land(kFeet);
  // The corners are turned from feet into metres, while the sizes in the requests are in feet: a
  // part of 300 square feet is 300 / 30 = 10 high, which leaves 25 of the 35.
  const ParcelReference parent = land.Survey("tax", Corners(0, 0, 30 * 0.3048, 35 * 0.3048), Stated(1050, kSquareFeet));
  land.Do("divide", land.Dividing(parent, "EqualArea", 1, 300, R"("divideLeftSide": false, "defaultAreaUnit": 9002)"));
  EXPECT_EQ(Heights(land), "10 25");
  EXPECT_THAT(land.Now("tax", "StatedAreaUnit", "abs(StatedArea - CalculatedArea) < 0.01"),
              ElementsAre("9002", "9002"));
  // A method with an unknown name is taken as equal width: the parcel of 25 gives 10, 10 and 5.
  land.Do("divide", land.Dividing(land.ParcelsNow("tax").back(), "any other word", 2, 10));
  EXPECT_EQ(Heights(land), "10 10 10 5");
}

TEST(Divide, SharesOutTheStatedAreaAndGivesTheRestToTheRest) {
  // The land measures about 1000, whatever is stated. With 1150 stated, three parts of 300 leave
  // 250 to the rest, though it measures 100; with 800 the parts exceed the total and the rest is
  // null. Nine parts are asked for once, but three fit. Distribution makes two shares of 1000 / 2
  // = 500.
  const struct {
    // A reference, because the loop knows kDegrees by its address, which a copy would not have.
    const Ground& ground;
    double stated;
    int count;
    double size;
    const char *more, *shares;
  } kCases[] = {
      {kMetres, 1000, 3, 300, "", "300 300 300 100"},
      {kDegrees, 1000, 3, 300, "", "300 300 300 100"},
      {kMetres, 1150, 3, 300, "", "300 300 300 250"},
      {kMetres, 1000, 9, 300, "", "300 300 300 100"},
      {kMetres, 1000, 4, 250, "", "250 250 250 250"},
      {kMetres, 800, 3, 300, "", "300 300 300 null"},
      {kMetres, 1000, 1, 300, R"("defaultAreaUnit": -1)", "null null"},
      {kMetres, 1000, 2, 300, R"("divideDistributeRemainder": true, "defaultAreaUnit": -1)", "500 500"},
  };
  for (const auto& row : kCases) {
    SCOPED_TRACE(row.shares);
    Registry land(row.ground);
    // A degree of longitude is shorter there.
    const double width = &row.ground == &kDegrees ? 31.08 : 20;
    const ParcelReference parent = land.Survey("tax", Corners(0, 0, width, 50), Stated(row.stated));
    // The name in lower case must still mean equal area; an unknown name would cut strips by
    // width.
    land.Do("divide", land.Dividing(parent, "equalarea", row.count, row.size, row.more));
    EXPECT_EQ(Join(land.Now("tax", "StatedArea"), " "), row.shares);
    if (row.count == 3) {
      EXPECT_THAT(land.Now("tax", "Name", "abs(CalculatedArea - 300) < 0.02"), SizeIs(3));
    }
  }
}

// Two sides stay and two are halved, which makes 2 + 4 lines, and the cut is the seventh. To the
// four corner points comes the one at (0, 10.0004), which is near enough to serve as an end of the
// cut. The one at (20, 10) is retired, so a new one is made there: six in all.
TEST(Divide, SplitsTheParcelsOwnLinesWhenAskedAndMakesNoPointTwice) {
  Registry land;
  const ParcelReference parent = land.Survey("tax", Corners(0, 0, 20, 20));
  land.Add("land_points", Point(0, 10.0004));
  land.Add("land_points", Point(20, 10), {{"RetiredByRecord", GuidText(land.record)}});
  land.Do("divide", land.Dividing(parent, "ProportionalArea", 2, 0, R"("divideLineBearing": 270,
      "divideCogoLineBearing": 269.5, "divideAssociatedLines": true)"));
  EXPECT_THAT(land.Now("tax_lines", "shape"), SizeIs(7));
  // The row keeps the bearing stated for the record, 269.5, while the cut itself runs along 270.
  EXPECT_THAT(land.Now("tax_lines", "shape", "Direction = 269.5"), ElementsAre(HasSubstr("[[20,10],[0,10]]")));
  EXPECT_THAT(land.Now("land_points", "shape"), SizeIs(6));
  EXPECT_THAT(land.ErrorsNow(), IsEmpty());
}

TEST(Divide, LeavesNoErrorOnAnArc) {
  Registry land(kMetres);
  // A closed half circle of radius 30, from which Build makes the parcel. Its area is 1413.72, and
  // a fifth of that is 282.743.
  Shape bend = test::ShapeOf(Line({{-30, 0}, {30, 0}}));
  bend.AddArc({0, 30}, {-30, 0});
  land.Add("tax_lines", AsValue(bend));
  land.Edit(parcels::Build, nullptr, kNullGuid);
  land.Do("divide", land.Dividing(land.Find("tax").at(0), "ProportionalArea", 5, 0,
                                  R"("divideLineBearing": 20, "divideAssociatedLines": true)"));
  EXPECT_THAT(land.Now("tax", "Name", "abs(CalculatedArea - 282.743) < 0.01"), SizeIs(5));
  EXPECT_THAT(land.ErrorsNow(), IsEmpty());
}

TEST(Divide, RefusesWhatWouldLoseLandAndChangesNothing) {
  Registry land;
  const ParcelReference square = land.Survey("tax", Corners(0, 0, 20, 20));
  // Two prongs on a common base, 700 in area. Of the two cuts into thirds the upper one falls at
  // about y = 18.3, where it crosses both prongs and is not one stretch.
  const ParcelReference fork =
      land.Survey("tax", {{30, 0}, {60, 0}, {60, 30}, {50, 30}, {50, 10}, {40, 10}, {40, 30}, {30, 30}});
  Shape two = test::ShapeOf(Box(70, 0, 80, 10));
  two.AddPart(test::ShapeOf(Box(90, 0, 100, 10)));
  const struct {
    ParcelReference parcel;
    int count;
    String more;
    HRESULT result;
    const char *words, *logged;
  } kCases[] = {
      {fork, 3, "", E_INVALIDARG, "in one stretch", "Add Parcels From Geometries Failed"},
      {square, 1, "", E_INVALIDARG, "do not divide", "Add Parcels From Geometries Failed"},
      {square, 1001, "", E_INVALIDARG, "at most 1000", "Calculate Divide Lines For Polygons Failed"},
      {square, 5, R"("divideOption": "EqualWidth", "dividePartAreaOrWidth": 0.002)", E_INVALIDARG, "too narrow", ""},
      {land.Add("tax", AsValue(two)), 2, "", E_INVALIDARG, "separate areas", "Calculate Divide Lines"},
      {land.Add("tax", Box(0, 50, 9, 59), {{"IsSeed", 1}}), 2, "", E_INVALIDARG, "seed", "Divide Parcel failed"},
      {land.Add("tax", Box(0, 70, 9, 79), {{"RetiredByRecord", GuidText(land.record)}}), 2, "", E_INVALIDARG, "retired",
       "Divide Parcel failed"},
      {square, 2, Format(R"("record": "%s")", NewGuid()), E_NOT_FOUND, "no record", "Retire Parcel Feature Failed"},
      {square, 2, R"("divideParcelType": "99")", E_NOTIMPL, "no layer", "ConvertLayerIDToClassNames failed"},
      {{NewGuid(), "tax"}, 2, "", S_OK, "", "Divide succeeded"},
  };
  // Taken after the table, since some of its rows add parcels.
  const std::vector<String> before = land.EverythingNow();
  for (const auto& row : kCases) {
    SCOPED_TRACE(row.words);
    // Otherwise a message from an earlier row could satisfy this one.
    land.Service().log.Clear();
    // The last row names a parcel that does not exist. It is passed over: the call succeeds and
    // changes nothing.
    const Answer answer = land.Try("divide", land.Dividing(row.parcel, "ProportionalArea", row.count, 0, row.more));
    EXPECT_EQ(answer.result, row.result) << answer.body;
    EXPECT_THAT(answer.Error(), HasSubstr(row.words));
    // An empty text matches any message, so that row just asks that something was logged.
    EXPECT_THAT(land.Service().log.Texts(), Contains(StartsWith(row.logged)));
    EXPECT_EQ(land.EverythingNow(), before);
  }
}

template <class Interface>
ComPtr<Interface> Create(const Guid& classId) {
  ComPtr<Interface> object;
  Must(orvane::FindClassFactory(classId)->CreateInstance(nullptr, IidOf<Interface>(),
                                                         reinterpret_cast<void**>(object.Out())));
  return object;
}

TEST(Divide, ServesCallersInTheProcessAndRetiresNothingThatItCannotDivide) {
  Cadastre land;
  const ParcelReference parent = land.Survey("tax", Corners(0, 0, 20, 20), Stated(400));
  const auto server = Create<IParcelServerFunctions>(kParcelFabricServerClassId);
  const auto divide = [&](double width, bool layerIsClassName) {
    return server->DivideParcel(land.fabric, parent, land.record, -1, 1, width, 0, 0, true, -1, false, false,
                                layerIsClassName);
  };
  const std::vector<String> before = land.Everything();
  // "tax" is a class name, so taking it for a layer id fails, and a strip of 50 does not fit into
  // 20. Both calls have to leave the parent unretired.
  EXPECT_EQ(divide(5, false), E_INVALIDARG);
  EXPECT_EQ(divide(50, true), E_INVALIDARG);
  EXPECT_EQ(land.Everything(), before);
  EXPECT_OK(divide(5, true));
  EXPECT_EQ(Area(land.ShapeOf(land.At("tax", 1, 1))), 100);
  EXPECT_THAT(land.Errors(), IsEmpty());
}

// The parcel rises as 100 + y, so halving it at y = 10 gives 110 at both new corners. The parcels
// and the points carry that height, while lots_lines is made without heights and keeps x and y
// alone.
TEST(Divide, CarriesHeightsIntoTheClassesThatKeepThem) {
  TestGeodatabase data;
  data.Create(Class("lots").Shapes(GeometryType::Polygon, kTestReference, true));
  data.Create(Class("lots_lines").Shapes(GeometryType::Polyline));
  Prepare(data, R"({"history": "branches", "fabrics": [{"name": "land", "parcelTypes": ["lots"]}]})");
  const auto lots = data.Open("lots"), records = data.Open("land_records");
  Shape slope = ShapeOf(Box(0, 0, 10, 20));
  slope.SetDimensions(true, false);
  for (size_t i = 0; i < slope.VertexCount(); ++i)
    slope.PutVertex(i, {slope.VertexAt(i).x, slope.VertexAt(i).y, 100 + slope.VertexAt(i).y});
  const auto idOf = [](ITable* table, int64_t row) { return GuidOf(ValueOf(table, row, "global_id").Text()).value(); };
  const ParcelReference parent = {idOf(lots, Insert(lots, {{"shape", AsValue(slope)}})), "lots"};
  const ComPtr<IControllerDataset> fabric = FindController(lots, DatasetType::ParcelFabric);

  ASSERT_OK(Create<IParcelServerFunctions>(kParcelFabricServerClassId)
                ->DivideParcel(query<IParcelFabric>(fabric), parent, idOf(records, Insert(records, {})), 0, 2, 0, 90,
                               90, true, -1, false, false, true));
  EXPECT_THAT(Rows(lots, "shape", "RetiredByRecord IS NULL"),
              ::testing::AllOf(SizeIs(2), Each(HasSubstr("[0,10,110]"))));
  EXPECT_THAT(Rows(data.Open("lots_lines"), "shape"), ElementsAre(HasSubstr("[[0,10],[10,10]]")));
  EXPECT_THAT(Rows(data.Open("land_points"), "shape"), ElementsAre(HasSubstr("[0,10,110]"), HasSubstr("[10,10,110]")));
}

// The steps build on each other: the pieces are made with the retired parent at hand, and the
// areas come last because they are written to the finished rows.
TEST(EditingServerFunctions, TakeTheStepsOfADivideOneByOne) {
  Cadastre land;
  land.Survey("tax", Corners(0, 0, 20, 10), Stated(300));
  const auto functions = Create<IEditingServerFunctions>(kEditingServerFunctionsClassId);
  const auto tax = query<IFeatureClass>(land.Open("tax"));
  const ComPtr<IRow> parent = tax->GetRow(1);
  const Shape pieces[] = {test::ShapeOf(Box(0, 0, 5, 10)), test::ShapeOf(Box(5, 0, 20, 10))};

  std::vector<ComPtr<IRow>> parts;
  ASSERT_OK(functions->RetireParcelFeature(parent, land.record));
  ASSERT_OK(functions->AddParcelsFromGeometries(land.fabric, tax, pieces, land.record, parent, &parts));
  // The line reaches beyond the parcel at both ends. The stretch from y = 0 to 10 is what gets
  // stored, with the given 1.5 as its Direction.
  ASSERT_OK(functions->AddParcelLinesAndPoints(test::ShapeOf(Line({{5, 15}, {5, -5}})), land.fabric, land.record,
                                               parent, 1.5, std::numbers::pi / 2));
  // The stated 300 less 50 for the first part leaves 250 for the last, although that one measures
  // 150.
  ASSERT_OK(functions->UpdateArea(parent, std::span(parts).first(1), parts.back(),
                                  {parcels::DivideMethod::EqualArea, 1, 50}, kSquareMetres));
  EXPECT_THAT(land.Current("tax", "StatedArea, CalculatedArea"), ElementsAre("50|50", "250|150"));
  EXPECT_THAT(Rows(land.Open("tax_lines"), "shape", "Direction = 1.5"), ElementsAre(HasSubstr("[[5,0],[5,10]]")));
  EXPECT_THAT(land.Errors(), IsEmpty());
}

TEST(EditingServerFunctions, DivideOneAreaOfSeveralAndCopyAParcelWithoutItsAreas) {
  Cadastre land;
  Shape two = test::ShapeOf(Box(0, 0, 10, 10));
  two.AddPart(test::ShapeOf(Box(20, 0, 40, 10)));
  land.Add("tax", AsValue(two), {{"owner", "Miller"}, {"StatedArea", 300.0}});
  const auto functions = Create<IEditingServerFunctions>(kEditingServerFunctionsClassId);
  const auto tax = land.Open("tax");

  // Starts as true, so that the call has to clear it.
  bool missed = true;
  std::vector<DividedPolygon> results;
  // Part 1 is the second area, 20 by 10. A quarter of its 200 is 50; the 100 of the first area
  // does not count.
  ASSERT_OK(functions->CalculateDivideLinesForPolygons(
      tax, {.objectIds = {1}, .partIndexes = {1}, .values = {.count = 4}}, nullptr, &missed, &results));
  EXPECT_FALSE(missed);
  EXPECT_THAT(results.at(0).pieces, SizeIs(4));
  EXPECT_NEAR(results.at(0).remainingArea, 50, 1e-6);

  const ComPtr<IRow> parcel = tax->GetRow(1);
  ComPtr<IRow> copy;
  EXPECT_EQ(functions->RetireAndCopyParcelFeature(parcel, kNullGuid, copy.Out()), E_INVALIDARG);
  // The retired row keeps its 300, while the copy starts without a stated area. The copy does take
  // over the owner, unlike the pieces of a divide.
  ASSERT_OK(functions->RetireAndCopyParcelFeature(parcel, land.record, copy.Out()));
  EXPECT_THAT(Rows(tax, "owner, StatedArea, CreatedByRecord, RetiredByRecord"),
              ElementsAre(Format("Miller|300|null|%s", land.record), Format("Miller|null|%s|null", land.record)));
}

}  // namespace
}  // namespace kelvo::test
