/*
 * Checks that validating a topology finds the errors its rules call for, clears the dirty areas it
 * has worked through, and keeps error rows steady over repeats and versions. A Town is a
 * geodatabase with five tables and one topology; the tests add shapes, validate and compare errors
 * as texts. Small planted faults have answers worked out by hand, while larger cases are held
 * against a second way to the result: a fresh town validated at once, or counted squares. Row ids
 * follow the order of insertion, and the expected texts rely on that.
 */
#include "../geodatabase/version_helpers.h"
#include "base/text.h"
#include "geometry/measure.h"
#include "geometry/overlay.h"
#include "geometry/projection.h"
#include "support/land.h"
#include "support/seed.h"

namespace kelvo::test {
namespace {

using ::testing::ElementsAre;
using ::testing::IsEmpty;
using ::testing::SizeIs;

// Within the tolerance, and beyond it.
constexpr double kHair = 0.0008, kFault = 0.004;

// In the order of the rule kinds, so that the first digit of an error text, 1 to 9, is also the
// place of its rule in this list.
constexpr std::string_view kNineRules = R"(
    {"rule": "NoOverlap", "table": "lots"}, {"rule": "NoGaps", "table": "lots"},
    {"rule": "NoOverlapWith", "table": "lots", "other": "ponds"}, {"rule": "CoveredBy", "table": "lots", "other": "zones"},
    {"rule": "BoundaryCoveredBy", "table": "lots", "other": "lines"}, {"rule": "NoDangles", "table": "lines"},
    {"rule": "NoCrossing", "table": "lines"}, {"rule": "EndsCoveredBy", "table": "lines", "other": "posts"},
    {"rule": "OnEndsOf", "table": "posts", "other": "lines"})";

// The base builds the geodatabase before the topology member is opened from it. The rules are
// pasted as they are into a JSON list, so several of them need their own commas.
struct Town : PlannedGeodatabase {
  explicit Town(std::string_view rules, int32_t reference = kTestReference)
      : PlannedGeodatabase(Format(R"({"history": "branches", "spatialReference": %d, "tables": [
          {"name": "lots", "geometry": "Polygon", "fields": [{"name": "kind", "type": "Integer"}],
           "subtypes": {"field": "kind", "codes": [{"code": 1, "name": "Built"}, {"code": 2, "name": "Open"}]}},
          {"name": "ponds", "geometry": "Polygon"}, {"name": "zones", "geometry": "Polygon"},
          {"name": "lines", "geometry": "Polyline"}, {"name": "posts", "geometry": "Point"}],
          "topologies": [{"name": "land", "rules": [%s]}]})",
                                  reference, rules)) {}

  static ComPtr<ITopology> OpenTopology(IWorkspace* workspace) {
    return query<ITopology>(workspace->OpenDataset(DatasetType::Topology, "land"));
  }

  void Add(std::string_view table, const std::vector<Variant>& shapes) {
    EditGuard guard(Get());
    guard.Start();
    for (const Variant& shape : shapes) Insert(Open(table), {{"shape", shape}});
    guard.Commit();
  }

  std::vector<String> DirtyAreas() const { return Rows(Open("land_dirty_areas"), "object_id"); }

  ComPtr<ITopology> topology = OpenTopology(Get());
};

// Each entry of middles is the index of a vertex that an arc passes through between its
// neighbours. With {2}, the ring (20, 0), (30, 0), (25, 5) gets a half circle of radius 5 back to
// its start, 15.708 long.
Variant Curved(Variant value, std::vector<uint32_t> middles) {
  Shape shape = ShapeOf(value);
  shape.arcs = std::move(middles);
  return AsValue(shape);
}

