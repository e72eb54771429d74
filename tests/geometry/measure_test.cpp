/*
 * Checks areas, lengths, centroids, places along a line and bearings against values that can be
 * worked out by hand. Measures count arcs as true arcs, and most work in the plane of the shape's
 * reference; AreaInSquareMetres also takes shapes in degrees or in a stretched projection.
 */
#include "geometry/measure.h"

#include <numbers>

#include "geometry/projection.h"
#include "geometry/shapes.h"

namespace kelvo::test {
namespace {

using std::numbers::pi;

TEST(Measure, AreasTakeOffHolesAndCountArcs) {
  const Shape holed = Polygon("[[[0,0],[0,4],[4,4],[4,0],[0,0]],[[0,0],[0,2],[2,2],[2,0],[0,0]]]");
  EXPECT_EQ(Area(holed), 12);
  // The square weighs 16 at x = 2 and the hole takes away 4 at x = 1: (32 - 4) / 12 = 7/3.
  EXPECT_NEAR(Centroid(holed).x, 7.0 / 3, 1e-12);
  EXPECT_NEAR(Area(Circle()), 100 * pi, 1e-9);
  EXPECT_NEAR(Length(Circle()), 20 * pi, 1e-9);
  EXPECT_EQ(Area(Line("[[0,0],[1,0],[1,1],[0,0]]")), 0);
}

TEST(Measure, SquareMetresHoldInEveryReference) {
  Shape parcel = PolygonShape({500000, 5500000, 500100, 5500100, Reference(25832)});
  EXPECT_EQ(AreaInSquareMetres(parcel), 10000);
  for (const int32_t code : {4326, 3857}) {
    ASSERT_TRUE(Project(&parcel, Reference(code)));
    // On its central meridian the grid shrinks lengths by 0.9996, so 10000 square metres of the
    // grid are about 10008 on the globe. In the grid itself the plain area is the answer.
    EXPECT_NEAR(AreaInSquareMetres(parcel), 10000 / (0.9996 * 0.9996), 0.01) << code;
  }
}

TEST(Measure, TheInteriorPointLiesInsideWhereTheCentroidDoesNot) {
  const Shape horseshoe = Polygon("[[[0,0],[9,0],[9,9],[8,9],[8,1],[1,1],[1,9],[0,9],[0,0]]]");
  // The centroid falls into the opening, about 2.4 above the lower bar.
  EXPECT_GT(Distance(horseshoe, PointShape(Centroid(horseshoe))), 2);
  EXPECT_EQ(Distance(horseshoe, PointShape(InteriorPoint(horseshoe))), 0);
}

TEST(Measure, ALineGoesOnStraightBeyondItsEnds) {
  const Shape line = Line("[[0,0],[10,0],[11,1],[10,2]]", R"(,"arcs":[2])");
  // The arc is a half circle of radius 1 through [11,1], so the line is 10 + pi long. Three more
  // units lead on in the direction in which the arc ends, to [7,2].
  const std::tuple<double, double, double> cases[] = {{-2, -2, 0}, {4, 4, 0}, {10 + pi / 2, 11, 1}, {13 + pi, 7, 2}};
  for (const auto& [distance, x, y] : cases) {
    EXPECT_NEAR(PointAlong(line, distance, false).x, x, 1e-9) << distance;
    EXPECT_NEAR(PointAlong(line, distance, false).y, y, 1e-9) << distance;
  }
}

TEST(Measure, TheSideIsRightAlsoOffASharpCorner) {
  const Shape hairpin = Line("[[0,0],[10,0],[0,1]]");
  const Position near = Locate(hairpin, {4, -3});
  EXPECT_EQ(std::tuple(near.along, near.distance, near.rightSide), std::tuple(4.0, 3.0, true));
  EXPECT_FALSE(Locate(hairpin, {1, 0.1}).rightSide);
  // The nearest place is the corner, where the two segments disagree: this point is left of the
  // first and right of the second. What lies outside the bend counts as right, since the line
  // turns left.
  EXPECT_TRUE(Locate(hairpin, {12, 1}).rightSide);
  EXPECT_TRUE(Locate(hairpin, {12, -1}).rightSide);
}

TEST(Measure, Bearings) {
  // Bearings run clockwise from north and angles counterclockwise from east: 90 - 135 = -45, which
  // is 315 degrees.
  EXPECT_NEAR(BearingToAngle(135), 1.75 * pi, 1e-12);
  EXPECT_EQ(Guarded([] { BearingToAngle(INFINITY); }), E_INVALIDARG);
}

}  // namespace
}  // namespace kelvo::test
