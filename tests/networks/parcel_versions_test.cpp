// Clerks who work on one fabric in versions of their own.

#include "../geodatabase/version_helpers.h"
#include "base/text.h"
#include "geodatabase/attachments.h"
#include "geometry/measure.h"
#include "support/cadastre.h"

namespace kelvo::test {
namespace {

using namespace parcels;
using ::testing::Each;
using ::testing::ElementsAre;
using ::testing::IsEmpty;
using ::testing::SizeIs;

// The version is branched off first and the view is then opened on its workspace, so Branch has to
// stay ahead of CadastreView among the bases. What a clerk edits stays in that version until Post.
struct Clerk : Branch, CadastreView {
  Clerk(const Cadastre& land, const char* name)
      : Branch(Create(land.Get(), name)), CadastreView(land.ground, workspace) {
    // Made in the clerk's own version, so Ann's edits and Bob's are entered under different
    // records.
    record = NewRecord();
  }

  using CadastreView::Find;
  using CadastreView::Open;

  void Post() const { (*this)->Post(""); }
};

// Two tax parcels side by side, of 10 m and 20 m, and two clerks who have seen them.
class Clerks : public ::testing::Test {
 protected:
  // Parcels, lines and points, in that order. The two parcels of the fixture give "2 7 6", as the
  // side and the corners between them count once.
  String Counts(const CadastreView& in) const {
    return Format("%d %d %d", in.Find("tax").size(), in.Find("tax_lines").size(), in.Find("land_points").size());
  }