// One rule with its rows and the full list of its errors. In the cover case lot 2 reaches from -2
// to 23 and the zones from 0.0008 to 20, so 2.0008 sticks out on the left, printed as 2.001, and 3
// on the right. In the case of boundaries the bare stretch from (0, 2) over the ring's start to
// (3, 0) is one error of 2 + 3 = 5.
struct Planted {
  const char *name, *rule, *table, *other;
  std::vector<Variant> own, others;
  // Rule kind, row, other row or 0, then an area, a length or a place. Lot 2 ends at 20 and lot 3
  // begins at 19.996, so their strip of 0.004 by 10 reads "1 2 3 area 0.040", while the 0.0008
  // shared by lots 1 and 2 goes unreported. Separate patches of one pair count apart: lots 3 and 5
  // give 2.000 and 3.000.
  std::vector<String> errors;
};

// clang-format off
std::vector<Planted> PlantedFaults() { return {
    {"overlaps", "NoOverlap", "lots", nullptr,
     {Box(0, 0, 10, 10), Box(10 - kHair, 0, 20, 10), Box(20 - kFault, 0, 30, 10), Box(2, 2, 3, 3),
      Polygon({{{28, 0}, {40, 0}, {40, 10}, {27, 10}, {27, 9}, {35, 9}, {35, 1}, {28, 1}}})}, {},
     {"1 1 4 area 1.000", "1 2 3 area 0.040", "1 3 5 area 2.000", "1 3 5 area 3.000"}},
    {"gaps, one with an island and a crack to the outside", "NoGaps", "lots", nullptr,
     {Box(0, 0, 30, 10), Box(0, 20, 30, 30), Box(0, 10 + kHair, 10, 20), Box(20, 10, 25, 20), Box(25 + kFault, 10, 30, 20),
      Box(12, 12, 14, 14), Box(40, 0, 50, 10)}, {},
     {"2 0 0 area 0.040", "2 0 0 area 95.996"}},  // closing the crack takes a wedge of the tolerance
    {"an alley, at half its length a crack between two lots", "NoGaps", "lots", nullptr,
     {Box(0, 0, 20, 40), Polygon({{{20, 0}, {40, 0}, {40, 20}, {39, 20}, {23, 20 - kHair}, {23, 1}}}),
      Polygon({{{23, 20 + kHair}, {39, 20}, {40, 20}, {40, 40}, {20, 40}, {23, 39}}})}, {},
     {"2 0 0 area 117.013"}},
    {"overlaps with another class", "NoOverlapWith", "lots", "ponds",
     {Box(0, 0, 10, 10), Box(5, 0, 20, 5)}, {Box(20 - kHair, 0, 30, 10), Box(8, 8, 12, 12)},
     {"3 1 2 area 4.000"}},
    {"cover", "CoveredBy", "lots", "zones",
     {Box(0, 0, 10, 10), Box(-2, 12, 23, 13), Box(50, 50, 51, 51)}, {Box(kHair, 0, 5, 20), Box(5 + kHair, 0, 20, 20)},
     {"4 2 0 area 2.001", "4 2 0 area 3.000", "4 3 0 area 1.000"}},
    {"boundaries: over the ring's start, a hole, an arc", "BoundaryCoveredBy", "lots", "lines",
     {Polygon({{{0, 0}, {10, 0}, {10, 10}, {0, 10}}, {{4, 4}, {4, 5}, {5, 5}, {5, 4}}}),
      Curved(Polygon({{{20, 0}, {30, 0}, {25, 5}}}), {2}), Curved(Polygon({{{40, 0}, {50, 0}, {45, 5}}}), {2})},
     {Line({{3, kHair}, {6, 0}}), Line({{6 + kHair, 0}, {60, 0}}), Line({{10, -5}, {10, 10}, {0, 10}, {0, 2}}), Line({{1, 0}, {1, -5}}),
      Curved(Line({{30, 0}, {29, 3}, {25, 5}, {21, 3}, {20, 0}}), {1, 3}), Line({{40, 0}, {45, 5}, {50, 0}})},
     {"5 1 0 length 4.000", "5 1 0 length 5.000", "5 3 0 length 15.708"}},
    {"dangles", "NoDangles", "lines", nullptr,
     {Line({{0, 0}, {10, 0}, {10, 10}, {0, 10}, {0, kHair}}), Line({{5, kHair}, {5, 10 - kFault}}),
      Line({{10, 5}, {20, 5}, {20, 8}, {15, 8}, {15, 5}}), Line({{30, 0}, {31, 0}})}, {},
     {"6 2 0 at 5.000 9.996", "6 4 0 at 30.000 0.000", "6 4 0 at 31.000 0.000"}},
    {"crossings and overlaps", "NoCrossing", "lines", nullptr,
     {Line({{0, 0}, {30, 0}}), Line({{5, -1}, {5, 1}, {6, 1}, {6, -1}}), Line({{10, 1}, {20, -kHair}}),
      Line({{22, 3}, {22, kHair}, {25, 0}, {25, 3}}), Line({{30, 0}, {40, 0}}), Line({{2, 3}, {2, -kFault}}),
      Line({{50, 0}, {60, 0}}), Line({{52, kHair}, {58, kHair}})}, {},
     {"7 1 2 at 5.000 0.000", "7 1 2 at 6.000 0.000", "7 1 4 length 3.000", "7 1 6 at 2.000 0.000", "7 7 8 length 6.000"}},
    {"a crossing soon after a long stretch that both share from their start", "NoCrossing", "lines", nullptr,
     {Line({{0, 0}, {10, 0}}), Line({{0, 0}, {8, 0}, {8, 3}, {9, 3}, {9, -3}})}, {},
     {"7 1 2 at 9.000 0.000", "7 1 2 length 8.000"}},
    {"lines against themselves: a loop, a loop through a vertex, a way back; not a ring, an end on itself, dense vertices",
     "NoCrossing", "lines", nullptr,
     {Line({{0, 0}, {10, 0}, {5, 5}, {5, -5}}), Line({{20, 0}, {25, 0}, {30, 0}, {25, 5}, {25, 0}, {25, -5}}),
      Line({{40, 0}, {50, 0}, {47, kHair}, {47, 5}}), Line({{60, 0}, {70, 0}, {70, 5}, {60, 0}}),
      Line({{80, 0}, {90, 0}, {85, 5}, {85, -kHair}}),
      Line({{100, 0}, {101, 0}, {101 + kHair, 0}, {101 + 2 * kHair, 0}, {101 + 3 * kHair, 0}, {101 + 4 * kHair, 0}, {102, 0}}),
      Curved(Line({{105, 0}, {120, 0}, {115, 5}, {115, -5}}), {2})}, {},
     {"7 1 0 at 5.000 0.000", "7 2 0 at 25.000 0.000", "7 3 0 length 3.000", "7 7 0 at 110.000 0.000"}},
    {"ends without points", "EndsCoveredBy", "lines", "posts",
     {Line({{0, 0}, {5, 5}, {10, 0}}), Line({{20, 0}, {25, 0}, {25, 5}, {20, 0}})}, {Point(kHair, 0), Point(10, kFault), Point(5, 5)},
     {"8 1 0 at 10.000 0.000", "8 2 0 at 20.000 0.000"}},
    {"points off the ends", "OnEndsOf", "posts", "lines",
     {Point(kHair, 0), Point(10, kFault), Point(5, 5)}, {Line({{0, 0}, {5, 5}, {10, 0}})},
     {"9 2 0 at 10.000 0.004", "9 3 0 at 5.000 5.000"}},
}; }
// clang-format on

