/*
 * Checks how places move between references, with expected values from known formulas, from GDAL
 * or from a trip there and back. Nearly everything goes through Project, which moves a shape or
 * envelope in place and reports whether it has a place in the target. Further tests cover what
 * surrounds that call: seams and poles, arcs, the datum transformations that a reference carries
 * along, and places written in grid notation.
 */
#include "geometry/projection.h"

#include <thread>

#include "base/text.h"
#include "com/variant.h"
#include "geometry/measure.h"
#include "geometry/shapes.h"

namespace kelvo::test {
namespace {

// A failed expectation does not stop the test, so an emptied point gives a default vertex instead
// of a read past its end.
Vertex Projected(const Vertex& place, ISpatialReference* from, ISpatialReference* to) {
  Shape point = PointShape(place, from);
  EXPECT_TRUE(Project(&point, to));
  return point.IsEmpty() ? Vertex() : point.VertexAt(0);
}

ComPtr<IGeoTransformation> Transformation(const char* json) { return ReadTransformation(Variant(json)); }

TEST(Projection, XIsEastWhateverTheAuthoritySays) {
  // East comes first also for references whose authority lists latitude first. On the sphere of
  // this map x is the radius times the angle: 6378137 * 9 * pi / 180 = 1001875.417.
  const Vertex mercator = Projected({9, 50, 7, 8}, Reference(4326), Reference(3857));
  EXPECT_NEAR(mercator.x, 1001875.417, 1e-3);
  EXPECT_NEAR(mercator.y, 6446275.841, 1e-3);
  EXPECT_EQ(std::pair(mercator.z, mercator.m), std::pair(7.0, 8.0));
  EXPECT_NEAR(Projected({9, 50}, Reference(4314), Reference(31467)).x, 3500000, 1e-3);
  // Without a known reference there is nothing to convert, so the numbers stay as they are.
  EXPECT_EQ(Projected({9, 50}, UnknownReference(), Reference(3857)).x, 9);
}

// As GDAL has them, which asks PROJ by code.
TEST(Projection, TakesTheWayThatIsKnownForTheCodes) {
  // 4901 counts in grads from Paris, which is why 49.5 degrees of latitude become 55.
  const std::tuple<int32_t, Vertex, Vertex> cases[] = {
      {4470, {45.15, -12.8}, {45.15, -12.8}},
      {4471, {45.15, -12.8}, {516279.147891660, 8584976.634423999}},
      {4475, {45.15, -12.8}, {45.147880589, -12.797472473}},
      {4901, {3, 49.5}, {0.736435185, 55}},
      {27500, {3, 49.5}, {157356.396478944, 310774.598248666}},
      {27700, {-1, 52}, {468748.555746644, 233978.338771577}},
      {31467, {9, 50}, {3500074.920630061, 5540407.239514667}},
  };
  for (const auto& [code, place, expected] : cases) {
    const Vertex found = Projected(place, Reference(kWgs84), Reference(code));
    // Codes below 5000 are held to 1e-8 whatever their unit, which includes the metres of 4471.
    EXPECT_NEAR(found.x, expected.x, code < 5000 ? 1e-8 : 1e-3) << code;
    EXPECT_NEAR(found.y, expected.y, code < 5000 ? 1e-8 : 1e-3) << code;
    // The way back starts from the place found, so it has to undo the same transformation.
    EXPECT_NEAR(Projected(found, Reference(code), Reference(kWgs84)).x, place.x, 2e-8) << code;
  }
}

TEST(Projection, WhatLeavesAReferenceComesBackWhereItWas) {
  // In Slovakia and on Fiji PROJ takes different transformations for the two ways.
  const std::tuple<int32_t, double, double> cases[] = {
      {2056, 7.4, 46.9},   {21781, 9.5, 46.8},   {5514, 14.4, 50.1},   {5514, 20.5, 48.9},  {2100, 23.7, 38},
      {23030, -3.7, 40.4}, {20350, 116, -32},    {30169, 139.7, 35.7}, {5174, 127, 37.5},   {27700, -1, 52},
      {25832, 9, 50},      {3460, 178.4, -18.1}, {4267, -100, 40},     {31256, 16.4, 48.2},
  };
  for (const auto& [code, east, north] : cases) {
    const Vertex onGlobe = Projected({east, north}, Reference(kWgs84), Reference(3857));
    const Vertex ownPlace = Projected({east, north}, Reference(kWgs84), Reference(code));
    // The first entry names its type, and the bare braces after it take that type over.
    for (const auto& [place, from, to] :
         {std::tuple(ownPlace, code, 3857), {ownPlace, code, 4326}, {onGlobe, 3857, code}}) {
      SCOPED_TRACE(Format("%d by %d", from, to));
      Vertex back = place;
      // One trip could hide a small shift. Twenty in a row add it up, and the sum must stay below
      // a tenth of the tolerance.
      for (int time = 0; time < 20; ++time) {
        back = Projected(Projected(back, Reference(from), Reference(to)), Reference(to), Reference(from));
      }
      const double tolerance = Reference(from)->Tolerance().xy;
      EXPECT_LT(std::hypot(back.x - place.x, back.y - place.y), tolerance / 10);
    }
  }
}

TEST(Projection, HeightsChangeOnlyWhenBothSidesHaveThem) {
  // Here the geoid lies about 48 m above the ellipsoid, so 100 m above the one is 148 m above the
  // other. The next target has no heights, and z stays.
  EXPECT_NEAR(Projected({9, 50, 100}, Reference(4326, 5773), Reference(4979)).z, 148, 1);
  EXPECT_EQ(Projected({9, 50, 100}, Reference(4326, 5773), Reference(3857)).z, 100);
}

TEST(Projection, AShapeWithoutAPlaceComesOutEmpty) {
  Shape line = ShapeOf(Json("LineString", "[[9,50],[9,95]]"), 4326);
  // One vertex beyond the pole is enough to empty the whole line, so no half of it is taken for
  // the result.
  EXPECT_FALSE(Project(&line, Reference(25832)));
  EXPECT_TRUE(line.IsEmpty());
}

TEST(Projection, WhatAGridCannotShowHasNoPlaceThere) {
  constexpr int32_t kMercator = 3857, kKrovak = 5514, kMadagascar = 29701, kAlaska = 3338;
  // Near the equator the grid runs off to infinity 90 degrees from its central meridian at 9 east.
  // -77.1 is 86.1 degrees away and refused, -60 is 69 degrees away and placed. The Mercator row is
  // that first place again in metres.
  for (const auto& [from, x, y, to, placed] : {std::tuple(kWgs84, -77.1, 1.26, 25832, false),
                                               {kWgs84, -60, 1.26, 25832, true},
                                               {kWgs84, 180, 52, 25832, true},
                                               {kMercator, -8'582'733, 140'275, 25832, false},
                                               // Behind the tip of the cone, which PROJ folds onto the country.
                                               {kWgs84, 7.65959, 68.19323, kKrovak, false},
                                               {kWgs84, 9, 49, kKrovak, true},
                                               {kWgs84, -80.036, -24.264, kMadagascar, false},
                                               {kWgs84, -150, 61, kAlaska, true},
                                               {kWgs84, 175, 52, kAlaska, true},
                                               {kWgs84, 0, 90, 3413, true}}) {
    Shape point = PointShape({x, y}, Reference(from));
    EXPECT_EQ(Project(&point, Reference(to)), placed) << x << ' ' << to;
  }
}

TEST(Projection, TheHalvesOfAnIslandMeetWhereTheirCornersAreRoundedApart) {
  // Half the width of this map is pi * 6378137 = 20037508.342789. The west edge stops about 6
  // micrometres short of it and the east edge runs as far past, yet the halves must join into one
  // part.
  const String west = "-20037508.34278285", east = "20037508.342795596";
  Shape island = ShapeOf(Format(R"({"type": "MultiPolygon", "coordinates": [
      [[[%1,-2032735.714],[%1,-2066370.9389],[-20017266,-2057619],[%1,-2032735.714]]],
      [[[%2,-2066370.9389],[%2,-2032735.714],[20016794,-2058651],[%2,-2066370.9389]]]]})",
                                west, east),
                         3857);
  Project(&island, Reference(3460));
  EXPECT_EQ(island.PartCount(), 1u) << TextOf(island);
}

