/*
 * Checks the least squares adjustment of parcels: the analysis, the results it leaves and their
 * application to the land. Block writes one noisy network twice, as features in a Cadastre and as
 * text for a separate Python solver, so that both work on the same numbers in the same order. The
 * parameterised test reads the solver's output in that order and compares points and residuals.
 * The other tests use networks whose outcome can be worked out by hand.
 */
#include <numbers>
#include <sstream>

#include "base/text.h"
#include "geometry/linework.h"
#include "geometry/measure.h"
#include "geometry/projection.h"
#include "support/cadastre.h"
#include "support/gdal.h"
#include "support/paths.h"
#include "support/seed.h"

namespace kelvo::test {
namespace {

using namespace parcels;
using ::testing::ElementsAre;
using ::testing::HasSubstr;
using ::testing::IsEmpty;
using ::testing::SizeIs;

// Points along each edge of the block: 16 points, 24 sides between them.
constexpr int kSide = 4;

// A block of 3 x 3 parcels, drawn up to half a metre off and measured with small errors, as a fabric and as the input
// of adjust.py.
class Block {
 public:
  // The order of the steps matters. InPlane needs m_middle, Measure needs both ends in m_drawn and
  // m_truth, and the points have to stand before the measurements in input.
  Block(const Ground& ground, bool isWeighted) : land(ground) {
    std::vector<Vertex> truth;
    Envelope bounds;
    for (int i = 0; i < kSide * kSide; ++i) {
      truth.push_back({40.0 * (i % kSide) + Noise(9), 30.0 * (i / kSide) + Noise(9)});
      const double off = IsFixed(i) ? 0 : 0.5;
      m_drawn.push_back({truth.back().x + Noise(off), truth.back().y + Noise(off)});
      bounds.Include(m_drawn.back().x, m_drawn.back().y);
    }
    m_middle = ground.At(bounds.Center().x, bounds.Center().y);
    for (int i = 0; i < kSide * kSide; ++i) {
      const bool isSurveyed = i == 6;
      land.Add("land_points", Point(m_drawn[i].x, m_drawn[i].y),
               {{"IsFixed", IsFixed(i) ? 1 : 0}, {"XYAccuracy", isSurveyed ? Variant(0.02) : Variant::Null()}});
      const Vertex place = InPlane(ground.At(m_drawn[i].x, m_drawn[i].y));
      // The last number is the accuracy: 0 holds a fixed point, 0.02 repeats the XYAccuracy of
      // point 6, and 100 leaves a point all but free. Without weights even the fixed points get
      // 100.
      input += Format("point %.9f %.9f %g\n", place.x, place.y,
                      !isWeighted  ? 100
                      : IsFixed(i) ? 0
                      : isSurveyed ? 0.02
                                   : 100);
      m_truth.push_back(InPlane(ground.At(truth[i].x, truth[i].y)));
    }
    for (int i = 0; i < kSide * kSide; ++i) {
      if (i % kSide > 0) Measure("tax_lines", i, i - 1);
      if (i >= kSide) Measure("tax_lines", i, i - kSide);
    }
    // With the 24 sides this diagonal makes the 25 lines that the test expects.
    Measure("land_connections", 0, 10);
    land.Edit(Build, nullptr, land.record);
  }

  // In metres.
  Vertex InPlane(const Vertex& place) const {
    // Metres and feet need only a shift to m_middle and a change of unit. Degrees have to be
    // projected, since they are not equally long in both directions.
    if (land.ground.code != kWgs84) {
      return {(place.x - m_middle.x) / land.ground.unitsOfMetre, (place.y - m_middle.y) / land.ground.unitsOfMetre};
    }
    Shape point = PointShape(place, Reference(kWgs84));
    Project(&point, LocalReference(m_middle.x, m_middle.y));
    return point.VertexAt(0);
  }

  double UnitsOfDistance() const { return land.ground.code == kWgs84 ? 1 : land.ground.unitsOfMetre; }

  Cadastre land;
  String input;

 private:
  static bool IsFixed(int point) { return point == 0 || point == kSide * kSide - 1; }
  double Noise(double most) { return std::uniform_real_distribution(-most, most)(m_random); }

  void Measure(std::string_view table, int from, int to) {
    const double dx = m_truth[to].x - m_truth[from].x, dy = m_truth[to].y - m_truth[from].y;
    // The angle runs clockwise from north because atan2 gets dx first: dx = 40, dy = 0 gives 90.
    // Adding 360 before fmod brings negative angles into the range from 0 to 360; the noise comes
    // afterwards and may step just outside it.
    const double direction = std::fmod(std::atan2(dx, dy) * 180 / std::numbers::pi + 360, 360) + Noise(0.005);
    const double distance = std::hypot(dx, dy) + Noise(0.03);
    // Where the accuracies stay null, the solver is told 30 seconds and 0.05 m. The results can
    // agree only if the analysis assumes the same for a null.
    const bool isPrecise = from % 3 == 0;
    land.Add(table, Line({m_drawn[from], m_drawn[to]}),
             {{"Direction", direction},
              {"Distance", distance * UnitsOfDistance()},
              {"DirectionAccuracy", isPrecise ? Variant(9.0) : Variant::Null()},
              {"DistanceAccuracy", isPrecise ? Variant(0.02) : Variant::Null()}});
    input += Format("direction %d %d %.12f %.12f\ndistance %d %d %.9f %g\n", from, to, direction,
                    (isPrecise ? 9 : 30) / 3600.0, from, to, distance, isPrecise ? 0.02 : 0.05);
  }