TEST(Validate, FindsEachPlantedFaultOnceAndNothingWithinTheTolerance) {
  for (const Planted& planted : PlantedFaults()) {
    SCOPED_TRACE(planted.name);
    Town town(Format(R"({"rule": "%s", "table": "%s"%s})", planted.rule, planted.table,
                     planted.other ? Format(R"(, "other": "%s")", planted.other) : ""));
    town.Add(planted.table, planted.own);
    if (planted.other) town.Add(planted.other, planted.others);
    // The whole list is compared, so an error too many fails as much as a missing one. This is
    // what shows that hairs are let through.
    EXPECT_EQ(Validated(town.topology), planted.errors);
    EXPECT_THAT(town.DirtyAreas(), IsEmpty());
  }
}

// The four boxes are the same, and rows 2 and 3 are of subtype 1. A pair needs one of these on its
// other side, so 1 with 4 is missing. Rows 2 and 3 fit the rule both ways round but are reported
// once.
TEST(Validate, ARuleSeesItsSubtypesAndAPairOnce) {
  Town town(R"({"rule": "NoOverlapWith", "table": "lots", "other": "lots", "otherSubtype": 1})");
  // Without a code it is 1.
  for (const Variant& kind : {Variant(2), Variant(1), Variant::Null(), Variant(2)})
    Insert(town.Open("lots"), {{"kind", kind}, {"shape", Box(0, 0, 1, 1)}});
  EXPECT_THAT(Validated(town.topology), ElementsAre("3 1 2 area 1.000", "3 1 3 area 1.000", "3 2 3 area 1.000",
                                                    "3 4 2 area 1.000", "3 4 3 area 1.000"));
}