  // Members are built in this order: the parcels must be in the land before the clerks branch off,
  // or their versions would start without them.
  Cadastre land;
  const ParcelReference west = land.Survey("tax", Corners(0, 0, 10, 10)),
                        east = land.Survey("tax", Corners(10, 0, 30, 10));
  const Clerk ann{land, "ann"}, bob{land, "bob"};
};

TEST_F(Clerks, LeaveEachSideAndEachCornerOnce) {
  for (const bool reconciles : {true, false}) {
    SCOPED_TRACE(reconciles);
    // Each round adds a row on top of the last. A grid of two by two has 12 sides and 9 corners,
    // one of two by three has 17 and 12; a side or corner kept from both clerks would raise these
    // counts.
    const double y = reconciles ? 10 : 20;
    // Both draw the side between their new parcels.
    ann.Survey("tax", Corners(0, y, 10, y + 10));
    bob.Survey("tax", Corners(10, y, 30, y + 10));
    // Ann draws this corner too, without a name, so the values have to outlast the joining of the
    // two points.
    bob.Set(bob.At("land_points", 10, y + 10), {{"Name", "P7"}, {"IsFixed", 1}});
    ann.Post();
    if (reconciles) {
      EXPECT_FALSE(bob.Reconcile());
      EXPECT_EQ(Counts(bob), "4 12 9");
    }
    // In the second round nothing was reconciled before this, so the post itself has to join what
    // both have drawn.
    bob.Post();
    EXPECT_EQ(Counts(land), reconciles ? "4 12 9" : "6 17 12");
    EXPECT_THAT(land.Errors(), IsEmpty());
    EXPECT_THAT(Rows(land.Open("land_points"), "IsFixed", "Name = 'P7'"), Each("1"));
    // Building again must find nothing to add.
    land.Edit(Build, nullptr, land.record);
    EXPECT_EQ(Counts(land), reconciles ? "4 12 9" : "6 17 12");
    // Both need the finished row in their versions before they draw the next one on it.
    for (const Clerk* clerk : {&ann, &bob}) clerk->Reconcile();
  }
}

TEST_F(Clerks, KeepALineThatOneRetiresAndTheOtherBuildsOn) {
  const auto meet = [&](const ParcelReference& retired, double side, double beyond, const Clerk& first,
                        const Clerk& second) {
    SCOPED_TRACE(side);
    // The distance marks the line that is there already. A line drawn anew in its place would lack
    // it.
    land.Set(land.At("tax_lines", side, 5), {{"Distance", 10.01}});
    for (const Clerk* clerk : {&ann, &bob}) clerk->Reconcile();
    ann.Edit(UpdateParcelHistory, {retired}, true, ann.record);
    bob.Survey("tax", Corners(std::min(side, beyond), 0, std::max(side, beyond), 10));
    first.Post();
    EXPECT_FALSE(second.Reconcile());
    EXPECT_THAT(second.Errors(), IsEmpty());
    EXPECT_THAT(Rows(second.Open("tax_lines"), "Distance", "Distance > 0 AND RetiredByRecord IS NULL"),
                ElementsAre("10.01"));
    second.Post();
    // Cleared so that the next call finds its own 10.01 alone.
    land.Set(land.At("tax_lines", side, 5), {{"Distance", Variant::Null()}});
  };
  meet(east, 30, 40, ann, bob);
  // Now on the west side, and with Bob posting first.
  meet(west, 0, -10, bob, ann);
}

TEST_F(Clerks, KeepALineThatOneOfThemHasMeasuredAnew) {
  const auto draw = [](const Clerk& clerk, double distance, double to) {
    clerk.Add("tax_lines", Line({{30, 0}, {to, 0}}), {{"Direction", 90}, {"Distance", distance}});
  };
  draw(ann, 10, 40);
  draw(bob, 10.02, 40);
  draw(bob, 15, 45);
  ann.Post();
  EXPECT_FALSE(bob.Reconcile());
  // Two distances for one stretch are two measurements, and both stay. Of Bob's 15 m line the
  // first 10 m are covered, which leaves the piece from 40 to 45 with a distance of 5.
  EXPECT_THAT(Rows(bob.Open("tax_lines"), "Distance", "Distance > 0"),
              ::testing::UnorderedElementsAre("10", "10.02", "5"));
}

TEST_F(Clerks, LoseNeitherPhotosNorValuesThatOnlyOneOfThemHas) {
  land.EnableAttachments(land.Open("land_points"));
  for (const Clerk* clerk : {&ann, &bob}) clerk->Reconcile();
  for (const Clerk* clerk : {&ann, &bob}) clerk->Survey("tax", Corners(0, 10, 10, 20));
  bob.Set(bob.At("land_points", 0, 20), {{"XYAccuracy", 0.02}});
  const ParcelReference stone = bob.At("land_points", 10, 20);
  bob.Open("land_points")
      ->GetAttachments()
      ->Add(std::stoll(Rows(bob.Open("land_points"), "object_id", Format("global_id = '%s'", stone.id)).at(0)),
            {.name = "stone.txt", .contentType = "text/plain", .data = "stone"});
  ann.Post();
  EXPECT_FALSE(bob.Reconcile());
  bob.Post();
  // Both parcels stay, though they cover the same land, while their three new sides are joined: 7
  // + 3 lines. Of the new corners the one at (0, 20) is joined and takes Bob's accuracy, but the
  // one with the attachment stays beside Ann's: 6 + 1 + 2 points.
  EXPECT_EQ(Counts(land), "4 10 9");
  EXPECT_THAT(Rows(land.Open("land_points"), "XYAccuracy", "XYAccuracy > 0"), ElementsAre("0.02"));

  const ParcelReference first = land.At("land_points", 10, 20);
  // Without a point to preserve the merge is refused; with the stone named, its attachment
  // remains.
  EXPECT_EQ(land.Attempt(MergeParcelPoints, {.points = {first.id, stone.id}}), E_FAIL);
  land.Edit(MergeParcelPoints, {.points = {first.id, stone.id}, .preserve = stone.id});
  EXPECT_EQ(Counts(land), "4 10 8");
  EXPECT_EQ(land.Open("land_points_attachments")->Count(), 1);
}

TEST_F(Clerks, ApplyTheProposalsOfTheirOwnAdjustment) {
  const auto analyse = [&](const Clerk& clerk, double distance) {
    for (const ParcelReference& line : clerk.Find("tax_lines")) {
      const double length = Length(clerk.ShapeOf(line));
      // Only the two sides of 20 m get a distance that differs from their length, so the clerks'
      // results differ by what each entered there.
      clerk.Set(line, {{"Distance", length == 20 ? distance : length}});
    }
    clerk.Edit(AnalyzeByLeastSquares, {}, kWeightedAdjustment, 0.001);
  };
  analyse(ann, 25);
  analyse(bob, 20.2);
  const std::vector<String> own = Rows(bob.Open("land_adjustment_vectors"), "shape");
  ann.Post();
  bob.Reconcile();
  // Ann's results are posted by now, yet Bob must keep his own, with one adjustment line for each
  // of the 7 lines and not a second set from her.
  EXPECT_EQ(Rows(bob.Open("land_adjustment_vectors"), "shape"), own);
  EXPECT_THAT(bob.Find("land_adjustment_lines", ""), SizeIs(7));
  bob.Post();
  EXPECT_THAT(land.Find("land_adjustment_lines", ""), SizeIs(7));
}

TEST_F(Clerks, BringBackARecordThatTheOtherHasUsed) {
  const auto plan = [&](const CadastreView& in) { return Rows(in.Open("land_records"), "Name", "Name = 'plan'"); };
  for (const bool userPostsFirst : {false, true}) {
    SCOPED_TRACE(userPostsFirst);
    land.record = land.NewRecord();
    land.Set({land.record, "land_records"}, {{"Name", "plan"}});
    for (const Clerk* clerk : {&ann, &bob}) clerk->Reconcile();
    // Ann hands all of the plan to another, and Bob goes on using it.
    ann.Edit(AssignFeaturesToRecord, {west}, land.record, false);
    ann.Edit(ReassignFeaturesToRecord, land.record, ann.record, true);
    bob.Edit(AssignFeaturesToRecord, {east}, land.record, false);
    const Clerk &first = userPostsFirst ? bob : ann, &second = userPostsFirst ? ann : bob;
    first.Post();
    // Here the edits conflict over the plan, so the post is refused until the second clerk has
    // reconciled, whichever of them that is.
    EXPECT_EQ(Guarded([&] { second.Post(); }), E_NOT_RECONCILED);
    EXPECT_TRUE(second.Reconcile());
    EXPECT_THAT(plan(second), ElementsAre("plan"));
    EXPECT_THAT(second->GetConflicts(), SizeIs(1));
    second.Post();
    EXPECT_THAT(plan(land), ElementsAre("plan"));
    // West went over to Ann's record, east stays with the plan.
    EXPECT_THAT(Rows(land.Open("tax"), "CreatedByRecord"), ElementsAre(GuidText(ann.record), GuidText(land.record)));
    // The next round makes another record of this name, and the checks expect exactly one.
    Delete(land.Open("land_records"), std::stoll(Rows(land.Open("land_records"), "object_id", "Name = 'plan'").at(0)));
  }
}

}  // namespace
}  // namespace kelvo::test
