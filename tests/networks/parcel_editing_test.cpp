/*
 * Runs the parcel editing functions on small cadastres whose outcome can be worked out by hand. A
 * test draws or surveys land, edits it through Edit, or through Attempt where it expects a
 * refusal, and compares rows, counts, areas and Errors. Three ideas recur: a seed is a tiny parcel
 * that keeps its attributes while its outline is rebuilt from lines; neighbours share lines and
 * points, which go only when nothing else needs them; and retired features stay in their tables.
 * Snapshots from Everything show that a repeated or refused edit has changed nothing.
 */
#include <cmath>
#include <set>

#include "base/property_set.h"
#include "base/text.h"
#include "geodatabase/attachments.h"
#include "geometry/linework.h"
#include "geometry/measure.h"
#include "geometry/projection.h"
#include "networks/parcels/new_parcels.h"
#include "support/cadastre.h"

namespace kelvo::test {
namespace {

using namespace parcels;
using ::testing::Each;
using ::testing::ElementsAre;
using ::testing::HasSubstr;
using ::testing::IsEmpty;
using ::testing::IsSubsetOf;
using ::testing::SizeIs;

// Callers pass the result as a temporary. It lives to the end of their full expression, which is
// long enough for a call that takes a plain pointer.
ComPtr<IPropertySet> Overrides(std::string_view name, const Variant& value) {
  ComPtr<IPropertySet> set;
  Must(CreatePropertySet(set.Out()));
  Must(set->SetProperty(name, value));
  return set;
}

// Two tax parcels side by side: 10 x 10 and 20 x 10.
struct Neighbours : Cadastre {
  // The members are made in this order, so west is row 1 and east row 2. They share the side at x
  // = 10, which gives 7 lines and 6 points rather than 8 and 8. The stated areas differ from the
  // drawn 100 and 200, so a test can tell which of the two was used.
  ParcelReference west =
      Survey("tax", Corners(0, 0, 10, 10), {{"owner", "Ann"}, {"StatedArea", 102}, {"StatedAreaUnit", kSquareMetres}});
  ParcelReference east =
      Survey("tax", Corners(10, 0, 30, 10), {{"owner", "Bob"}, {"StatedArea", 210}, {"StatedAreaUnit", kSquareMetres}});