class ValidateOn : public ::testing::TestWithParam<Ground> {};
INSTANTIATE_TEST_SUITE_P(, ValidateOn, ::testing::Values(kMetres, kFeet, kDegrees),
                         [](const auto& info) { return info.param.name; });

// The cover rules run both ways, so neither bare land in the zone nor a lot over its edge could
// pass. Corners on slanting cuts seldom fall on exact coordinates, and the division must still
// count as sound.
TEST_P(ValidateOn, FiveHundredParcelsCutOnSlantingSidesHaveNoErrorUntilOneGoes) {
  const Ground& ground = GetParam();
  Town town(R"({"rule": "NoOverlap", "table": "lots"}, {"rule": "NoGaps", "table": "lots"},
               {"rule": "CoveredBy", "table": "lots", "other": "zones"},
               {"rule": "CoveredBy", "table": "zones", "other": "lots"})",
            ground.code);
  const Shape zone = ground.Place(ShapeOf(Polygon({{{0, 0}, {700, 90}, {810, 650}, {400, 470}, {-60, 720}}})));
  std::mt19937 random(Seed(7));
  std::vector<Variant> lots;
  for (const Shape& lot : CutUp(zone, 500, random)) lots.push_back(AsValue(lot));
  town.Add("zones", {AsValue(zone)});
  town.Add("lots", lots);
  EXPECT_THAT(Validated(town.topology), IsEmpty());

  // The point lies inside the zone, in a lot with neighbours all round. Losing a lot on the edge
  // would leave an open bay, which is no gap.
  const Shape middle = PointShape(ground.At(350, 250), zone.reference);
  const auto inner =
      std::ranges::find_if(lots, [&](const Variant& lot) { return Distance(ShapeOf(lot), middle) == 0; });
  Delete(town.Open("lots"), inner - lots.begin() + 1);
  // The hole is one error for NoGaps and one for the zone that the lots no longer cover, both with
  // the area of the lost lot.
  EXPECT_THAT(Validated(town.topology), SizeIs(2));
  const double area = Area(ShapeOf(*inner));
  for (const Shape& error : ShapesIn(town.Open("land_polygon_errors"))) EXPECT_NEAR(Area(error), area, area / 10'000);
}

// Shapes on a coarse grid, so that they often meet.
class Scatter {
 public:
  explicit Scatter(unsigned seed) : m_random(seed) {}

  int Below(int end) { return static_cast<int>(m_random() % end); }
  // Corners fall on multiples of 5 from 0 to 55 and sizes run from 5 to 20, so nothing reaches
  // beyond 75. A line is level or rises to the right; about two areas in three are boxes and the
  // rest are triangles.
  Variant For(std::string_view table) {
    const double x = 5 * Below(12), y = 5 * Below(12), width = 5 * (1 + Below(4)), height = 5 * (1 + Below(4));
    if (table == "posts") return Point(x, y);
    if (table == "lines") return Line({{x, y}, {x + width, y + (Below(2) ? 0 : height)}});
    return Below(3) ? Box(x, y, x + width, y + height) : Polygon({{{x, y}, {x + width, y}, {x, y + height}}});
  }

