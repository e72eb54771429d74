// No land is lost and none is made: the geometry of divide, judged by sums and by the topology.

#include <numbers>

#include "geometry/measure.h"
#include "geometry/overlay.h"
#include "networks/parcel_division.h"
#include "registry.h"
#include "support/seed.h"

namespace kelvo::test {
namespace {

using namespace parcels;
using ::testing::DoubleNear;
using ::testing::IsEmpty;
using ::testing::Pointwise;

// Square metres, by the platform's own measure.
double Measured(Shape polygon, const Ground& ground) {
  // The shape comes in by value, so changing it here leaves the caller's piece alone. Both lengths
  // are in the reference's own units: unitsOfMetre turns 10 metres and a tenth of a millimetre
  // into feet or degrees.
  Densify(&polygon, 10 * ground.unitsOfMetre, 0.0001 * ground.unitsOfMetre);
  return AreaInSquareMetres(polygon);
}

// Radius 10 about the origin, above the x axis: the arc runs from (10, 0) through (0, 10) to (-10,
// 0). The area is 50 * pi, about 157.08, so two parts of 50 leave 57.08.
Shape HalfDisc() {
  Shape shape{.type = GeometryType::Polygon};
  shape.StartPart(PartKind::outerRing);
  shape.AddVertex({-10, 0});
  shape.AddVertex({10, 0});
  shape.AddArc({0, 10}, {-10, 0});
  return shape;
}

// Bearings here are radians counted anticlockwise from east, and pieces come in order from the
// chosen side. In the first row the line runs east and the left side is chosen, so the cut begins
// in the north: 100 from the upper arm, then the remaining 200.
TEST(Division, CutsAlongEdgesThroughCornersAndAcrossArcs) {
  using enum DivideMethod;
  constexpr double kPi = std::numbers::pi;
  const Shape ell = ShapeOf(Polygon({{{0, 0}, {20, 0}, {20, 10}, {10, 10}, {10, 20}, {0, 20}}}));
  // 900 less a hole of 36. Strips 10 wide that run north give 300, 264 and 300; halving it at y =
  // 15 would run through the hole.
  const Shape ring = ShapeOf(Polygon({Corners(0, 0, 30, 30), Corners(12, 12, 18, 18)}));
  // "A hair beside it" would give 200.004 and 99.996 if cut at 10.0004, outside the tolerance of
  // 0.003, so the row holds only when the cut lies on the edge itself. "Past the inner corner"
  // reaches 200 at x + y = 20, a line that touches the corner (10, 10) between its ends and so has
  // no single stretch.
  const struct {
    const char* name;
    Shape polygon;
    DivideValues values;
    std::vector<double> areas;  // none: no line crosses in one stretch
  } kCases[] = {
      {"along the inner edge", ell, {EqualWidth, 1, 10, 0, true}, {100, 200}},
      {"a hair beside it", ell, {EqualWidth, 1, 10.0004, 0, false}, {200, 100}},
      {"from corner to corner", ShapeOf(Box(0, 0, 10, 10)), {ProportionalArea, 2, 0, kPi / 4, true}, {50, 50}},
      {"into the inner corner", ell, {ProportionalArea, 2, 0, 5 * kPi / 4, true}, {150, 150}},
      {"past the inner corner", ell, {EqualArea, 1, 200, 3 * kPi / 4, true}, {}},
      {"beside a hole", ring, {EqualWidth, 2, 10, kPi / 2, true}, {300, 264, 300}},
      {"through a hole", ring, {ProportionalArea, 2, 0, 0, true}, {}},
      {"an arc", HalfDisc(), {EqualArea, 2, 50, 1, false}, {50, 50, 50 * kPi - 100}},
  };
  for (const auto& row : kCases) {
    SCOPED_TRACE(row.name);
    const std::optional<Division> division = ComputeDivideLines(kMetres.Place(row.polygon), row.values);
    EXPECT_EQ(division.has_value(), !row.areas.empty());
    std::vector<double> areas;
    // A refusal becomes a division without pieces, so the areas stay empty like the row's own
    // list.
    for (const Shape& piece : division.value_or(Division()).pieces) {
      areas.push_back(Area(piece));
      EXPECT_EQ(piece.HasArcs(), row.polygon.HasArcs());
    }
    EXPECT_THAT(areas, Pointwise(DoubleNear(0.003), row.areas));
  }
}

// Over two kilometres what is straight in degrees strays by a hand from the straight line on the ground.
TEST(Division, LargeParcelsInDegreesGetTheirAreas) {
  const Shape estate = kDegrees.Place(ShapeOf(Polygon({{{0, 0}, {3000, 200}, {2800, 2100}, {100, 1900}}})));
  const Division division = ComputeDivideLines(estate, {DivideMethod::EqualArea, 3, 800'000, 0.2, true}).value();
  // Three parts and the rest of some 5,425,000 square metres. The loop indexes the pieces, so a
  // wrong count has to stop the test here.
  ASSERT_EQ(division.pieces.size(), 4u);
  for (size_t i = 0; i < 3; ++i) EXPECT_NEAR(Measured(division.pieces[i], kDegrees), 800'000, 1);
}

class RandomDivides : public ::testing::TestWithParam<Ground> {
 protected:
  // Slanting, concave and with an island; the neighbours of a cut get no vertex there.
  RandomDivides() {
    land.Survey("tax", {{0, 0}, {130, 11}, {121, 93}, {70, 55}, {8, 104}});
    land.Survey("tax", {{8, 104}, {70, 55}, {121, 93}, {140, 190}, {-15, 170}});
    land.Survey("lots", {{200, 0}, {330, 17}, {310, 120}, {190, 95}});
    // The lot loses the island's ground because the island becomes a lot of its own below;
    // otherwise the two would overlap.
    Shape holed = land.ShapeOf(land.Find("lots").front());
    const Vertices island = {{240, 40}, {244, 58}, {262, 55}, {259, 43}};
    holed = Difference(holed, ground.Place(test::ShapeOf(Polygon({island}))));
    land.Set(land.Find("lots").front(), {{"shape", AsValue(holed)}});
    land.Survey("lots", island);
  }

  double Sum(const char* type) {
    double sum = 0;
    // Retired parents keep their rows, and counting them would add the same land twice.
    for (const Shape& parcel : ShapesIn(land.Edited(type), Registry::kCurrent)) sum += Measured(parcel, ground);
    return sum;
  }

  double Between(double low, double high) { return std::uniform_real_distribution(low, high)(random); }

  // False when it was refused: for a line that does not cross in one stretch, or because the parcel is a crumb.
  bool DivideAny(const char* type) {
    const Parcels parcels = land.ParcelsNow(type);
    const size_t chosen = random() % parcels.size();
    const double area = Measured(ShapesIn(land.Edited(type), Registry::kCurrent)[chosen], ground);
    const int count = 2 + random() % 3;
    const double unit = ground.code == kFeet.code ? 0.3048 : 1;
    // `size` is what the request sends, in feet on kFeet; `part` is the expected area in square
    // metres, 0 where it is not checked. EqualArea divides by count + 0.5 to leave half a part
    // over: 1000 with a count of 2 asks for 400 twice and leaves 200.
    const struct {
      const char* option;
      double size, part;
    } methods[] = {{"ProportionalArea", 0, area / count},
                   {"EqualArea", area / (count + 0.5) / unit / unit, area / (count + 0.5)},
                   {"EqualWidth", Between(0.05, 0.2) * std::sqrt(area) / unit, 0}};
    const auto& method = methods[random() % std::size(methods)];
    const double bearing = Between(-360, 720);
    const auto flag = [&] { return random() % 2 ? "true" : "false"; };
    const char *left = flag(), *split = flag();
    const String members = land.Dividing(
        parcels[chosen], method.option, count, method.size,
        Format(R"("divideLineBearing": %f, "divideLeftSide": %s, "divideAssociatedLines": %s)", bearing, left, split));
    const Answer answer = land.Try("divide", members);
    if (answer.Error().ends_with("in one stretch.") || (area < 0.1 && answer.Error() != "absent")) return false;
    EXPECT_EQ(answer.At("success"), "true") << members << answer.body;
    const std::vector<Shape> after = ShapesIn(land.Edited(type), Registry::kCurrent);
    // The parent is no longer current and new pieces come last, so they begin at parcels.size() -
    // 1. The final piece may be a remainder and is skipped: of two parcels, one cut in three, four
    // rows stand, and rows 1 and 2 are checked. The tolerance is half a millimetre along the
    // outline.
    for (size_t i = parcels.size() - 1; method.part > 0 && i + 1 < after.size(); ++i)
      EXPECT_NEAR(Measured(after[i], ground), method.part, 0.0005 * Length(after[i]) / ground.unitsOfMetre) << members;
    return true;
  }

  // The newest two are neighbours.
  void MergeNewest(const char* type) {
    const Parcels parcels = land.ParcelsNow(type);
    land.Do("merge", Format(R"("parentParcels": %s, "targetParcelType": "%s")",
                            land.List({parcels.end() - 2, parcels.end()}), land.Layer(type)));
  }

  // Declared first because land and random are initialised from it.
  const Ground& ground = GetParam();
  Registry land{ground};
  std::mt19937 random{Seed(ground.code)};
};

TEST_P(RandomDivides, KeepTheLandAndTheTopology) {
  ASSERT_THAT(land.ErrorsNow(), IsEmpty());
  for (const char* type : {"tax", "lots"}) {
    const double before = Sum(type);
    int divided = 0;
    for (int tries = 0; divided < 10 && tries < 60; ++tries) {
      // Only successes count, so a merge follows the third, sixth and ninth, and later divides can
      // meet merged land.
      if (DivideAny(type) && ++divided % 3 == 0) MergeNewest(type);
    }
    EXPECT_EQ(divided, 10);
    EXPECT_NEAR(Sum(type), before, 0.1);
  }
  EXPECT_THAT(land.ErrorsNow(), IsEmpty());
  for (const Shape& point : ShapesIn(land.Edited("land_points"))) {
    const Vertex place = point.VertexAt(0);
    if (ground.slope == 0) continue;
    EXPECT_NEAR(place.z, ground.At(place.x - ground.corner.x, 0).z, 0.001);
  }
}

INSTANTIATE_TEST_SUITE_P(, RandomDivides, ::testing::Values(kMetres, kFeet, kDegrees, kHillside),
                         [](const auto& info) { return info.param.name; });

}  // namespace
}  // namespace kelvo::test