  std::mt19937 m_random{Seed(11)};
  std::vector<Vertex> m_drawn, m_truth;
  Vertex m_middle;
};

class LeastSquares : public ::testing::TestWithParam<std::tuple<Ground, int32_t>> {};
INSTANTIATE_TEST_SUITE_P(
    , LeastSquares,
    ::testing::Values(std::tuple(kMetres, kFreeAdjustment), std::tuple(kMetres, kWeightedAdjustment),
                      std::tuple(kFeet, kWeightedAdjustment), std::tuple(kDegrees, kWeightedAdjustment)),
    [](const auto& info) { return Format("%s%d", std::get<0>(info.param).name, std::get<1>(info.param)); });

TEST_P(LeastSquares, AgreesWithAnotherSolverToATenthOfAMillimetre) {
  const auto& [ground, type] = GetParam();
  Block block(ground, type == kWeightedAdjustment);
  Cadastre& land = block.land;
  const auto before = land.Everything();
  // The second analysis has to replace the results of the first, or the counts of points and lines
  // below would double.
  for (int twice = 0; twice < 2; ++twice) land.Edit(AnalyzeByLeastSquares, {}, type, 1e-5);
  EXPECT_EQ(land.Everything(), before);
  EXPECT_THAT(land.Find("land_adjustment_vectors", ""), SizeIs(type == kFreeAdjustment ? 0 : kSide * kSide - 2));

  WriteWholeFile(land.Folder() / "input", block.input);
  const ToolResult solver = RunTool(
      {"/usr/bin/python3", testing_paths::SourceFolder() / "tests/networks/adjust.py", land.Folder() / "input"});
  ASSERT_EQ(solver.errors, "");
  std::istringstream numbers(solver.output);
  // Each call takes one number, because a new istream_iterator reads as it is made. The reads must
  // follow the solver's order: x and y of each point, then direction and distance of each line.
  // Braces evaluate x before y.
  const auto next = [&] { return *std::istream_iterator<double>(numbers); };
  std::vector<Vertex> expected;
  for (const ParcelReference& point : land.Find("land_points")) {
    expected.push_back({next(), next()});
    const auto adjusted = ShapesIn(land.Open("land_adjustment_points"), Format("PointId = '%s'", point.id));
    ASSERT_THAT(adjusted, SizeIs(1));
    EXPECT_LT(Distance(block.InPlane(adjusted[0].VertexAt(0)), expected.back()), 1e-4);
  }
  const auto lines = Rows(land.Open("land_adjustment_lines"), "DirectionResidual, DistanceResidual");
  ASSERT_THAT(lines, SizeIs(25));
  for (const String& line : lines) {
    EXPECT_NEAR(std::stod(Split(line, "|")[0]), next() * 3600, 0.05);
    EXPECT_NEAR(std::stod(Split(line, "|")[1]), next() * block.UnitsOfDistance(), 1e-4);
  }
  if (type == kFreeAdjustment) return;

  land.Edit(ApplyLeastSquares, 0, true);
  const std::vector<Shape> points = ShapesIn(land.Open("land_points"));
  for (size_t i = 0; i < points.size(); ++i)
    EXPECT_LT(Distance(block.InPlane(points[i].VertexAt(0)), expected[i]), 1e-4);
  EXPECT_THAT(land.Find("land_adjustment_vectors", ""), IsEmpty());
  EXPECT_THAT(land.Errors(), IsEmpty());
}

TEST(Adjustment, AFreeNetworkPointsAtTheBadMeasurement) {
  Block block(kMetres, false);
  Cadastre& land = block.land;
  const ParcelReference bad = land.Find("tax_lines")[8];
  // Each end is drawn at most 0.5 m off in x and in y, so the drawn length errs by at most about
  // 1.4 m. The new distance stays more than 0.5 m wrong, well beyond its accuracy of 0.2.
  land.Set(bad, {{"Distance", Length(land.ShapeOf(bad)) + 2}, {"DistanceAccuracy", 0.2}});
  land.Edit(AnalyzeByLeastSquares, {}, kFreeAdjustment, 0.001);
  EXPECT_THAT(Rows(land.Open("land_adjustment_lines"), "LineId", "IsOutlier = 1"), ElementsAre(GuidText(bad.id)));

  const Parcels one{land.Find("tax").front(), land.Find("land_connections").front()};
  land.Edit(AnalyzeByLeastSquares, one, kFreeAdjustment, 0.001);
  EXPECT_THAT(land.Find("land_adjustment_lines", ""), SizeIs(5));

  // Nothing ties this line to the block. The analysis that fails over it must leave the five rows
  // of the one before.
  const ParcelReference loose = land.Add("tax_lines", Line({{500, 0}, {510, 0}}), {{"Distance", 10}});
  EXPECT_THAT(Explain(land.Attempt(AnalyzeByLeastSquares, {}, kFreeAdjustment, 0.001)), HasSubstr(GuidText(loose.id)));
  EXPECT_THAT(land.Find("land_adjustment_lines", ""), SizeIs(5));
}

TEST(Adjustment, ACornerThatStaysGetsNoVector) {
  Cadastre land;
  land.Add("land_points", Point(0, 0));
  land.Add("land_points", Point(100, 0));
  // The measurements agree exactly with the drawing, so neither end has a reason to move.
  land.Add("tax_lines", Line({{0, 0}, {100, 0}}), {{"Direction", 90}, {"Distance", 100}});
  land.Edit(AnalyzeByLeastSquares, {}, kWeightedAdjustment, 0.001);
  EXPECT_THAT(land.Find("land_adjustment_points", ""), SizeIs(2));
  EXPECT_THAT(land.Find("land_adjustment_vectors", ""), IsEmpty());
}

TEST(Adjustment, WhatLayOnALineLiesOnItAfterwards) {
  Cadastre land;
  const ParcelReference estate = land.Survey("tax", Corners(0, 0, 100, 40), Stated(4000));
  Shape bay = ShapeOf(Polygon({{{20, -10}, {60, -10}, {60, 0}, {40, 20}, {20, 0}}}));
  bay.arcs = {3};
  land.Edit(Clip, {.parents = {estate}, .record = land.record, .polygon = bay});
  // A chain of lines that end on each other, far beyond the point that moves.
  land.Survey("lots", {{80, 0}, {80, -200}, {300, -200}, {300, -100}, {90, 0}});
  land.Survey("lots", Corners(-300, -150, 80, -50));
  // It lies on the side x = 100, whose lower end moves, and must stay because it is fixed.
  const ParcelReference held = land.Add("land_points", Point(100, 10), {{"IsFixed", 1}});
  const auto push = [&](double x, double y, double dx, double dy) {
    return land.Add("land_adjustment_vectors", Line({{x, y}, {x + dx, y + dy}}),
                    {{"PointId", GuidText(land.At("land_points", x, y).id)}});
  };
  // With a tolerance of 0.05 the first two shifts are applied; the third, of 0.01, stays behind as
  // the one remaining vector.
  push(100, 0, 1, -2);
  push(20, 0, 0, 0.5);
  push(0, 40, 0.01, 0);
  const ParcelReference between = land.At("land_points", 60, 0);
  ASSERT_THAT(land.Errors(), IsEmpty());

  land.Edit(ApplyLeastSquares, 0.05, false);
  EXPECT_THAT(land.Errors(), IsEmpty());
  // (60, 0) is halfway between (20, 0) and (100, 0) and takes the mean of their shifts: x (0 + 1)
  // / 2 = 0.5, y (0.5 - 2) / 2 = -0.75.
  EXPECT_LT(Distance(land.ShapeOf(between).VertexAt(0), {60.5, -0.75}), 1e-5);
  EXPECT_EQ(Distance(land.ShapeOf(held).VertexAt(0), {100, 10}), 0);
  EXPECT_THAT(land.Find("land_adjustment_vectors", ""), SizeIs(1));
  double pieces = 0;
  for (const Shape& piece : ShapesIn(land.Open("tax"), "RetiredByRecord IS NULL")) pieces += Area(piece);
  EXPECT_NEAR(pieces, Area(land.ShapeOf(estate)), 0.01);
  // With corners now at (20, 0.5) and (101, -2), and (100, 10) held, the outline encloses about
  // 4059.75.
  EXPECT_GT(pieces, 4030);
  EXPECT_THAT(Rows(land.Open("tax"), "StatedArea, CalculatedArea", "object_id = 1"), ElementsAre("4000|4000"));

  const auto before = land.Everything();
  const ParcelReference across = push(100, 40, -150, -20);
  EXPECT_THAT(Explain(land.Attempt(ApplyLeastSquares, 0.05, true)), HasSubstr("cross itself"));
  land.Set(across, {{"shape", Line({{100, 41}, {100, 42}})}});
  EXPECT_THAT(Explain(land.Attempt(ApplyLeastSquares, 0.05, true)), HasSubstr("no longer"));
  EXPECT_EQ(land.Everything(), before);
}

}  // namespace
}  // namespace kelvo::test