 private:
  std::mt19937 m_random;
};

// Round all blocks of a town, with a corner every metre.
Variant Street() {
  // The outer ring runs against the clock and the nine blocks run with it, as holes. Four sides of
  // 90 and nine rings of 70 give 360 + 630 = 990 corners once Densify has run.
  std::vector<std::vector<Vertex>> rings = {{{-5, -5}, {85, -5}, {85, 85}, {-5, 85}}};
  for (const double x : {0, 25, 55}) {
    for (const double y : {0, 30, 50}) rings.push_back({{x, y}, {x, y + 15}, {x + 20, y + 15}, {x + 20, y}});
  }
  Shape street = ShapeOf(Polygon(rings));
  Densify(&street, 1, 0);
  return AsValue(street);
}

// Measures may differ by what lies within the tolerance.
bool IsSameError(const String& one, const String& other) {
  // Words without a point, such as row numbers, must be equal. "2 0 0 area 95.996" is thus the
  // same as "2 0 0 area 96.001", but not as "2 0 0 area 96.010".
  const auto isSame = [](const String& a, const String& b) {
    return a == b || (a.find('.') != a.npos && std::abs(std::stod(a) - std::stod(b)) < 0.01);
  };
  return std::ranges::equal(Split(one, " "), Split(other, " "), isSame);
}

// One town is validated in six pieces after each of three rounds of edits; the other gets the
// final shapes and is validated once. Errors on the border of two pieces must come out whole and
// once, and outdated ones must go.
TEST(Validate, PieceByPieceAfterEditsGivesTheErrorsOfAllAtOnce) {
  const std::pair<const char*, int> tables[] = {
      {"lots", 36}, {"ponds", 4}, {"zones", 12}, {"lines", 30}, {"posts", 16}};
  Town town(kNineRules), fresh(kNineRules);
  Scatter scatter(Seed(3));
  EditGuard guard(town.Get());
  guard.Start();
  for (const auto& [table, count] : tables) {
    for (int i = 0; i < count; ++i) Insert(town.Open(table), {{"shape", scatter.For(table)}});
  }
  // This becomes lot 37. The updates draw ids up to 36, so it keeps its shape to the end.
  Insert(town.Open("lots"), {{"shape", Street()}});
  for (int round = 0; round < 3; ++round) {
    for (const auto& [table, count] : tables) {
      Update(town.Open(table), 1 + scatter.Below(count), {{"shape", scatter.For(table)}});
      Update(town.Open(table), 1 + scatter.Below(count), {{"shape", Variant::Null()}});
    }
    // The seed follows the round, so the cuts fall elsewhere each time. The pieces together cover
    // -10 to 90, which holds the street and the scattered shapes, so no dirty area can be left
    // over.
    std::mt19937 random(Seed(round));
    for (const Shape& piece : CutUp(ShapeOf(Box(-10, -10, 90, 90)), 6, random)) {
      town.topology->Validate(piece);
    }
  }
  EXPECT_THAT(town.DirtyAreas(), IsEmpty());

  for (const auto& [table, count] : tables) {
    std::vector<Variant> shapes;
    // Rows whose shape was set to null are copied too, which keeps the ids the same in both towns.
    for (int id = 1; id <= count; ++id) shapes.push_back(ValueOf(town.Open(table), id, "shape"));
    // The table is a plain pointer here; without the string_view this would compare addresses.
    if (table == std::string_view("lots")) shapes.push_back(Street());
    fresh.Add(table, shapes);
  }
  const std::vector<String> all = Validated(fresh.topology);
  const std::vector<String> piecewise = ErrorsOf(town.topology);
  EXPECT_TRUE(std::ranges::equal(piecewise, all, IsSameError)) << ::testing::PrintToString(piecewise) << "\n"
                                                               << ::testing::PrintToString(all);
  // Another seed may do without one of them.
  for (char kind = '1'; kind <= '9' && Seed(0) == 0; ++kind)
    EXPECT_THAT(all, ::testing::Contains(::testing::StartsWith(String{kind})));
}