TEST(Projection, ArcsAreHalvedUntilTheyFit) {
  // A half circle from east over north to west. Scale changes across the map, so a projected
  // circle is not quite a circle: a tiny one still passes as a single arc, a large one needs
  // several.
  const auto arcOfRadius = [](double radius) {
    Shape arc = Line("[]");
    arc.AddVertex({500000 + radius, 5500000});
    arc.AddArc({500000, 5500000 + radius}, {500000 - radius, 5500000});
    arc.reference = Reference(25832);
    EXPECT_TRUE(Project(&arc, Reference(3857)));
    return arc;
  };
  EXPECT_EQ(arcOfRadius(0.1).arcs.size(), 1u);
  const Shape large = arcOfRadius(5000);
  EXPECT_GT(large.arcs.size(), 1u);
  // 3000 east and 4000 north of the centre is 5000 away, so this place lies on the true arc
  // between the given vertices.
  EXPECT_LT(Locate(large, Projected({503000, 5504000}, Reference(25832), Reference(3857))).distance, 0.001);
}

TEST(Projection, ABoxHoldsItsBentEdgesAndItsPole) {
  Envelope box{3, 50, 15, 51, Reference(4326)};
  ASSERT_TRUE(box.Project(Reference(25832)));
  // The parallel of 50 degrees bows down towards the central meridian, so the lowest point is in
  // the middle of the edge and the corners alone would give too small a box.
  EXPECT_NEAR(box.yMin, Projected({9, 50}, Reference(4326), Reference(25832)).y, 1e-6);
  Envelope arctic{-1e6, -1.1e6, 1.3e6, 1e6, Reference(3995)};
  ASSERT_TRUE(arctic.Project(Reference(4326)));
  // The box holds the pole, from which all longitudes start, although none of its corners shows
  // that.
  EXPECT_EQ(std::tuple(arctic.xMin, arctic.xMax, arctic.yMax), std::tuple(-180.0, 180.0, 90.0));
}