  // Of tax parcels, their lines, and points.
  String Counts(std::string_view where = "RetiredByRecord IS NULL") const {
    return Format("%d %d %d", Find("tax", where).size(), Find("tax_lines", where).size(),
                  Find("land_points", where).size());
  }
};

// The lines make a field of 40 x 30 with a square hole, the square itself, a strip that closes
// against the side x = 40, and a last loop that stays open.
TEST(ParcelEditing, BuildClosesLoopsWithinTheToleranceAndGrowsSeeds) {
  Cadastre land;
  const auto side = [&](Vertex from, Vertex to, double direction, double distance) {
    land.Add("tax_lines", Line({from, to}), {{"Direction", direction}, {"Distance", distance}});
  };
  side({0, 0}, {40, 0}, 90, 40.03);
  // This side ends 0.6 mm from the corner and is drawn against the way round, so its measurement
  // has to be reversed for the misclosure.
  side({40, 30}, {40.0004, 0.0004}, 180, 29.96);
  side({40, 30}, {0, 30}, 270, 40);
  side({0, 30}, {0, 0}, 180, 30);
  land.Add("tax_lines", Line({{10, 10}, {20, 10}, {20, 20}, {10, 20}, {10, 10}}));
  land.Add("tax_lines", Line({{40.0007, 5}, {50, 5}, {50, 25}, {40.0007, 25}}));
  // The ends are 10 mm apart, too far to close, so the seed inside stays a seed.
  land.Add("tax_lines", Line({{60, 0}, {70, 0}, {70, 10}, {60, 0.01}}));
  const Guid earlier = land.NewRecord();
  const ParcelReference seed = land.Add(
      "tax", Box(1, 1, 2, 2),
      {{"IsSeed", 1}, {"Name", "Farm"}, {"CreatedByRecord", GuidText(earlier)}, {"StatedAreaUnit", kSquareFeet}});
  land.Add("tax", Box(66, 1, 67, 2), {{"IsSeed", 1}, {"Name", "Lost"}});

  // The extent comes in another reference than the land and ends at x = 45. The strip reaches to
  // 50, so it is left to the Build without an extent.
  Envelope west{-1, -1, 45, 31, Reference()};
  west.Project(Reference(kWgs84));
  land.Edit(Build, &west, land.record);
  EXPECT_THAT(land.Find("tax", "IsSeed = 0"), SizeIs(2));
  land.Edit(Build, nullptr, land.record);
  EXPECT_THAT(land.Current("tax", "Name, IsSeed"), ElementsAre("Farm|0", "Lost|1", "null|0", "null|0"));
  EXPECT_EQ(land.Find("tax", Format("CreatedByRecord = '%s'", earlier)).at(0).id, seed.id);
  const auto tax = land.Open("tax");
  EXPECT_NEAR(ValueOf(tax, 1, "CalculatedArea").Number(), 1100 / 0.3048 / 0.3048, 0.1);
  // Going round, the measurements add up to x 40.03 - 40 = 0.03 and y 29.96 - 30 = -0.04, a gap of
  // 0.05 over a length of 139.99.
  EXPECT_NEAR(ValueOf(tax, 1, "MiscloseDistance").Number(), 0.05, 1e-9);
  EXPECT_NEAR(ValueOf(tax, 1, "MiscloseRatio").Number(), 139.99 / 0.05, 1e-6);
  EXPECT_THAT(Rows(tax, "MiscloseDistance", "object_id > 1"), Each("null"));
  // Points arise at the ends of lines, not at their bends: 4 for the field, 1 for the closed
  // square, 2 for the strip and 2 for the open loop.
  EXPECT_THAT(land.Find("land_points"), SizeIs(9));
  EXPECT_THAT(land.Errors(), IsEmpty());

  const auto before = land.Everything();
  land.Edit(Build, nullptr, land.record);
  EXPECT_EQ(land.Everything(), before);
}

TEST(ParcelEditing, SeedsKeepAParcelWhileItsLinesAreRedrawn) {
  Neighbours land;
  land.Edit(ShrinkToSeed, {land.west});
  EXPECT_NEAR(Area(land.ShapeOf(land.west)), 0.01, 1e-9);
  // The line cuts the old outline into 80 and 20. The seed lies in the lower part and grows to
  // fill that, with its stated area kept; the upper part is left without a parcel.
  land.Add("tax_lines", Line({{0, 8}, {10, 8}}));
  EXPECT_EQ(land.Edit(ReconstructFromSeeds, {-1, -1, 31, 11}), 1);
  EXPECT_THAT(land.Current("tax", "owner, StatedArea, CalculatedArea"), ElementsAre("Ann|102|80", "Bob|210|200"));

  // The first call puts a seed into the upper part, and the second finds it there and adds none.
  for (int twice = 0; twice < 2; ++twice) land.Edit(CreateSeeds, nullptr, land.record);
  EXPECT_THAT(land.Current("tax", "IsSeed"), ElementsAre("0", "0", "1"));
  // Two seeds in one loop leave open whose land it is, so Build fails and names one of them.
  const ParcelReference second = land.Add("tax", Box(1, 9, 1.5, 9.5), {{"IsSeed", 1}});
  const HRESULT built = land.Attempt(Build, nullptr, land.record);
  EXPECT_EQ(built, E_FAIL);
  EXPECT_THAT(Explain(built), HasSubstr(GuidText(second.id)));
}

TEST(ParcelEditing, ASeedKeepsTheLinesThatItSharesWithARetiredNeighbour) {
  Neighbours land;
  const auto inAnOperation = [&](const auto& work) {
    const auto unit = query<IUnitOfWork>(land.Get());
    unit->StartOperation();
    work();
    unit->StopOperation();
  };
  inAnOperation([&] { land.Edit(ShrinkToSeed, {land.west}); });
  // The side at x = 10 also bounds west, so east takes only its other 3 lines and 2 points along:
  // 7 and 6 become 4 and 4. Build can then still close the loop round the seed.
  inAnOperation([&] { land.Edit(UpdateParcelHistory, {land.east}, true, land.record); });
  EXPECT_EQ(land.Counts(), "1 4 4");
  land.Edit(Build, nullptr, land.record);
  EXPECT_THAT(land.Current("tax", "owner, IsSeed, CalculatedArea"), ElementsAre("Ann|0|100"));
}

TEST(ParcelEditing, NarrowLandComesBackFromItsSeed) {
  const std::pair<Vertices, double> cases[] = {
      // Snapped, this needle ends half-way, and the passage between the two fields closes.
      {{{0, 0}, {20, 20}, {19.9974, 20.0026}, {11.9993, 12.0007}, {8.9993, 9.0007}, {0, 0}}, 0},
      {{{0, 0},
        {10, 0},
        {10, 5},
        {15, 5},
        {15, 0},
        {25, 0},
        {25, 10},
        {15, 10},
        {15, 5.0009},
        {10, 5.0009},
        {10, 10},
        {0, 10},
        {0, 0}},
       200}};
  // The needle encloses less than 0.05 square metres, so its area proves little; the count of 1
  // shows that its seed grew. The fields must both come back, 2 x 100, although the passage
  // between them is only 0.9 mm wide.
  for (const auto& [corners, area] : cases) {
    Cadastre land;
    land.Add("tax_lines", Line(corners));
    const ParcelReference parcel = land.Add("tax", AsValue(ShapeOf(Polygon({corners}))));
    land.Edit(ShrinkToSeed, {parcel});
    EXPECT_EQ(land.Edit(ReconstructFromSeeds, Envelope{-1, -1, 30, 30}), 1);
    EXPECT_NEAR(Area(land.ShapeOf(parcel)), area, 0.1);
  }
}

TEST(ParcelEditing, AShortSideKeepsALineWhenThatOfItsNeighboursGoes) {
  Cadastre land;
  const ParcelReference north = land.Survey("tax", Corners(0, 10, 20, 20));
  land.Survey("tax", {{0, 0}, {20, 0}, {20, 10}, {19.9985, 10}});
  const ParcelReference middle = land.Survey("tax", {{0, 0}, {19.9985, 10}, {0, 10}});
  // This removes the long line between the parents along y = 10, but not the 1.5 mm from (19.9985,
  // 10) to (20, 10), which still separate the merged parcel from the third. With a gap there, two
  // seeds could end up in one loop.
  land.Edit(Merge, {.parents = {north, middle}, .record = land.record, .targetClass = "tax"});
  land.Edit(ShrinkToSeed, land.Find("tax"));
  EXPECT_EQ(land.Edit(ReconstructFromSeeds, Envelope{-1, -1, 30, 30}), 2);
}

TEST(ParcelEditing, AParcelMergedRoundTheTipOfANeedleComesBackWhole) {
  Cadastre land;
  land.Survey("tax", {{0, 5}, {10.28, 5}, {0, 5.003}});
  const auto add = [&](const Vertices& corners) { return land.Add("tax", AsValue(ShapeOf(Polygon({corners})))); };
  // At x = 10 the needle is less than 0.1 mm wide. From there to its tip north and south share a
  // side, so the merged parcel reaches round the needle.
  const ParcelReference north = add({{0, 5.003}, {10, 5}, {10.28, 5}, {10.28, 15}, {0, 15}, {0, 5.003}});
  const ParcelReference south = add({{0, 0}, {10.28, 0}, {10.28, 5}, {10, 5}, {0, 5}, {0, 0}});
  land.Edit(Merge, {.parents = {north, south}, .record = land.record, .targetClass = "tax"});
  const ParcelReference merged = land.Find("tax").back();
  ASSERT_EQ(land.ShapeOf(merged).OuterRingCount(), 1);
  land.Edit(ShrinkToSeed, land.Find("tax"));
  land.Edit(ReconstructFromSeeds, Envelope{-1, -1, 30, 30});
  // 10.28 x 15 = 154.2, less about 0.015 for the needle.
  EXPECT_NEAR(Area(land.ShapeOf(merged)), 154.2, 0.1);
}

TEST(ParcelEditing, TheLinesOfEachFloorMakeItsParcels) {
  Cadastre land;
  const auto draw = [&](const Vertices& corners, const Variant& floor) {
    for (size_t i = 0; i < corners.size(); ++i)
      land.Add("tax_lines", Line({corners[i], corners[(i + 1) % corners.size()]}), {{"FloorOrder", floor}});
  };
  const auto parcels = [&] { return land.Current("tax", "FloorOrder, IsSeed, CalculatedArea"); };
  draw(Corners(0, 0, 20, 20), nullptr);
  // The squares overlap from x = 10 to 20. If Build mixed the lines of both floors, they would
  // give three parcels of 200 instead of two of 400.
  draw(Corners(10, 0, 30, 20), 2);
  for (int twice = 0; twice < 2; ++twice) land.Edit(Build, nullptr, land.record);
  EXPECT_THAT(parcels(), ElementsAre("null|0|400", "2|0|400"));
  EXPECT_THAT(land.Errors(), IsEmpty());

  // The halves of the lower one share a line of the upper one.
  land.Edit(Clip,
            {.parents = {land.Find("tax").front()}, .record = land.record, .polygon = ShapeOf(Box(10, -9, 99, 99))});
  const auto before = parcels();
  EXPECT_THAT(before, SizeIs(3));
  // With all three shrunk at once, only the lines can tell each seed how far to grow.
  land.Edit(ShrinkToSeed, land.Find("tax"));
  EXPECT_EQ(land.Edit(ReconstructFromSeeds, {-9, -9, 99, 99}), 3);
  EXPECT_EQ(parcels(), before);
}

TEST(ParcelEditing, AFlatIsBoundedByTheWallsOfItsFloor) {
  Cadastre land;
  for (const int floor : {0, 1, 2}) {
    for (const Vertices& wall :
         {Vertices{{10, 0}, {0, 0}, {0, 10}, {10, 10}}, {{10, 0}, {10, 10}}, {{10, 0}, {30, 0}, {30, 10}, {10, 10}}})
      land.Add("tax_lines", Line(wall), {{"FloorOrder", floor}});
  }
  land.Edit(Build, nullptr, land.record);
  // The wall at x = 10 goes on floor 1 only. Those of floors 0 and 2 lie in the same place and
  // must not divide the flat of 300 when it grows back.
  land.Edit(Merge, {.parents = land.Find("tax", "FloorOrder = 1"), .record = land.record, .targetClass = "tax"});
  land.Edit(ShrinkToSeed, land.Find("tax"));
  EXPECT_EQ(land.Edit(ReconstructFromSeeds, {-1, -1, 31, 11}), 5);
  // Lines with FloorOrder 0 make parcels whose FloorOrder is null.
  const auto flats = ::testing::UnorderedElementsAre("null|100", "null|200", "1|300", "2|100", "2|200");
  EXPECT_THAT(land.Current("tax", "FloorOrder, CalculatedArea"), flats);

  for (const ParcelReference& flat : land.Find("tax"))
    land.Edit(CopyLinesToParcelType, {.parents = {flat}, .record = land.record, .targetClass = "lots"});
  // The tax parcels are whole by now, so the five seeds that grow here are the copies in lots.
  EXPECT_EQ(land.Edit(ReconstructFromSeeds, {-1, -1, 31, 11}), 5);
  EXPECT_THAT(land.Current("lots", "FloorOrder, CalculatedArea"), flats);
  EXPECT_THAT(land.Errors(), IsEmpty());
}

TEST(ParcelEditing, AFlatOnTheLinesOfAnotherFloorComesBackWhole) {
  Cadastre land;
  const auto draw = [&](const Vertices& corners, int floor) {
    for (size_t i = 0; i < corners.size(); ++i)
      land.Add("tax_lines", Line({corners[i], corners[(i + 1) % corners.size()]}), {{"FloorOrder", floor}});
  };
  draw(Corners(0, 0, 20, 20), 0);
  // This line of floor 2 crosses the middle of the flat and would halve it to 200 if it counted as
  // a wall.
  land.Add("tax_lines", Line({{10, 0}, {10, 20}}), {{"FloorOrder", 2}});
  // Floor 1 has lines of its own, but none near the flat, which has to use those of floor 0.
  draw(Corners(50, 0, 60, 10), 1);
  const ParcelReference flat = land.Add("tax", Box(0, 0, 20, 20), {{"FloorOrder", 1}});
  land.Edit(parcels::CompleteParcels);
  land.Edit(ShrinkToSeed, {flat});
  land.Edit(ReconstructFromSeeds, Envelope{-1, -1, 99, 99});
  EXPECT_NEAR(Area(land.ShapeOf(flat)), 400, 0.1);
}

TEST(ParcelEditing, ALineThatWasTakenAwayStaysAwayWhenItsParcelShrinks) {
  Cadastre land;
  const ParcelReference parcel = land.Survey("tax", Corners(0, 0, 20, 10));
  // Row 2 is the side x = 20. If ShrinkToSeed drew it again, the parcel would come back with 200
  // and not reach the new side at x = 25.
  Delete(land.Open("tax_lines"), 2);
  for (const Variant& side : {Line({{20, 0}, {25, 0}}), Line({{25, 0}, {25, 10}}), Line({{25, 10}, {20, 10}})})
    land.Add("tax_lines", side);
  land.Edit(ShrinkToSeed, {parcel});
  land.Edit(ReconstructFromSeeds, Envelope{-1, -1, 99, 99});
  EXPECT_NEAR(Area(land.ShapeOf(parcel)), 250, 0.1);
}

TEST(ParcelEditing, HeightsComeFromTheLinesAndFromTheNearestSide) {
  Cadastre land(kHillside);
  const auto heights = [&](const char* table) {
    std::set<double> found;
    for (const Shape& shape : ShapesIn(land.Open(table), "RetiredByRecord IS NULL")) {
      for (size_t i = 0; i < shape.VertexCount(); ++i) found.insert(std::round(10 * shape.VertexAt(i).z) / 10);
    }
    return found;
  };
  const ParcelReference parcel = land.Survey("tax", Corners(0, 0, 40, 10));
  land.Edit(ShrinkToSeed, {parcel});
  // The ground rises from 100 at x = 0 to 104 at x = 40. The seed takes the height of the middle,
  // and Build returns to those of the lines.
  EXPECT_THAT(heights("tax"), ElementsAre(102));
  land.Edit(Build, nullptr, land.record);
  EXPECT_THAT(heights("tax"), ElementsAre(100, 104));

  // The corners (10, 1) and (30, 1) of the notch lie inside the parcel, where no line gives a
  // height. The side below them supplies 101 and 103.
  const Shape flat = Ground{"", kHillside.code, kHillside.corner, 1}.Place(ShapeOf(Box(10, -5, 30, 1)));
  land.Edit(Clip, {.parents = {parcel}, .record = land.record, .polygon = flat});
  land.Edit(Merge, {.parents = land.Find("tax"), .record = land.record, .targetClass = "lots"});
  for (const char* table : {"lots", "lots_lines"})
    EXPECT_THAT(heights(table), IsSubsetOf({100, 101, 103, 104})) << table;
  EXPECT_THAT(land.Find("land_points"), SizeIs(4));
  EXPECT_THAT(land.Errors(), IsEmpty());
}

TEST(ParcelEditing, MergeAddsStatedAreasAndRetiresWhatLayBetween) {
  Neighbours land;
  // A parent that is named twice counts once: 102 + 210 = 312. The owner is that of the larger
  // parcel.
  land.Edit(Merge, {.parents = {land.west, land.east, land.west},
                    .record = land.record,
                    .targetClass = "tax",
                    .overrides = Overrides("Name", "Both")});
  EXPECT_THAT(land.Current("tax", "Name, owner, StatedArea, CalculatedArea, CreatedByRecord"),
              ElementsAre("Both|Bob|312|300|" + GuidText(land.record)));
  // Only the shared side retires with the parents. Its end points stay because outer lines still
  // end there.
  EXPECT_EQ(land.Counts(), "1 6 6");
  EXPECT_EQ(land.Counts(Format("RetiredByRecord = '%s'", land.record)), "2 1 0");
  EXPECT_THAT(land.Errors(), IsEmpty());

  // Into another type, in two parts, and without a record.
  const ParcelReference far = land.Survey("tax", Corners(50, 0, 60, 10), Stated(1000, kSquareFeet));
  land.Set(land.Find("tax_lines").front(), {{"Distance", 10.01}});
  // Without a record the parents and their lines are deleted, not retired; the 2 parcels and 1
  // line that remain in the tax tables are those of the first merge. The owner is null because
  // into names far, although it is the smaller parcel.
  land.Edit(Merge, {.parents = land.Find("tax"),
                    .targetClass = "lots",
                    .into = far.id,
                    .areaUnit = kSquareMetres,
                    .overrides = Overrides("FloorOrder", 2)});
  EXPECT_THAT(land.Current("lots", "owner, use, CalculatedArea"), ElementsAre("null|1|400"));
  EXPECT_NEAR(ValueOf(land.Open("lots"), 1, "StatedArea").Number(), 312 + 92.90304, 1e-9);
  EXPECT_THAT(land.Current("lots_lines", "FloorOrder"), Each("2"));
  EXPECT_THAT(land.Find("lots_lines", "Distance = 10.01"), SizeIs(1));
  EXPECT_EQ(land.Counts("1 = 1"), "2 1 10");
  EXPECT_THAT(land.Errors(), IsEmpty());
}

TEST(ParcelEditing, AStatedAreaThatCannotBeKnownIsNull) {
  // In turn: a stated area is missing; no unit is asked for and the parents have different ones; a
  // parent's unit cannot be converted; the unit asked for cannot. The calculated area depends on
  // none of this.
  const std::pair<Values, int32_t> cases[] = {{{{"StatedArea", nullptr}}, kSquareMetres},
                                              {Stated(5, kSquareFeet), -1},
                                              {Stated(5, 4711), kSquareMetres},
                                              {{}, 4711}};
  for (const auto& [values, unit] : cases) {
    Neighbours land;
    land.Set(land.east, values);
    land.Edit(Merge,
              {.parents = {land.west, land.east}, .record = land.record, .targetClass = "tax", .areaUnit = unit});
    EXPECT_THAT(land.Current("tax", "StatedArea, StatedAreaUnit, CalculatedArea"), ElementsAre("null|null|300"));
  }
}

TEST(ParcelEditing, ClipSharesOutTheStatedAreaOfWhatItEnters) {
  // The road leaves 10 x 10 of east on its left, covers 5 x 10 and leaves 5 x 10 on its right. The
  // stated area is shared by size, 210 x 50 / 200 = 52.5, and the two parts outside become parcels
  // of their own.
  const std::pair<int32_t, std::vector<String>> cases[] = {
      {kKeepInside, {"Ann|102|100", "Bob|52.5|50"}},
      {kKeepOutside, {"Ann|102|100", "Bob|105|100", "Bob|52.5|50"}},
      {kKeepBoth, {"Ann|102|100", "Bob|105|100", "Bob|52.5|50", "Bob|52.5|50"}},
  };
  for (const auto& [option, expected] : cases) {
    Neighbours land;
    const ParcelReference road = land.Survey("lots", Corners(20, -5, 25, 15));
    // This enters west by only 2 mm, which does not count as a cut: west keeps its row, id and
    // stated area under each option.
    const Shape graze = ShapeOf(Box(-5, 0, 0.002, 10));
    land.Edit(Clip, {.parents = {land.west, land.east},
                     .record = land.record,
                     .clippers = {road},
                     .polygon = graze,
                     .option = option});
    EXPECT_THAT(land.Current("tax", "owner, StatedArea, CalculatedArea"),
                ::testing::UnorderedElementsAreArray(expected));
    EXPECT_EQ(land.Find("tax").front().id, land.west.id);
    EXPECT_EQ(land.Find("lots").front().id, road.id);
    EXPECT_THAT(land.Errors(), IsEmpty());
  }
}

TEST(ParcelEditing, ClipCutsNoHairlineOutOfANarrowParcel) {
  Cadastre land;
  const ParcelReference wedge = land.Survey("tax", {{0, 0}, {20, 0}, {20, 0.004}});
  // The wedge is about 1.3 mm high at this place, too thin for a piece, so nothing is left to clip
  // and the call is refused.
  const Shape across = ShapeOf(Box(6.5, -5, 6.6, 5));
  EXPECT_EQ(land.Attempt(Clip, {.parents = {wedge}, .record = land.record, .polygon = across}), E_INVALIDARG);
}

TEST(ParcelEditing, ClipLeavesNoNeedleBesideASide) {
  Cadastre land;
  const ParcelReference parcel = land.Survey("tax", Corners(0, 0, 100, 10));
  const Shape above = ShapeOf(Polygon({{{0, 0}, {100, 0.008}, {100, 20}, {0, 20}}}));
  land.Edit(Clip, {.parents = {parcel}, .record = land.record, .polygon = above});
  // Up to there they are less than three tolerances apart.
  EXPECT_NEAR(land.ShapeOf(land.Find("tax").back()).Bounds().xMin, 37.5, 0.1);
}

TEST(ParcelEditing, ClipMeetsTheCornersThatItAllButTouches) {
  Cadastre land;
  const Parcels parents{land.Survey("tax", Corners(0, 0, 10, 10)), land.Survey("tax", Corners(0, 10, 10, 20))};
  // Only when its end has been drawn to the side does it come near the common corner.
  const Shape triangle = ShapeOf(Polygon({{{6, 2}, {9.9973, 10.0048}, {2, 15}}}));
  land.Edit(Clip, {.parents = parents, .record = land.record, .polygon = triangle});
  for (const ParcelReference& parcel : land.Find("tax")) {
    for (const Shape& side : SegmentsOf(land.ShapeOf(parcel))) EXPECT_GT(Length(side), 0.003);
  }
}

TEST(ParcelEditing, TransferTakesLandAndStatedAreaFromOneNeighbourToTheOther) {
  Neighbours land;
  const ParcelReference north = land.Survey("tax", Corners(10, 10, 30, 20), Stated(200));
  const ParcelReference strip = land.Survey("lots", Corners(10, 0, 12, 10), Stated(21));
  EXPECT_EQ(land.Attempt(TransferParcel, {.parcel = strip, .targets = {north, land.west}, .record = land.record}),
            E_INVALIDARG);
  // The strip lies in east and touches west along 10 m, but north along only 2 m. West therefore
  // gets all of it, and north stays as it was although both lists name it. The stated 21 moves
  // whole: 102 + 21 and 210 - 21.
  land.Edit(TransferParcel,
            {.parcel = strip, .sources = {land.east, north}, .targets = {north, land.west}, .record = land.record});
  EXPECT_THAT(land.Current("tax", "owner, StatedArea, CalculatedArea"),
              ElementsAre("null|200|200", "Ann|123|120", "Bob|189|180"));
  EXPECT_THAT(land.Find("lots"), IsEmpty());
  EXPECT_THAT(land.Find("lots_lines"), IsEmpty());
  EXPECT_THAT(land.Errors(), IsEmpty());
}

TEST(ParcelEditing, CopiedLinesAndSeedsBuildTheSameLandInAnotherType) {
  Neighbours land;
  land.Set(land.Find("tax_lines").front(), {{"Distance", 10.01}, {"FloorOrder", 3}});
  land.Edit(CopyLinesToParcelType, {.parents = {land.west, land.east},
                                    .record = land.record,
                                    .targetClass = "lots",
                                    .subtype = 2,
                                    .retireParents = true,
                                    .polygonAttributes = true,
                                    .overrides = Overrides("deed", "D7")});
  // The parents retire with their lines, but the points stay because the copied lines end at them.
  EXPECT_EQ(land.Counts(), "0 0 6");
  // The shared side is copied once, hence 7. Distance goes along even without lineAttributes;
  // FloorOrder does not.
  EXPECT_THAT(land.Current("lots_lines", "Distance, FloorOrder"),
              ::testing::AllOf(SizeIs(7), ::testing::Contains("10.01|null")));
  // Build grows the copied seeds. Owner comes from the parents, deed from the override and use
  // from the subtype, while the stated area is not taken over.
  land.Edit(Build, nullptr, kNullGuid);
  EXPECT_THAT(land.Current("lots", "owner, deed, use, StatedArea, CalculatedArea"),
              ElementsAre("Ann|D7|2|null|100", "Bob|D7|2|null|200"));
  EXPECT_THAT(land.Errors(), IsEmpty());
}

TEST(ParcelEditing, AParcelIsBuiltAnewFromItsOwnLines) {
  Neighbours land;
  land.Edit(CopyLinesToParcelType, {.parents = {land.west},
                                    .record = land.record,
                                    .targetClass = "tax",
                                    .retireParents = true,
                                    .polygonAttributes = true});
  land.Edit(Build, nullptr, land.record);
  // Bob comes first because Ann's parcel has a new row after his.
  EXPECT_THAT(land.Current("tax", "owner, CalculatedArea"), ElementsAre("Bob|200", "Ann|100"));
  EXPECT_EQ(land.Counts(), "2 7 6");
  EXPECT_THAT(land.Errors(), IsEmpty());
}

TEST(ParcelEditing, LandThatCopiedParcelsEncloseIsNoParcelOfTheirNewType) {
  Cadastre land;
  const auto unit = query<IUnitOfWork>(land.Get());
  // Each edit is an operation of its own. The parameters are deduced, so a braced argument has to
  // name its type, as LineCopy does below.
  const auto edit = [&](auto... arguments) {
    unit->StartOperation();
    land.Edit(arguments...);
    unit->StopOperation();
  };
  land.Add("tax_lines", Line({{0, 0}, {30, 0}, {30, 30}, {0, 30}, {0, 0}}));
  land.Add("tax_lines", Line({{10, 10}, {20, 10}, {20, 20}, {10, 20}, {10, 10}}));
  edit(Build, nullptr, land.record);
  // This is the land round the inner square, 900 - 100 = 800. Its copied lines close round the
  // hole as well, and Build must not take that for a second lot.
  const Parcels ring = {land.At("tax", 5, 5)};
  edit(CopyLinesToParcelType, LineCopy{.parents = ring, .record = land.record, .targetClass = "lots"});
  for (int twice = 0; twice < 2; ++twice) {
    edit(Build, nullptr, land.record);
    EXPECT_THAT(land.Current("lots", "CalculatedArea"), ElementsAre("800"));
  }
  // Nor once an adjustment has moved both, or the lots that they were copied from are gone.
  const ParcelReference corner = land.At("land_points", 10, 10);
  land.Add("land_adjustment_vectors", Line({{10, 10}, {10.3, 10}}), {{"PointId", GuidText(corner.id)}});
  edit(ApplyLeastSquares, 0.02, true);
  edit(Build, nullptr, land.record);
  EXPECT_THAT(land.Find("lots"), SizeIs(1));
  edit(DeleteParcels, land.Find("tax"));
  edit(Build, nullptr, land.record);
  EXPECT_THAT(land.Find("lots"), SizeIs(1));
}

TEST(ParcelEditing, LinesCopiedForOneParcelServeItsNeighbourToo) {
  Neighbours land;
  for (const ParcelReference& parcel : {land.west, land.east}) {
    land.Edit(CopyLinesToParcelType,
              {.parents = {parcel}, .record = land.NewRecord(), .targetClass = "lots", .lineAttributes = true});
  }
  // The second copy has to use the side at x = 10 that the first one made; otherwise there would
  // be 8.
  EXPECT_THAT(land.Find("lots_lines"), SizeIs(7));
}

TEST(ParcelEditing, ALineThatBoundsAParcelInPartIsSplitWhereItCeasesTo) {
  Cadastre land;
  land.Add("tax_lines", Line({{0, 0}, {0, 30}}), {{"Direction", 0}, {"Distance", 30.3}});
  const ParcelReference south = land.Survey("tax", Corners(0, 0, 10, 10)),
                        north = land.Survey("tax", Corners(0, 10, 10, 30)),
                        west = land.Survey("tax", Corners(-10, 10, 0, 30));
  // The long line lies beside south for 10 m and between north and west for 20 m. Merging these
  // two removes the 20 m and leaves 30.3 x 10 / 30 = 10.1 for the rest.
  land.Edit(Merge, {.parents = {north, west}, .record = land.record, .targetClass = "tax"});
  EXPECT_THAT(Rows(land.Open("tax_lines"), "Direction, Distance, shape", "RetiredByRecord IS NULL AND Distance > 0"),
              ElementsAre(::testing::StartsWith("0|10.1|")));
  land.Edit(DeleteParcels, {south});
  EXPECT_THAT(land.Find("tax_lines", "RetiredByRecord IS NULL AND Distance > 0"), IsEmpty());
  EXPECT_THAT(land.Errors(), IsEmpty());
}

TEST(ParcelEditing, AParcelChangesItsTypeWithItsIdsAndLines) {
  Neighbours land;
  land.Edit(AssignFeaturesToRecord, {land.west}, land.record, false);
  const auto lines = land.Current("tax_lines", "global_id");
  land.Edit(ChangeParcelType, {land.west}, "lots", 2);
  EXPECT_THAT(land.Current("lots", "global_id, CreatedByRecord, owner, use, StatedArea"),
              ElementsAre(Format("%s|%s|Ann|2|102", land.west.id, land.record)));
  // East needs all 4 of its sides, so the shared one now exists in both types, here and among the
  // 4 in lots_lines.
  EXPECT_EQ(land.Counts("1 = 1"), "1 4 6");
  EXPECT_THAT(land.Find("lots_lines"), SizeIs(4));
  EXPECT_THAT(land.Errors(), IsEmpty());

  land.Edit(ChangeParcelType, land.Find("lots"), "tax", -1);
  // On the way back the shared side must not be doubled, and the lines have their first ids again,
  // though perhaps in another order.
  EXPECT_THAT(land.Current("tax_lines", "global_id"), ::testing::UnorderedElementsAreArray(lines));
  EXPECT_THAT(land.Find("lots_lines"), IsEmpty());

  // The deed has no field to go to in tax, and the change fails rather than lose it.
  const ParcelReference lot = land.Survey("lots", Corners(50, 0, 60, 10), {{"deed", "D7"}});
  const HRESULT moved = land.Attempt(ChangeParcelType, {lot}, "tax", -1);
  EXPECT_EQ(moved, E_FAIL);
  EXPECT_THAT(Explain(moved), HasSubstr("'deed'"));

  // A parcel with attachments or related rows cannot change its type either. The row number of
  // west is looked up because the two changes above may have given it another.
  const ComPtr<IAttachments> files = land.Open("tax")->GetAttachments();
  files->Add(2, {.name = "deed.txt", .contentType = "text/plain", .data = "mine"});
  EXPECT_EQ(land.Attempt(ChangeParcelType, {land.east}, "lots", -1), E_FAIL);

  const auto papers = query<ITable>(land.RelateManyToMany("papers", land.Open("land_records"), land.Open("tax")));
  const String west = Rows(land.Open("tax"), "object_id", Format("global_id = '%s'", land.west.id)).at(0);
  Insert(papers, {{"origin_id", 1}, {"destination_id", std::stoll(west)}});
  EXPECT_EQ(land.Attempt(ChangeParcelType, {land.west}, "lots", -1), E_FAIL);
}

TEST(ParcelEditing, DuplicatesAreNumberedAndOverlapOnlyOnOneFloor) {
  Neighbours land;
  // An entry leads from its first table and field to its second. The latter one runs from lots to
  // tax, the opposite way, so its unknown field does no harm.
  const std::vector<FieldMapEntry> map = {{"tax", "owner", "lots", "deed"}, {"lots", "nothing", "tax", "owner"}};
  land.Edit(DuplicateParcels, {.parcels = {land.west},
                               .record = land.record,
                               .targetClass = "lots",
                               .count = 3,
                               .updateField = "FloorOrder",
                               .start = 10,
                               .increment = 5,
                               .fields = map});
  EXPECT_THAT(land.Current("lots", "FloorOrder, deed, StatedArea"),
              ElementsAre("10|Ann|102", "15|Ann|102", "20|Ann|102"));
  EXPECT_THAT(land.Find("lots_lines"), SizeIs(12));
  EXPECT_THAT(land.Errors(), IsEmpty());
  land.Edit(DuplicateParcels, {.parcels = {land.east},
                               .record = land.record,
                               .targetClass = "tax",
                               .updateField = "Name",
                               .start = 10,
                               .increment = 5});
  EXPECT_THAT(Rows(land.Open("tax"), "Name", "object_id = 3"), ElementsAre("10"));
  // The copy lies on east, in the same type and on the same floor, so rows 2 and 3 overlap by 20 x
  // 10.
  EXPECT_THAT(land.Errors(), ElementsAre("1 2 3 area 200.000"));
}

TEST(ParcelEditing, HistoryTakesLinesAndPointsAlongAndBringsThemBack) {
  Neighbours land;
  // A fixed point does not retire. Of the points that only west uses, (0, 0) therefore stays and
  // (0, 10) goes, which leaves 5 of 6.
  land.Set(land.At("land_points", 0, 0), {{"IsFixed", 1}});
  const ParcelReference seed = land.Add("tax", Box(70, 0, 71, 1), {{"IsSeed", 1}});
  const auto before = land.Everything();
  // Its neighbour needs this side and this corner.
  const ParcelReference side = land.At("tax_lines", 10, 5), corner = land.At("land_points", 10, 0);
  land.Edit(UpdateParcelHistory, {land.west, side, corner, seed}, true, land.record);
  EXPECT_EQ(land.Counts(), "1 4 5");
  EXPECT_THAT(land.Errors(), IsEmpty());

  const Guid other = land.NewRecord();
  const auto retired = land.Everything();
  // What is already retired keeps the record that it was retired by.
  land.Edit(UpdateParcelHistory, {land.west, seed}, true, other);
  EXPECT_EQ(land.Everything(), retired);
  land.Edit(ReassignFeaturesToRecord, land.record, other, true);
  EXPECT_EQ(land.Counts(Format("RetiredByRecord = '%s'", other)), "2 3 1");
  EXPECT_THAT(land.Find("land_records", ""), SizeIs(1));
  land.Edit(UpdateParcelHistory, {land.west, seed}, false, kNullGuid);
  EXPECT_EQ(land.Everything(), before);

  // Its lines still belong to the record that they went with.
  land.Set(land.Find("tax_lines").front(), {{"Distance", 10.01}});
  const Guid wrong = land.NewRecord();
  land.Edit(UpdateParcelHistory, {land.west}, true, wrong);
  // Only the parcel moves to the other record. When it returns, its old lines must still be found,
  // with the distance 10.01, and not be drawn anew.
  land.Edit(AssignFeaturesToRecord, {land.west}, other, true);
  land.Edit(UpdateParcelHistory, {land.west}, false, kNullGuid);
  EXPECT_THAT(land.Current("tax_lines", "Distance"), ::testing::Contains("10.01"));
}

TEST(ParcelEditing, WhatComesBackUsesThePointsOfItsNewNeighbours) {
  Neighbours land;
  land.Edit(UpdateParcelHistory, {land.west, land.east}, true, land.record);
  land.Survey("tax", Corners(-10, 0, 0, 10));
  land.Edit(UpdateParcelHistory, {land.west}, false, kNullGuid);
  // The new neighbour has its own points at (0, 0) and (0, 10), and west must use those. Only (10,
  // 0) and (10, 10) come back beside the new 4.
  EXPECT_EQ(land.Counts(), "2 7 6");
  EXPECT_THAT(land.Errors(), IsEmpty());
}

TEST(ParcelEditing, WhatComesBackWithItsLinesBringsNoneTwice) {
  Cadastre land;
  for (const double y : {0, 10}) land.Add("tax_lines", Line({{0, y}, {20, y}}));
  const ParcelReference west = land.Survey("tax", Corners(0, 0, 10, 10));
  land.Survey("tax", Corners(10, 0, 20, 10));
  land.Edit(UpdateParcelHistory, {west}, true, land.record);
  Parcels gone = land.Find("tax_lines", "RetiredByRecord IS NOT NULL");
  gone.push_back(west);
  // The list names the retired lines as well as the parcel that brings them back by itself. Two
  // lines of 20 m and three of 10 m make 70; any that came twice would add to it.
  land.Edit(UpdateParcelHistory, gone, false, kNullGuid);
  double length = 0;
  for (const ParcelReference& line : land.Find("tax_lines")) length += Length(land.ShapeOf(line));
  EXPECT_NEAR(length, 70, 0.01);
  EXPECT_THAT(land.Errors(), IsEmpty());
}

TEST(ParcelEditing, FeaturesOfARecordThatIsGoneCanBeHandedToAnother) {
  Neighbours land;
  const Guid gone = land.NewRecord(), unknown = NewGuid();
  land.Edit(AssignFeaturesToRecord, {land.west}, gone, false);
  Delete(land.Open("land_records"), 2);
  EXPECT_EQ(land.Attempt(ReassignFeaturesToRecord, unknown, land.record, true), E_NOT_FOUND);
  // The row of this record is deleted, but west still refers to it. That is enough to hand its
  // features over, while an id that nothing refers to is not found.
  land.Edit(ReassignFeaturesToRecord, gone, land.record, true);
  EXPECT_THAT(land.Current("tax", "CreatedByRecord"), ElementsAre(GuidText(land.record), "null"));
}

TEST(ParcelEditing, DeletingLeavesWhatAnotherParcelOrAConnectionUses) {
  Neighbours land;
  land.Add("land_connections", Line({{30, 0}, {40, 0}}));
  land.Edit(UpdateParcelHistory, {land.west}, true, land.record);
  land.Edit(DeleteParcels, {land.east});
  // West keeps its 4 lines and 4 points, the shared side among them, and the connection keeps (30,
  // 0).
  EXPECT_EQ(land.Counts("1 = 1"), "1 4 5");
  land.Edit(DeleteParcels, {land.west});
  EXPECT_EQ(land.Counts("1 = 1"), "0 0 1");

  // What is retired has kept its own lines and points.
  const ParcelReference old = land.Survey("tax", Corners(50, 0, 60, 10));
  land.Edit(UpdateParcelHistory, {old}, true, land.record);
  const auto before = land.Everything();
  // The copy lies exactly on the retired parcel. Deleting it must not take the lines and points of
  // the old one.
  land.Edit(DuplicateParcels, {.parcels = {old}, .record = land.record, .targetClass = "tax"});
  land.Edit(DeleteParcels, land.Find("tax"));
  EXPECT_EQ(land.Everything(), before);
}

TEST(ParcelEditing, SplitLinesSharesOutTheDistanceOfStraightOnes) {
  Cadastre land;
  land.Add("tax_lines", Line({{0, 0}, {20, 0}}), {{"Direction", 90}, {"Distance", 20.2}});
  land.Add("tax_lines", Line({{20, 0}, {20, 10}, {0, 10}, {0, 0}}), {{"Direction", 270}, {"Distance", 20}});
  land.Edit(Build, nullptr, kNullGuid);
  // The cutter starts 0.5 mm short of the first line and still has to split it.
  const Shape cutter = ShapeOf(Line({{5, 0.0005}, {5, 12}}));
  land.Edit(SplitLines, land.Find("tax"), cutter, land.record);
  // 20.2 x 5 / 20 = 5.05. The second line has bends, which one direction and distance cannot
  // describe, so both halves lose theirs.
  EXPECT_THAT(land.Current("tax_lines", "Direction, Distance"),
              ElementsAre("90|5.05", "90|15.15", "null|null", "null|null"));
  EXPECT_THAT(land.Find("land_points"), SizeIs(4));
  EXPECT_THAT(land.Errors(), IsEmpty());
}

TEST(ParcelEditing, ALineThatIsSplitBesideACornerIsSplitThere) {
  Cadastre land;
  const ParcelReference east = land.Survey("tax", Corners(10, 0, 30, 20));
  land.Survey("tax", Corners(0, 10, 10, 20));
  const ParcelReference south = land.Survey("tax", Corners(0, 0, 10, 10));
  // The cut runs 1.6 mm from (10, 10), where the two western parcels meet. It has to be made at
  // that corner, so that the upper parcel has a side ending exactly there once the others are
  // deleted.
  land.Edit(SplitLines, {east}, ShapeOf(Line({{5, 10.0016}, {15, 10.0016}})), land.record);
  land.Edit(DeleteParcels, {south, east});
  land.Edit(ShrinkToSeed, land.Find("tax"));
  EXPECT_EQ(land.Edit(ReconstructFromSeeds, Envelope{-1, -1, 31, 21}), 1);
}

TEST(ParcelEditing, ALabelGoesToTheSideOfTheParcelNamedFirst) {
  Neighbours land;
  land.Edit(SetParcelLineLabelPositions, {land.east, land.west});
  // The second line is the shared side. It alone depends on the order of the parcels, and the 2
  // comes from naming east first.
  EXPECT_THAT(land.Current("tax_lines", "LabelPosition"), ElementsAre("1", "2", "1", "1", "1", "1", "1"));
}

TEST(ParcelEditing, MergedPointsTakeLinesAndParcelsAlong) {
  Neighbours land;
  const auto point = [&](double x, double y) { return land.At("land_points", x, y).id; };
  const std::vector<Guid> side = {point(10, 10), point(10, 0)}, across = {point(0, 0), point(30, 10)},
                          beyond = {point(0, 0), land.Add("land_points", Point(15, 5)).id};
  const auto before = land.Everything();
  MergedPoints merge =
      land.Edit(MergeParcelPoints, {.points = beyond, .preserve = beyond[1], .removeLines = true, .preview = true});
  // With (0, 0) moved to (15, 5), west would cross its own side at x = 10.
  EXPECT_TRUE(merge.corrupted && !merge.collapsed);
  EXPECT_EQ(land.Attempt(MergeParcelPoints, {.points = beyond, .preserve = beyond[1], .removeLines = true}), E_FAIL);
  EXPECT_EQ(land.Attempt(MergeParcelPoints, {.points = side}), E_FAIL);
  land.Set({across[1], "land_points"}, {{"IsFixed", 1}});
  EXPECT_EQ(land.Attempt(MergeParcelPoints, {.points = across, .removeLines = true}), E_INVALIDARG);
  merge = land.Edit(MergeParcelPoints, {.points = side, .location = beyond[1], .removeLines = true, .preview = true});
  EXPECT_TRUE(merge.collapsed && !merge.corrupted);
  // Both parcels change, with the four lines that lead to the two points and the one point that is
  // left.
  EXPECT_THAT(merge.shapes, SizeIs(2 + 4 + 1));
  EXPECT_EQ(land.Everything(), before);

  land.Edit(MergeParcelPoints,
            {.points = side, .location = beyond[1], .overrides = Overrides("Name", "P9"), .removeLines = true});
  // Both parcels become triangles, 10 x 15 / 2 = 75, and the stated areas are left alone.
  EXPECT_THAT(land.Current("tax", "StatedArea, CalculatedArea"), ElementsAre("102|75", "210|75"));
  EXPECT_EQ(land.Counts("1 = 1"), "2 6 6");
  // Where preserve is not given, the first of the points survives.
  EXPECT_EQ(land.Find("land_points", "Name = 'P9'").at(0).id, side[0]);
  EXPECT_THAT(land.Errors(), IsEmpty());
}

TEST(ParcelEditing, WhatIsRefusedChangesNothing) {
  Neighbours land;
  // The lot lies across x = 10, over parts of west and east, so neither can come into lots without
  // overlapping it.
  const ParcelReference old = land.Survey("tax", Corners(50, 0, 60, 10)),
                        lot = land.Survey("lots", Corners(5, 5, 15, 15));
  const ParcelReference seed = land.Add("tax", Box(70, 0, 71, 1), {{"IsSeed", 1}}),
                        line = land.Find("tax_lines").front();
  land.Edit(UpdateParcelHistory, {old}, true, land.record);
  const ParcelReference whole = land.Survey("tax", Corners(80, 0, 90, 10));
  const Shape half = ShapeOf(Box(80, 0, 85, 10));
  // The halves now lie on the land of the retired whole, which therefore cannot be brought back.
  land.Edit(Clip, {.parents = {whole}, .record = land.record, .polygon = half});
  const Shape far = ShapeOf(Box(100, 0, 110, 10)), cutter = ShapeOf(Line({{5, -5}, {5, 15}}));
  const Guid record = land.record, none = kNullGuid;
  const auto merge = [&](const ParcelReference& other, const Guid& by, const char* target = "tax",
                         IPropertySet* overrides = nullptr) {
    return land.Attempt(Merge,
                        {.parents = {land.west, other}, .record = by, .targetClass = target, .overrides = overrides});
  };
  const auto before = land.Everything();
  // The attempts run one after another while the array is filled, before the first comparison.
  // Each is to be refused, so none can disturb the next.
  const std::pair<HRESULT, HRESULT> cases[] = {
      {merge(land.west, record), E_INVALIDARG},
      {merge(old, record), E_INVALIDARG},
      {merge(seed, record), E_INVALIDARG},
      {merge(line, record), E_INVALIDARG},
      {merge({none, "tax"}, record), E_INVALIDARG},
      {merge({lot.id, "tax"}, record), E_NOT_FOUND},
      {merge({lot.id, "wells"}, record), E_NOT_FOUND},
      {merge(land.east, NewGuid()), E_NOT_FOUND},
      {merge(land.east, record, "land_points"), E_INVALIDARG},
      {merge(land.east, record, "lots"), E_INVALIDARG},
      {merge(land.east, record, "tax", Overrides("colour", 1)), E_NO_SUCH_FIELD},
      // Its land would have no parcel.
      {merge(land.east, record, "tax", Overrides("RetiredByRecord", GuidText(record))), E_INVALIDARG},
      {merge(land.east, record, "tax", Overrides("IsSeed", 1)), E_INVALIDARG},
      {land.Attempt(Clip, {.parents = {land.west}, .record = record}), E_INVALIDARG},
      {land.Attempt(Clip, {.parents = {land.west}, .record = record, .polygon = far, .option = kKeepInside}),
       E_INVALIDARG},
      {land.Attempt(Clip, {.parents = {land.west}, .record = record, .polygon = cutter}), E_INVALIDARG},
      {land.Attempt(Clip, {.parents = {land.west}, .record = record, .clippers = {lot}, .option = 3}), E_INVALIDARG},
      {land.Attempt(TransferParcel, {.parcel = lot, .sources = {land.west}, .targets = {land.east}, .record = record}),
       E_INVALIDARG},
      {land.Attempt(ChangeParcelType, {land.west}, "lots", -1), E_INVALIDARG},
      {land.Attempt(DuplicateParcels, {.parcels = {land.west}, .record = record, .targetClass = "lots", .subtype = 7}),
       E_INVALIDARG},
      {land.Attempt(DuplicateParcels,
                    {.parcels = {land.west}, .record = record, .targetClass = "lots", .count = 10'001}),
       E_INVALIDARG},
      {land.Attempt(DuplicateParcels, {.parcels = {land.west}, .targetClass = "lots"}), E_INVALIDARG},
      {land.Attempt(CopyLinesToParcelType, {.parents = {land.west},
                                            .targetClass = "lots",
                                            .retireParents = true,
                                            .lineAttributes = true,
                                            .polygonAttributes = true}),
       E_INVALIDARG},
      {land.Attempt(UpdateParcelHistory, {land.west}, true, none), E_INVALIDARG},
      {land.Attempt(UpdateParcelHistory, {whole}, false, none), E_INVALIDARG},
      {land.Attempt(ReassignFeaturesToRecord, record, none, true), E_INVALIDARG},
      {land.Attempt(ReassignFeaturesToRecord, record, record, true), E_INVALIDARG},
      {land.Attempt(DeleteParcels, {land.west, {NewGuid(), "tax"}}), E_NOT_FOUND},
      {land.Attempt(AnalyzeByLeastSquares, {}, kFreeAdjustment, 0.001), E_FAIL},
  };
  for (size_t i = 0; i < std::size(cases); ++i) EXPECT_EQ(cases[i].first, cases[i].second) << "case " << i;
  EXPECT_EQ(land.Everything(), before);
}

TEST(ParcelEditing, OutsideAUnitOfWorkItOnlyTells) {
  Neighbours land;
  land.Edit(ShrinkToSeed, {land.west});
  // From here on no unit of work is open. The calls still work out their results, such as the 1
  // seed that would grow, but write nothing.
  land.unit.Commit();
  const auto before = land.Everything();
  EXPECT_EQ(land.Edit(ReconstructFromSeeds, {-1, -1, 31, 11}), 1);
  land.Edit(DeleteParcels, {land.east});
  EXPECT_EQ(land.Everything(), before);
}

}  // namespace
}  // namespace kelvo::test