// Boxes on squared paper. A square is named by its column and row.
class Paper {
 public:
  using Squares = std::set<std::pair<int, int>>;

  // Takes in the lower edges and leaves out the upper ones, so boxes side by side share no square:
  // from 1 to 3 it gives columns 1 and 2. Corners must be whole numbers from 0 up, since the cast
  // cuts off fractions.
  static Squares Of(const Envelope& box) {
    Squares squares;
    for (int x = static_cast<int>(box.xMin); x < box.xMax; ++x) {
      for (int y = static_cast<int>(box.yMin); y < box.yMax; ++y) squares.emplace(x, y);
    }
    return squares;
  }
  static size_t Common(const Squares& a, const Squares& b) {
    return std::ranges::count_if(a, [&](const auto& square) { return b.contains(square); });
  }
  static Squares All(const std::vector<Squares>& boxes) {
    Squares all;
    for (const Squares& box : boxes) all.insert(box.begin(), box.end());
    return all;
  }
  // What is neither covered nor reached from the corner over the sides of free squares.
  static size_t Enclosed(const Squares& covered) {
    // Boxes start at 12 at most and are up to 5 long, so squares run from 0 to 16 and the frame
    // from -1 to 18 leaves a free margin all round. Covered squares outside the frame would spoil
    // the sum below. Eight squares round a free one give 400 - 391 - 8 = 1.
    constexpr int kSize = 18;
    Squares reached = {{-1, -1}};
    std::vector<std::pair<int, int>> ways(reached.begin(), reached.end());
    while (!ways.empty()) {
      const auto [x, y] = ways.back();
      ways.pop_back();
      // Steps over corners are left out: free squares that meet the outside in a single point
      // still count as enclosed.
      for (const auto& next : {std::pair(x + 1, y), {x - 1, y}, {x, y + 1}, {x, y - 1}}) {
        const bool isInside = std::min(next.first, next.second) >= -1 && std::max(next.first, next.second) <= kSize;
        if (isInside && !covered.contains(next) && reached.insert(next).second) ways.push_back(next);
      }
    }
    return (kSize + 2) * (kSize + 2) - reached.size() - covered.size();
  }
};

TEST(Validate, SquaredPaperShowsTheSameOverlapsGapsAndUncoveredLand) {
  Town town(R"({"rule": "NoOverlap", "table": "lots"}, {"rule": "NoGaps", "table": "lots"},
               {"rule": "NoOverlapWith", "table": "lots", "other": "ponds"},
               {"rule": "CoveredBy", "table": "lots", "other": "zones"})");
  std::mt19937 random(Seed(5));
  const auto below = [&](int end) { return static_cast<int>(random() % end); };
  std::map<String, std::vector<Paper::Squares>> drawn = {{"lots", {}}, {"ponds", {}}, {"zones", {}}};
  for (int round = 0; round < 12 && !HasFailure(); ++round) {
    EditGuard guard(town.Get());
    guard.Start();
    for (auto& [table, boxes] : drawn) {
      // All are drawn first, and then some are moved.
      for (int i = 0; i < (table == "lots" ? 16 : 6); ++i) {
        // After the first round about one box in three gets a new place, and the others stay as
        // they are.
        if (round > 0 && below(3)) continue;
        const int x = below(13), y = below(13);
        const Envelope box{1.0 * x, 1.0 * y, x + 1.0 + below(5), y + 1.0 + below(5)};
        const Variant shape = Box(box.xMin, box.yMin, box.xMax, box.yMax);
        if (round == 0) boxes.emplace_back();
        round == 0 ? void(Insert(town.Open(table), {{"shape", shape}}))
                   : Update(town.Open(table), i + 1, {{"shape", shape}});
        boxes[i] = Paper::Of(box);
      }
    }
    guard.Commit();

    const std::vector<Paper::Squares>&lots = drawn["lots"], &ponds = drawn["ponds"];
    const Paper::Squares zoned = Paper::All(drawn["zones"]);
    std::map<String, double> expected, found;
    // Gaps share the key "2 0 0", as their errors name no row. The areas found are therefore added
    // up by key below, which also joins several patches of one pair.
    expected["2 0 0"] = Paper::Enclosed(Paper::All(lots));
    for (size_t i = 0; i < lots.size(); ++i) {
      for (size_t j = 0; j < i; ++j) expected[Format("1 %d %d", j + 1, i + 1)] = Paper::Common(lots[i], lots[j]);
      for (size_t j = 0; j < ponds.size(); ++j)
        expected[Format("3 %d %d", i + 1, j + 1)] = Paper::Common(lots[i], ponds[j]);
      // Taken against the union of the zones, for several of them may cover a lot together.
      expected[Format("4 %d 0", i + 1)] = lots[i].size() - Paper::Common(lots[i], zoned);
    }
    // Where nothing is wrong there is no error, so a zero would have no partner in found.
    std::erase_if(expected, [](const auto& error) { return error.second == 0; });
    for (const String& error : Validated(town.topology)) {
      const auto [what, area] = SplitOnce(error, " area ");
      found[String(what)] += std::stod(String(area));
    }
    // An exact comparison works because the areas are whole numbers, which three decimals and a
    // double hold without loss.
    EXPECT_EQ(found, expected);
  }
}

