// Searches and distances across references. The judge never projects an edge: it takes each point by itself.
#include <geodesic.h>
#include <proj.h>

#include <cmath>
#include <random>

#include "base/text.h"
#include "geometry/overlay.h"
#include "geometry/projection.h"
#include "geometry/shapes.h"
#include "support/seed.h"

namespace kelvo::test {
namespace {

// Where the random points of a search lie: a box in the units of the reference with that code.
struct Rows {
  int32_t code;
  Envelope box;
};
// The box of kFiji reaches over the 180th meridian, which crosses it near x = 818000.
const Rows kGermany{25832, {200e3, 5400e3, 800e3, 6000e3}}, kFiji{32760, {600e3, 7900e3, 1100e3, 8300e3}},
    kWorld{4326, {-180, -85, 180, 85}}, kArctic{4326, {-180, 70, 180, 90}};

// Counts the random points on which the search and the judge, who sees them in `seenIn`, disagree. He does not judge
// those so near the edge that he has no answer.
void ExpectToFind(const Shape& filter, SpatialRelation relation, const Rows& rows, ISpatialReference* seenIn,
                  const std::function<std::optional<bool>(Vertex)>& isInside) {
  Envelope extent = rows.box;
  extent.reference = Reference(rows.code);
  SpatialTest test(filter, relation, extent);
  std::mt19937 random(Seed(11));
  std::uniform_real_distribution<double> x(extent.xMin, extent.xMax), y(extent.yMin, extent.yMax);
  int found = 0, wrong = 0;
  for (int i = 0; i < 1500; ++i) {
    Shape point = PointShape({x(random), y(random)}, extent.reference);
    // A row counts as found only if it also meets the bounds of the test. Bounds drawn too small
    // would lose rows that Matches accepts.
    const bool matches = test.Matches(Stored(point)) && test.Bounds().Intersects(point.Bounds());
    found += matches;
    // Projects the point in place, so this has to come after the search has seen it in the
    // reference of the rows.
    const bool hasPlace = Project(&point, seenIn);
    // A point without a place in the judge's reference must not be found. Where he has no answer,
    // value_or takes over the result of the search, so it cannot count as wrong.
    wrong += matches != (hasPlace && isInside(point.VertexAt(0)).value_or(matches));
  }
  // A search that finds nothing could agree with the judge by chance of the extent, and would
  // prove little.
  EXPECT_GT(found, 0);
  EXPECT_EQ(wrong, 0) << "of " << found;
}

TEST(OtherReferences, ASearchFindsWhatLiesInTheShapeAsItWasDrawn) {
  // The width of the world in 3857, 2 pi times the radius of 6378137 metres.
  constexpr double kEquator = 40075016.68557849;
  // The third value is the distance after which x comes back to the same place, in the units of
  // the box, or 0 for a grid that does not go round the globe.
  const std::tuple<const char*, int32_t, double, Rows> cases[] = {
      {"6.6,50.1,11.4,52.9", 4326, 360, kGermany},
      {"-20,-10,40,52", 4326, 360, kGermany},
      {"-170,-80,9,80", 4326, 360, kGermany},
      {"-170,-80,170,80", 4326, 360, kGermany},
      {"-400,51,400,120", 4326, 360, kGermany},
      {"18000000,-4000000,23000000,4000000", 3857, kEquator, kWorld},
      {"-60000000,0,60000000,4000000", 3857, kEquator, kWorld},
      {"179,-18,181,-16", 4326, 360, kFiji},
      {"-2000000,8000000,3000000,9900000", 32760, 0, kWorld},
      {"-900000,-500000,700000,1200000", 3413, 0, kArctic},
      {"0,0,700000,1200000", 3413, 0, kArctic},
  };
  for (const auto& [text, code, turn, rows] : cases) {
    SCOPED_TRACE(text);
    const Shape box = ShapeOf(text, code);
    const Envelope bounds = box.Bounds();
    const auto isInside = [&, turn = turn](Vertex at) {
      // Shifts the point by whole turns to the first place at or east of the western edge. For the
      // box from 179 to 181, -179.5 becomes 180.5 and lies inside.
      if (turn > 0) at.x -= turn * std::floor((at.x - bounds.xMin) / turn);
      return bounds.Contains({at.x, at.y, at.x, at.y});
    };
    ExpectToFind(box, SpatialRelation::EnvelopeIntersects, rows, box.reference, isInside);
    // The same box as a polygon must find the same points: its edges are straight in its own
    // reference, and bent in that of the rows.
    ExpectToFind(PolygonShape(bounds), SpatialRelation::Contains, rows, box.reference, isInside);
  }
}

// One of each kind of projection, and some whose axes run south and west.
constexpr int32_t kGrids[] = {2048, 2056, 2154, 3035, 3139, 3295,  3338,  3376,  3377,  3388,  3394,
                              3395, 3413, 3993, 4087, 4526, 5041,  5513,  5514,  5880,  6201,  6244,
                              6933, 8044, 8857, 9311, 9895, 23700, 25832, 27200, 28992, 29701, 31300};

// Longitudes and latitudes in the area for which the grid is made.
std::vector<Vertex> PlacesIn(int32_t grid, std::mt19937* random) {
  PJ* const reference = proj_create(nullptr, Format("EPSG:%d", grid).c_str());
  Envelope area;
  proj_get_area_of_use(nullptr, reference, &area.xMin, &area.yMin, &area.xMax, &area.yMax, nullptr);
  proj_destroy(reference);
  // An area over the 180th meridian has its east below its west: from 170 to -170 becomes 170 to
  // 190, so that the interpolation does not go round the other way.
  if (area.xMax < area.xMin) area.xMax += 360;
  // Stays a tenth of the area away from its borders.
  std::uniform_real_distribution<double> share(0.1, 0.9);
  std::vector<Vertex> places;
  for (int i = 0; i < 20; ++i) {
    // The remainder brings longitudes back to between -180 and 180: 185 becomes -175.
    places.push_back({std::remainder(std::lerp(area.xMin, area.xMax, share(*random)), 360),
                      std::lerp(area.yMin, area.yMax, share(*random))});
  }
  return places;
}

TEST(OtherReferences, AWindowFindsWhatLiesInItFromAStreetToTheWorld) {
  constexpr double kEdge = 1e-4;
  std::mt19937 random(Seed(12));
  // Powers of ten for the width of a window in degrees, from about 0.005 to about 158.
  std::uniform_real_distribution<double> share(0, 1), magnitude(-2.3, 2.2);
  for (const int32_t grid : kGrids) {
    const std::vector<Vertex> places = PlacesIn(grid, &random);
    std::vector<String> rows;
    for (const Vertex& place : places) {
      Shape row = PointShape(place, Reference(kWgs84));
      ASSERT_TRUE(Project(&row, Reference(grid))) << grid;
      rows.push_back(Stored(row));
    }
    for (size_t i = 0; i < 6; ++i) {
      const bool isMercator = i % 2 == 1;
      // Mercator stretches to infinity at the poles, so its windows end at 85 degrees.
      const double highest = isMercator ? 85 : 90, width = std::pow(10, magnitude(random)), height = width / 2;
      // Places the window at random, but so that place i lies in it.
      const double west = places[i].x - share(random) * width, south = places[i].y - share(random) * height;
      Envelope box{west, std::max(south, -highest), west + width, std::min(south + height, highest)};
      // The first two windows, one in each reference, show the whole world, and so does a window
      // that would reach over the 180th meridian, because the comparison with the box below knows
      // no turns.
      if (i < 2 || box.xMin < -180 || box.xMax > 180) box = {-180, -highest, 180, highest};
      box.reference = Reference(kWgs84);
      Shape window = EnvelopeShape(box);
      // Only the window is projected; the box stays in degrees for the judge. That works because
      // meridians and parallels are straight and upright in Mercator, so both have the same edges.
      if (isMercator) Project(&window, Reference(3857));
      SpatialTest test(window, SpatialRelation::Intersects, {.reference = Reference(grid)});
      for (size_t row = 0; row < rows.size(); ++row) {
        const auto& [x, y] = std::pair(places[row].x, places[row].y);
        const Envelope around{x - kEdge, y - kEdge, x + kEdge, y + kEdge};
        // Skips places within 0.0001 degrees of an edge, about 11 metres, where rounding in the
        // projection could decide.
        if (box.Intersects(around) && !box.Contains(around)) continue;
        const bool isFound = test.Matches(rows[row]) && test.Bounds().Intersects(StoredEnvelope(rows[row]));
        EXPECT_EQ(isFound, box.Contains(around)) << grid << ' ' << TextOf(window);
      }
    }
  }
}

TEST(OtherReferences, DistancesAreThoseOnTheGlobe) {
  geod_geodesic earth;
  geod_init(&earth, 6378137, 1 / 298.257223563);
  // Each is a piece of a parallel; a point where it has no length.
  const std::tuple<double, double, double, int32_t, double, Rows> cases[] = {
      {9, 9, 52, 25832, 250e3, kGermany},  {9, 9, 52, 25832, 6000e3, kWorld},  {9, 9, 10, 3857, 15000e3, kWorld},
      {179, 179, -17, 3857, 200e3, kFiji}, {30, 30, 85, 4326, 900e3, kArctic}, {-40, 60, 40, 4326, 2500e3, kWorld},
  };
  for (const auto& [west, east, latitude, code, metres, rows] : cases) {
    SCOPED_TRACE(metres);
    Shape shape = PointShape({west, latitude}, Reference(kWgs84));
    if (east > west) {
      shape.type = GeometryType::Polyline;
      shape.AddVertex({east, latitude});
    }
    ASSERT_TRUE(Project(&shape, Reference(code)));
    const auto isNear = [&, west = west, east = east, latitude = latitude,
                         metres = metres](Vertex at) -> std::optional<bool> {
      double distance = 0;
      // Clamping the longitude gives the nearest place on the piece of parallel: a point between
      // its ends is measured along its own meridian, others to the nearer end.
      geod_inverse(&earth, latitude, std::clamp(at.x, west, east), at.y, at.x, &distance, nullptr, nullptr);
      // The ends of a long line are round with fewer chords.
      const double strays = east > west ? 4e-4 : 1e-5;
      // The margin is relative to the distance: 1e-5 of 250 kilometres is 2.5 metres, and 4e-4 of
      // 2500 kilometres is one kilometre. Within it there is no answer.
      return std::abs(distance / metres - 1) < strays ? std::nullopt : std::optional(distance < metres);
    };
    ExpectToFind(Buffer(shape, metres), SpatialRelation::Intersects, rows, Reference(kWgs84), isNear);
  }
}

TEST(OtherReferences, AFilterRoundAPoleFindsOnlyWhatReachesIt) {
  // The North Pole is the origin of 3413, so it lies inside this box, whose farthest corner is
  // 1500 kilometres away.
  const Shape filter = ShapeOf("-900000,-500000,700000,1200000", 3413);
  const auto matches = [&](SpatialRelation relation, double south, double north) {
    // The row is a band round the whole globe between two latitudes. Within asks whether the
    // filter lies in the row, so the band from 60 to 90 holds it, and the band up to 85 meets it
    // but lacks the pole.
    return SpatialTest(filter, relation, {.reference = Reference(kWgs84)})
        .Matches(Stored(PolygonShape({-180, south, 180, north, Reference(kWgs84)})));
  };
  EXPECT_FALSE(matches(SpatialRelation::Intersects, -90, -60));
  EXPECT_FALSE(matches(SpatialRelation::Within, -90, -60));
  EXPECT_FALSE(matches(SpatialRelation::Intersects, -90, 70));
  EXPECT_TRUE(matches(SpatialRelation::Intersects, -90, 85));
  EXPECT_FALSE(matches(SpatialRelation::Within, -90, 85));
  EXPECT_TRUE(matches(SpatialRelation::Within, 60, 90));
}

TEST(OtherReferences, WhatReachesOverTheEdgeOfTheWorldLiesWithinItself) {
  for (const int32_t code : {kWgs84, 3857}) {
    Shape islands = ShapeOf(Json("MultiPolygon",
                                 "[[[[179,-17],[180,-17],[180,-16],[179,-17]]],"
                                 "[[[-180,-17],[-179,-16],[-180,-16],[-180,-17]]]]"),
                            kWgs84);
    // The row is stored in degrees before the filter is projected, so in the second round the two
    // differ in reference though not in place.
    const String stored = Stored(islands);
    Project(&islands, Reference(code));
    EXPECT_TRUE(SpatialTest(islands, SpatialRelation::Within, {.reference = Reference(kWgs84)}).Matches(stored));
  }
}

TEST(OtherReferences, WhatLiesOnTheEdgeOfTheWorldIsInsideWhatReachesOverIt) {
  const String fiji = Json("MultiPolygon",
                           "[[[[177,-19],[180,-19],[180,-16],[177,-16],[177,-19]]],"
                           "[[[-180,-19],[-178,-19],[-178,-16],[-180,-16],[-180,-19]]]]");
  // Filters made of all places within that many metres of a point. Around [0,89.5] with 300
  // kilometres the pole is included, which is some 56 kilometres away.
  const auto around = [](const char* place, double metres) { return Buffer(ShapeOf(place, kWgs84), metres); };
  Shape island = ShapeOf("1800000,3800000,2200000,4200000", 3460), window = ShapeOf("170,-30,190,10", kWgs84);
  // 180 and -180 are the same meridian, and at latitude 90 all longitudes are the same point. A
  // row must be found whichever way it is written, and whichever reference the filter comes in.
  const std::tuple<Shape, std::vector<String>> cases[] = {
      {window, {fiji, "180,-17", "-180,-17"}},
      {PolygonShape(window.Bounds()), {fiji, "180,-17", "-180,-17"}},
      {ShapeOf("19000000,-4000000,21000000,4000000", 3857), {fiji, "180,-17", "-180,-17"}},
      {island, {"180,-17", "-180,-17"}},
      {around("179.9,-17", 900e3), {fiji, "180,-17", "-180,-17"}},
      {around("0,89.5", 300e3), {"0,90", "-120,90", "180,90", "180,89.9"}},
      {ShapeOf("-900000,-900000,900000,900000", 3413), {"0,90", "180,90", "-180,89"}},
      {ShapeOf("-180,-90,180,90", kWgs84), {fiji, "180,-17", "0,90", "0,-90"}},
  };
  for (const auto& [filter, rows] : cases) {
    // Contains is the stricter one: a row that touches the 180th meridian must count as inside,
    // although that is the edge of the degrees it is stored in.
    for (const SpatialRelation relation : {SpatialRelation::Contains, SpatialRelation::Intersects}) {
      SpatialTest test(filter, relation, {.reference = Reference(kWgs84)});
      for (const String& row : rows) {
        EXPECT_TRUE(test.Matches(Stored(ShapeOf(row)))) << TextOf(filter) << TypeText(relation) << row;
        // The bounds have to take in both ends of the longitudes, or a search that goes by them
        // first would drop the row.
        EXPECT_TRUE(test.Bounds().Intersects(ShapeOf(row).Bounds())) << TextOf(filter) << row;
      }
    }
  }
}

}  // namespace
}  // namespace kelvo::test