TEST(Projection, AReferenceCarriesItsTransformationsAndAProjectorKeepsThem) {
  const auto old = Reference(4230), globe = Reference(4326);
  const auto latitude = [&](ISpatialReference* to) { return Projected({9, 50}, old, to).y; };
  const ComPtr<IGeoTransformation> ofMap[] = {Transformation("1672"), Transformation("1133")};
  ComPtr<ISpatialReference> byMap = globe, byRequest = globe;
  AddTransformation(ofMap, old, nullptr, &byMap);
  // The first transformation of the map belongs to another datum, so it cannot be requested
  // between these two references.
  EXPECT_EQ(Guarded([&] { AddTransformation(ofMap, old, ofMap[0], &byRequest); }), E_INVALIDARG);
  AddTransformation(ofMap, old, Transformation("1145"), &byRequest);
  const double inside = latitude(byRequest);
  // Of the map's two, the one that fits is used. The request in the other reference takes
  // precedence over it, hence the difference checked next.
  EXPECT_NEAR(latitude(byMap), 49.99917, 2e-5);
  EXPECT_GT(std::abs(inside - latitude(byMap)), 1e-6);
  EXPECT_NEAR(Projected(Projected({9, 50}, old, byRequest), byRequest, old).y, 50, 1e-7);
  EXPECT_EQ(latitude(WithTransformationsOf(byRequest, globe)), inside);

  const std::shared_ptr<const Projector> projector = Projector::Create(old, byRequest);
  // The vector has its full size before the threads start, so their references to its elements
  // stay valid. The threads share one projector but no shape.
  std::vector<Shape> points(4, PointShape({9, 50}));
  std::vector<std::thread> threads;
  for (Shape& point : points) threads.emplace_back([&] { EXPECT_TRUE(projector->Apply(&point)); });
  for (std::thread& thread : threads) thread.join();
  for (const Shape& point : points) EXPECT_EQ(point.VertexAt(0).y, inside);
}

TEST(Transformation, StepsMustFollowEachOther) {
  constexpr const char* kSteps = R"({"steps":[{"code":1672,"forward":true},{"code":1133,"forward":false}]})";
  const auto twoSteps = Transformation(kSteps);
  bool forward = true;
  // The steps lead from the datum of 28992 over WGS 84 to that of 23032. Asked for the other way
  // round they still join, but backwards.
  EXPECT_TRUE(Joins(twoSteps, Reference(23032), Reference(28992), &forward));
  EXPECT_FALSE(forward);
  String json;
  AppendTransformation(twoSteps, &json);
  EXPECT_EQ(json, kSteps);

  // An unknown code, steps without their objects, no steps at all, and a number where a truth
  // value belongs.
  for (const char* wrong : {"4326000", R"({"steps":[1672,1133]})", R"({"steps":[]})", R"({"code":1672,"forward":1})"}) {
    EXPECT_EQ(Guarded([&] { Transformation(wrong); }), E_INVALIDARG) << wrong;
  }
}

TEST(GridNotation, FindsTheMiddleOfTheSquare) {
  // The digits split evenly into east and north, and their count sets the size of the square. 12
  // and 67 name a square of 1 km, so its middle adds 500 m; five digits each name one of 1 m and
  // add 0.5.
  const std::tuple<const char*, int32_t, double, double> cases[] = {
      {"18S UJ 23487 06483", 32618, 323487.5, 4306483.5},
      {"4qfj1267", 32604, 612500, 2367500},
      {"56HLH3490052288", 32756, 334900.5, 6252288.5},
      {"ZAH0000", 32661, 2000500, 2000500},
  };
  for (const auto& [text, code, east, north] : cases) {
    const std::optional<Vertex> place = FromGridNotation(text, Reference(code));
    ASSERT_TRUE(place) << text;
    EXPECT_EQ(std::pair(place->x, place->y), std::pair(east, north)) << text;
  }
  // Zones end at 60, column A does not occur in zone 18, and an odd number of digits cannot be
  // halved.
  for (const char* text : {"", "123", "61SUJ", "18SAJ", "18SUJ123", "18SUJ12X4"}) {
    EXPECT_FALSE(FromGridNotation(text, Reference(4326))) << text;
  }
}

}  // namespace
}  // namespace kelvo::test