// The lot is a frame 10 wide with a slit from y = 10 to 11 in its left side, which opens the
// inside. Closing the slit makes a gap of 880 by 880 = 774400, and opening it again must take the
// error away, though the edit touches just a tiny spot on the rim.
TEST(Validate, AGapFollowsASmallEditFarFromItsMiddle) {
  Town town(R"({"rule": "NoGaps", "table": "lots"})");
  town.Add(
      "lots",
      {Polygon(
          {{{0, 0}, {900, 0}, {900, 900}, {0, 900}, {0, 11}, {10, 11}, {10, 890}, {890, 890}, {890, 10}, {0, 10}}})});
  EXPECT_THAT(Validated(town.topology), IsEmpty());
  town.Add("lots", {Box(0, 10, 10, 11)});
  EXPECT_THAT(Validated(town.topology), ElementsAre("2 0 0 area 774400.000"));
  Delete(town.Open("lots"), 2);
  EXPECT_THAT(Validated(town.topology), IsEmpty());
}

TEST(Validate, AnErrorThatIsFoundAgainKeepsItsRowAndItsException) {
  Town town(R"({"rule": "NoOverlap", "table": "lots"})");
  const auto lots = town.Open("lots"), errors = town.Open("land_polygon_errors");
  town.Add("lots", {Box(0, 0, 10, 10), Box(9, 0, 20, 10), Box(100, 0, 110, 10), Box(108, 0, 120, 10)});

  // Only what lies in the area, which may come in another reference.
  Shape west = PolygonShape({-5, -5, 50, 50, Reference()});
  Project(&west, Reference(kWgs84));
  // The answer comes in the reference of the town, hence 50 and not degrees. The second pair lies
  // beyond x = 100, so its two dirty areas stay.
  EXPECT_NEAR(town.topology->Validate(west).xMax, 50, 0.001);
  EXPECT_THAT(ErrorsOf(town.topology), ElementsAre("1 1 2 area 10.000"));
  EXPECT_THAT(town.DirtyAreas(), SizeIs(2));
  EXPECT_EQ(Guarded([&] { town.topology->Validate(ShapeOf(Point(1, 1))); }), E_INVALIDARG);

  Update(errors, 1, {{"IsException", 1}});
  // The lot grows on its far side. The overlap stays at x from 9 to 10, so the error is the same
  // one and keeps row 1 with its exception.
  Update(lots, 2, {{"shape", Box(9, 0, 25, 10)}});
  EXPECT_THAT(Validated(town.topology), SizeIs(2));
  EXPECT_THAT(Rows(errors, "object_id, IsException"), ElementsAre("1|1", "2|0"));

  // A larger overlap is not the one that was excused.
  Update(lots, 2, {{"shape", Box(5, 0, 25, 10)}});
  Delete(lots, 4);
  EXPECT_THAT(Validated(town.topology), ElementsAre("1 1 2 area 50.000"));
  EXPECT_THAT(Rows(errors, "IsException"), ElementsAre("0"));

  Prepare(town, R"({"topologies": [{"name": "land", "enabled": false}]})");
  town->Refresh();
  EXPECT_EQ(Guarded([&] { town.topology->Validate({}); }), E_TOPOLOGY_DISABLED);
}

