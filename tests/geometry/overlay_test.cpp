/*
 * Checks the operations that combine, cut, mend and widen shapes, mostly against results worked
 * out by hand from small whole coordinates. A test builds its shapes from literals, runs an
 * operation and compares the JSON text, the area or the number of pieces. Refused input shows as
 * an error code, which Guarded hands back for comparison. Some tests feed one operation's result
 * to the next, because coordinates rounded by the first must still be recognised by the second.
 */
#include "geometry/overlay.h"

#include <numbers>
#include <random>

#include "geometry/areas.h"
#include "geometry/measure.h"
#include "geometry/projection.h"
#include "geometry/shapes.h"
#include "support/seed.h"

namespace kelvo::test {
namespace {

using std::numbers::pi;

TEST(Overlay, IntersectsInTheDimensionAskedFor) {
  const Shape square = Box(0, 0, 10, 10), line = Line("[[-5,5,0,0],[15,5,20,100]]");
  // The new ends take z and m by their place on the line. x = 0 is a quarter of the way from -5 to
  // 15, so z is 20 / 4 = 5 and m is 100 / 4 = 25.
  EXPECT_EQ(TextOf(Intersect(line, square, kLineDimension)), Json("LineString", "[[0,5,5,25],[10,5,15,75]]"));
  EXPECT_EQ(TextOf(Intersect(square, line, kPointDimension)), Json("MultiPoint", "[[0,5],[10,5]]"));
  EXPECT_EQ(Area(Intersect(square, Box(5, 5, 20, 20), kAreaDimension)), 25);
  // The boxes share an edge but no area.
  EXPECT_TRUE(Intersect(square, Box(10, 0, 20, 5), kAreaDimension).IsEmpty());

  // Two different references are refused, while a shape without one goes along with the other,
  // whose reference the result bears.
  Shape elsewhere = square, here = square;
  elsewhere.reference = Reference(4326);
  here.reference = Reference(25832);
  EXPECT_EQ(Guarded([&] { Intersect(here, elsewhere, kAreaDimension); }), E_INVALIDARG);
  EXPECT_EQ(Intersect(square, here, kAreaDimension).reference.Get(), here.reference.Get());
  EXPECT_EQ(Guarded([&] { Intersect(square, Box(0, 0, 1e300, 1), kAreaDimension); }), E_INVALIDARG);
}

TEST(Overlay, AClippedLineIsFoundOnTheBoundaryAgain) {
  std::mt19937 random(Seed(7));
  std::uniform_real_distribution<double> jitter(0, 5);
  // Large uneven coordinates make the clipped ends miss the boundary by a rounding error, so exact
  // comparison would not find them there.
  const auto near = [&](double x, double y) { return Vertex{500000 + x + jitter(random), 5e6 + y + jitter(random)}; };
  for (int round = 0; round < 200; ++round) {
    Shape polygon = Polygon("[]"), line = Line("[]");
    for (const Vertex& corner : {near(0, 0), near(50, 0), near(50, 50), near(0, 50)}) polygon.AddVertex(corner);
    // The first corner is copied, since near would draw a new jitter and leave the ring open.
    polygon.AddVertex(polygon.VertexAt(0));
    for (const Vertex& end : {near(-20, 20), near(80, 30)}) line.AddVertex(end);
    const Shape clipped = Intersect(line, polygon, kLineDimension);
    EXPECT_EQ(Intersect(clipped, polygon, kPointDimension).VertexCount(), 2u);
    // The clipped line stops at the boundary instead of running past it, and still has to divide
    // the polygon.
    const CutPieces pieces = Cut(polygon, clipped).value();
    ASSERT_EQ(std::pair(pieces.left.size(), pieces.right.size()), std::pair(size_t{1}, size_t{1}));
    EXPECT_TRUE(PiecesOutside(pieces.left[0], std::array<const Shape*, 1>{&polygon}).empty());
  }
}

TEST(Overlay, UnitesAreasAndListsLines) {
  // The first two boxes merge to 3 by 2 and the third stays apart: 6 + 1 = 7 in two rings.
  Shape out = Union(std::vector{Box(0, 0, 2, 2), Box(1, 0, 3, 2), Box(9, 9, 10, 10)});
  EXPECT_EQ(std::pair(Area(out), out.OuterRingCount()), std::pair(7.0, size_t{2}));
  // Lines are not split where they cross at (1,1). The third is the first one reversed and is
  // dropped as a duplicate.
  out = Union(std::vector{Line("[[0,0],[2,2]]"), Line("[[0,2],[2,0]]"), Line("[[2,2],[0,0]]")});
  EXPECT_EQ(TextOf(out), Json("MultiLineString", "[[[0,0],[2,2]],[[0,2],[2,0]]]"));
  EXPECT_EQ(Guarded([] { Union(std::vector{Box(0, 0, 2, 2), Line("[[0,0],[2,2]]")}); }), E_INVALIDARG);
}

TEST(Overlay, ArcsComeBackAsArcs) {
  const Shape holed = Difference(Box(-20, -20, 20, 20), Circle());
  EXPECT_EQ(holed.VertexCount(), 10u);
  EXPECT_NEAR(Area(holed), 1600 - 100 * pi, 0.01);

  // The cutter runs upwards at x = 6, so the cap beyond it is the right piece. With radius 10 its
  // area is the sector, 100 acos(0.6), less the triangles, 6 * 8 = 48.
  const auto [left, right] = Cut(Circle(), Line("[[6,-20],[6,20]]")).value();
  ASSERT_EQ(right.size(), 1u);
  EXPECT_LE(right[0].VertexCount(), 6u);
  EXPECT_NEAR(Area(right[0]), 100 * std::acos(0.6) - 48, 0.01);
  EXPECT_NEAR(Area(left[0]) + Area(right[0]), 100 * pi, 0.01);
}

TEST(Cut, SortsThePiecesOfAPolygonBySide) {
  const Shape holed = Polygon("[[[0,0,1],[9,0,1],[9,9,1],[0,9,1],[0,0,1]],[[1,1,1],[1,2,1],[2,2,1],[1,1,1]]]");
  // The cutter goes up at x = 3 and down at x = 6, so both outer strips lie to its left: 27 - 0.5
  // for the hole, plus 27, is 53.5.
  const auto [left, right] = Cut(holed, Line("[[3,-1,50],[3,4,50],[3,10,50],[6,10,50],[6,-1,50]]")).value();
  ASSERT_EQ(std::pair(left.size(), right.size()), std::pair(size_t{2}, size_t{1}));
  EXPECT_EQ(Area(left[0]) + Area(left[1]), 53.5);
  // Heights come from the polygon, not from the cutter at 50.
  for (size_t i = 0; i < right[0].VertexCount(); ++i) EXPECT_EQ(right[0].VertexAt(i).z, 1);

  // In turn the cutters end inside, run along a side, pass by, and end in the hole. The last joins
  // the outer ring to the hole, but the polygon still hangs together round the other side.
  for (const char* miss : {"[[5,-1],[5,5]]", "[[0,-1],[0,10]]", "[[20,0],[20,9]]", "[[-1,1.5],[1.2,1.5]]"}) {
    EXPECT_FALSE(Cut(holed, Line(miss))) << miss;
  }
}

TEST(Cut, DividesALineWhereTheCutterMeetsIt) {
  const Shape line = Line("[[0,0,0],[10,0,10],[10,5,15],[0,5,25]]", R"(,"hasZ":false)");
  // The cutter meets the line twice. On the way back x = 4 is 6 tenths along from 15 to 25, which
  // gives 21.
  const auto [left, right] = Cut(line, Line("[[4,-1],[4,9]]")).value();
  ASSERT_EQ(std::pair(left.size(), right.size()), std::pair(size_t{2}, size_t{1}));
  EXPECT_EQ(TextOf(right[0]), Json("LineString", "[[4,0,4],[10,0,10],[10,5,15],[4,5,21]]", R"(,"hasZ":false)"));
  // This cutter touches the line at its two ends, which divides nothing.
  EXPECT_FALSE(Cut(line, Line("[[0,-1],[0,9]]")));

  const auto halves = Cut(Line("[[10,0],[0,10],[-10,0]]", R"(,"arcs":[1])"), Line("[[6,0],[6,20]]")).value();
  EXPECT_NEAR(Length(halves.right.at(0)), 10 * std::acos(0.6), 0.002);
}

TEST(Cut, WhatTheCutterLeavesWholeCanBeHadApart) {
  Shape islands = Box(0, 0, 9, 9), lines = Line("[[0,0],[9,0]]"), rest;
  for (const double x : {20.0, 40.0}) islands.AddPart(Box(x, 0, x + 9, 9));
  lines.AddPart(Line("[[0,5],[2,5]]"));
  for (const Shape& shape : {islands, lines}) {
    // Its end lies in the second island, which it does not divide.
    const auto [left, right] = Cut(shape, Line("[[5,-1],[5,10],[25,8]]"), &rest).value();
    EXPECT_EQ(std::pair(left.size(), right.size()), std::pair(size_t{1}, size_t{1}));
    EXPECT_EQ(rest.PartCount(), shape.PartCount() - 1);
  }
}

TEST(Cut, ACutterOfAnotherReferenceCutsWhereItRuns) {
  const Shape land = PolygonShape({500000, 5550000, 550000, 5650000, Reference(25832)});
  const auto [left, right] = Cut(land, ShapeOf(Json("LineString", "[[8.9,50.5],[9.9,50.5]]"), kWgs84)).value();
  ASSERT_EQ(left.size(), 1u);
  Shape border = Boundary(left[0]);
  Densify(&border, 5000, 0);
  ASSERT_TRUE(Project(&border, Reference(kWgs84)));
  int onParallel = 0;
  for (size_t i = 0; i < border.VertexCount(); ++i) {
    // The cut has to follow the parallel, which is bent in the grid. A straight cut there would
    // stray by some 60 m, about 5e-4 degrees, and so fall between the two limits.
    const double away = std::abs(border.VertexAt(i).y - 50.5);
    onParallel += away < 2e-8;
    EXPECT_TRUE(away < 2e-8 || away > 1e-3) << away;
  }
  EXPECT_GT(onParallel, 10);
}

TEST(Simplify, MendsWhatIsWrongAndLeavesTheRest) {
  const std::pair<Shape, String> cases[] = {
      {Polygon("[[[0.123456789,0],[0,9],[0,9],[9,0],[0.123456789,0]]]"),
       Json("Polygon", "[[[0.123456789,0],[9,0],[0,9],[0.123456789,0]]]")},
      {Polygon("[[[0,0],[1,1],[2,2],[0,0]]]"), Json("Polygon", "[]")},
      {Line("[[1,1],[1,1]]"), Json("LineString", "[]")},
      {Line("[[1,1,0],[1,1,0],[1,1,5]]"), Json("LineString", "[[1,1,0],[1,1,5]]")},
      {Circle(), TextOf(Circle())},
  };
  // The pair is copied, because Simplify changes the shape in place and the cases are const.
  for (auto [shape, json] : cases) {
    Simplify(&shape);
    EXPECT_EQ(TextOf(shape), json);
  }
  Shape bowTie = Polygon("[[[0,0],[2,2],[2,0],[0,2],[0,0]]]");
  Simplify(&bowTie);
  // The outline crosses itself at (1,1). Its triangles of area 1 run in opposite directions, so
  // they would cancel out if they were not turned alike.
  EXPECT_EQ(std::pair(Area(bowTie), bowTie.OuterRingCount()), std::pair(2.0, size_t{2}));
}

TEST(Overlay, PolygoniseMakesHolesOfIslands) {
  // The two lines overshoot their crossing at (0,0), and these loose ends must not disturb the
  // face of 81 - 1 = 80.
  const std::vector lines{Line("[[-1,0],[9,0],[9,9]]"), Line("[[9,9],[0,9],[0,-1]]"), Boundary(Box(1, 1, 2, 2))};
  const std::vector<Shape> faces = Polygonise(lines);
  ASSERT_EQ(faces.size(), 2u);
  EXPECT_EQ(std::max(Area(faces[0]), Area(faces[1])), 80);
}

TEST(Overlay, BuffersAreTrueMetresEverywhere) {
  // The places are far north, 111 m from the 180th meridian, where the buffer falls into two
  // parts, on a stretched map, and in a grid measured in feet.
  const std::pair<const char*, int32_t> places[] = {
      {"10,70", 4326}, {"179.999,0", 4326}, {"1000000,9000000", 3857}, {"1000000,200000", 2263}};
  for (const auto& [place, code] : places) {
    const Shape buffer = Buffer(ShapeOf(place, code), 1000);
    double area = 0;
    for (size_t ring = 0; ring < buffer.PartCount(); ++ring) area += AreaInSquareMetres(buffer.PolygonOf(ring));
    EXPECT_NEAR(area, pi * 1e6, 3000) << place;
    EXPECT_TRUE(Contains(buffer, ShapeOf(place, code).VertexAt(0))) << place;
  }
  // The pole is 11 km away, so 50 km reach across it to the far side, but not to 89 degrees south,
  // 111 km beyond the pole.
  const Shape cap = Buffer(ShapeOf("0,-89.9", 4326), 50000);
  EXPECT_TRUE(Contains(cap, {170, -89.9}));
  EXPECT_FALSE(Contains(cap, {170, -89}));
}

TEST(Overlay, DensifyAndGeneraliseKeepShapesWhole) {
  Shape line = Line("[[0,0,0],[9,0,3]]");
  Densify(&line, 4, 0);
  EXPECT_EQ(TextOf(line), Json("LineString", "[[0,0,0],[3,0,1],[6,0,2],[9,0,3]]"));
  Shape islands = Box(0, 0, 1, 1);
  islands.AddPart(Box(5, 5, 6, 6));
  // The tolerance exceeds both islands. One triangle is kept, so that the polygon does not vanish.
  Generalise(&islands, 10);
  EXPECT_EQ(TextOf(islands), Json("Polygon", "[[[0,0],[1,0],[1,1],[0,0]]]"));
}

TEST(SpatialTest, RelatesTheFilterToTheRow) {
  using enum SpatialRelation;
  const Shape triangle = Polygon("[[[0,0],[10,0],[0,10],[0,0]]]");
  // The filter comes first: Contains asks whether it holds the row, Within whether the row holds
  // it. Boxes without width or height have to act as lines or points, and (4.5,1) lies in the
  // notch of the bow tie, inside its envelope but outside its area.
  const std::tuple<Shape, SpatialRelation, Shape, bool> cases[] = {
      {triangle, Intersects, ShapeOf("9,9"), false},
      {triangle, EnvelopeIntersects, ShapeOf("9,9"), true},
      {triangle, Contains, Box(1, 1, 2, 2), true},
      {triangle, Within, Box(1, 1, 2, 2), false},
      {triangle, Within, Box(0, 0, 10, 10), true},
      {triangle, Touches, Box(5, 5, 9, 9), true},
      {triangle, Crosses, Line("[[1,1],[9,9]]"), true},
      {triangle, Overlaps, Polygon("[[[1,1],[9,9],[9,1],[1,9],[1,1]]]"), true},
      {triangle, Intersects, Line("[]"), false},
      {ShapeOf("6,6,9,9"), Intersects, triangle, false},
      {ShapeOf("1,1,1,1"), Intersects, triangle, true},
      {ShapeOf("1,-5,1,5"), Intersects, triangle, true},
      {ShapeOf("6,7"), Intersects, Circle(), true},
      {Polygon("[[[0,0],[9,9],[9,0],[0,9],[0,0]]]"), Intersects, ShapeOf("4.5,1"), false},
  };
  for (const auto& [filter, relation, row, expected] : cases) {
    EXPECT_EQ(SpatialTest(filter, relation).Matches(Stored(row)), expected)
        << TextOf(filter) << TypeText(relation) << TextOf(row);
  }
  EXPECT_EQ(Guarded([&] { SpatialTest(triangle, Intersects).Matches(Stored(triangle).substr(0, 60)); }),
            E_INVALID_GEOMETRY);
}

TEST(Overlay, GivesUpOnACrowdOfEdgesAndGoesOn) {
  // The box of each long tooth overlaps those of all others: minutes of work.
  Shape comb{.type = GeometryType::Polygon};
  for (int i = 0; i < 300'000; ++i) comb.AddVertex({i * 0.01 + i % 2 * 1e4, i % 2 * 1e4});
  comb.AddVertex({1e6, -5});
  comb.AddVertex({0, 0});
  EXPECT_EQ(Guarded([&] { Simplify(&comb); }), E_INVALIDARG);

  // Giving up must leave nothing behind that spoils the next call.
  Shape bowTie = Polygon("[[[0,0],[8,8],[8,0],[0,8],[0,0]]]");
  Simplify(&bowTie);
  EXPECT_EQ(Area(bowTie), 32);
}

TEST(Overlay, RefusesATangleBeforeItWorksOutTheCrossings) {
  // A star drawn in one stroke: each edge crosses nearly all others.
  Shape star{.type = GeometryType::Polygon};
  // 150 and 301 have no common divisor, so the stroke visits all 301 points, with 301 * 149 =
  // 44,849 crossings. The remainder makes the last vertex exactly the first.
  for (int i = 0; i <= 301; ++i)
    star.AddVertex({std::cos(i % 301 * 150 * 2 * pi / 301), std::sin(i % 301 * 150 * 2 * pi / 301)});
  EXPECT_THROW(SpatialTest(star, SpatialRelation::Intersects), HResultError);
  EXPECT_THROW(SpatialTest(Boundary(star), SpatialRelation::Crosses), HResultError);
  EXPECT_EQ(Guarded([&] { Buffer(star, 1); }), E_INVALIDARG);
  EXPECT_EQ(Guarded([&] { Cut(Box(0, 0, 1, 1), Boundary(star)); }), E_INVALIDARG);
  EXPECT_EQ(Guarded([&] { Simplify(&star); }), E_INVALIDARG);
}

}  // namespace
}  // namespace kelvo::test