// Each version is sound on its own, and the post brings them together. The lots share x from 9 to
// 10, which neither validation could see, so the post has to leave something dirty.
TEST(Validate, APostWithoutAReconcileLeavesNothingUnchecked) {
  const As owner(kAdministrator);
  Town town(R"({"rule": "NoOverlap", "table": "lots"})");
  const Branch draft = Branch::Create(town.Get(), "draft");
  Insert(draft.Open("lots"), {{"shape", Box(0, 0, 10, 10)}});
  town.Add("lots", {Box(9, 0, 20, 10)});
  EXPECT_THAT(Validated(Town::OpenTopology(draft.workspace)), IsEmpty());
  EXPECT_THAT(Validated(town.topology), IsEmpty());
  draft.version->Post("");
  EXPECT_THAT(Validated(town.topology), ElementsAre("1 1 2 area 10.000"));

  // Nor does one of rows that were sound by the rules of their time.
  const Branch other = Branch::Create(town.Get(), "other");
  Insert(other.Open("lots"), {{"shape", Box(50, 0, 60, 10)}});
  Insert(other.Open("ponds"), {{"shape", Box(58, 0, 70, 10)}});
  Validated(Town::OpenTopology(other.workspace));
  // The plan names just the new rule, yet the overlap of lots 1 and 2 is still found: rules are
  // added to those already there. Lot 3 and pond 1 share 2 by 10, and their version was validated
  // before this rule came.
  Prepare(town, R"({"topologies": [{"name": "land", "rules": [
      {"rule": "NoOverlapWith", "table": "lots", "other": "ponds"}]}]})");
  town->Refresh();
  Validated(town.topology);
  other.version->Post("");
  EXPECT_THAT(Validated(town.topology), ElementsAre("1 1 2 area 10.000", "3 3 1 area 20.000"));
}

// Each version finds the overlap of lots 1 and 2 for itself, as error row 1 in the draft and row 2
// in the other. After the reconcile the error is there once, as row 2 with its exception. Lots 3
// and 4 come from different sides and give the new error of 2 by 10 = 20.
TEST(Validate, ErrorsLiveInTheirVersionAndMeetAtAReconcile) {
  Town town(R"({"rule": "NoOverlap", "table": "lots"})");
  const As owner(kAdministrator);
  town.Add("lots", {Box(0, 0, 10, 10), Box(9, 0, 20, 10)});
  const Branch draft = Branch::Create(town.Get(), "draft");
  const ComPtr<ITopology> inDraft = Town::OpenTopology(draft.workspace);
  Insert(draft.Open("lots"), {{"shape", Box(50, 0, 60, 10)}});
  EXPECT_THAT(Validated(inDraft), ElementsAre("1 1 2 area 10.000"));
  EXPECT_THAT(ErrorsOf(town.topology), IsEmpty());

  town.Add("lots", {Box(58, 0, 70, 10)});
  EXPECT_THAT(Validated(town.topology), ElementsAre("1 1 2 area 10.000"));
  Update(town.Open("land_polygon_errors"), 2, {{"IsException", 1}});
  EXPECT_FALSE(draft.Reconcile());
  EXPECT_THAT(Validated(inDraft), ElementsAre("1 1 2 area 10.000", "1 3 4 area 20.000"));
  EXPECT_THAT(Rows(draft.Open("land_polygon_errors"), "object_id", "IsException = 1"), ElementsAre("2"));
}

}  // namespace
}  // namespace kelvo::test
