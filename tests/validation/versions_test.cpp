// Errors and dirty areas live in the version in which they came about.

#include <random>
#include <set>

#include "base/served_file.h"
#include "sibling/rights.h"
#include "support/seed.h"
#include "validation_service.h"

namespace kelvo::test {
namespace {

using ::testing::IsEmpty;

// Both belong to the topology `land` of the plan.
constexpr char kOverlaps[] = "land_polygon_errors", kDirty[] = "land_dirty_areas";

class Versions : public ValidationService {
 protected:
  // Every lot reaches from y 0 to 10, so two lots overlap when their x ranges do: 0 to 10 and 8 to
  // 20 share the strip from 8 to 10.
  void AddLot(int left, int right) {
    Edit("lots", Format(R"("adds": [{"geometry": {"type": "Polygon",
      "coordinates": [[[%1, 0], [%2, 0], [%2, 10], [%1, 10], [%1, 0]]]}}])",
                        left, right));
  }
  Answer Validate(std::string_view more = "") { return Evaluate(more, "topology"); }
  // Needs a version opened by WorkIn, since Manage has no address for DEFAULT.
  void Post() {
    Manage("reconcile");
    Manage("post");
  }
};

TEST_F(Versions, AVersionsOwnChangesAreEvaluatedAndItsErrorsStayInIt) {
  // Wells 1 and 4 have depth 0 and break "deep", but the selection evaluates just row 4. DEFAULT
  // therefore holds one error, and well 1 stays unsound without one.
  for (int x = 1; x <= 4; ++x) AddWell(x, x == 1 || x == 4 ? 0 : 5);
  Evaluate(R"(, "selection": [{"id": 0, "objectIds": [4]}])");
  WorkIn("plan");
  // Well 2 now breaks "deep", the new well 5 has no name and breaks "named", and well 4 is gone.
  // Well 1 is unchanged in the version, so its depth must not be reported below.
  Edit("wells", R"("updates": [{"attributes": {"object_id": 2, "depth": -1}}], "deletes": [4],
                   "adds": [{"attributes": {"depth": 3}, "geometry": {"type": "Point", "coordinates": [9, 0]}}])");

  const Answer answer = Evaluate(R"(, "changesInVersion": true, "returnEdits": true)");
  EXPECT_THAT(answer.body, ::testing::HasSubstr(R"("rowsEvaluated":2,"rulesEvaluated":2,"errorsIdentified":2,)"
                                                R"("exceededTransferLimit":false,"serviceEdits":[{"id":)"));
  // The edits concern one table: errors of 2 and 5 are added and the inherited error of 4 is
  // deleted.
  EXPECT_EQ(answer.At("serviceEdits/*/id"), std::to_string(IdOf(kPointErrors)));
  EXPECT_EQ(answer.At("serviceEdits/0/editedFeatures/adds/*/attributes/FeatureObjectID"), "2,5");
  EXPECT_EQ(answer.At("serviceEdits/0/editedFeatures/deletes/*/attributes/FeatureObjectID"), "4");
  EXPECT_EQ(Column(kPointErrors, "FeatureObjectID"), "2,5");
  // Read directly from DEFAULT, where the error of well 4 must remain because nothing was posted.
  EXPECT_EQ(Join(Rows(data.Open(kPointErrors), "FeatureObjectID"), ","), "4");

  // The version records the moment of its last evaluation, and the answer reports the same one.
  EXPECT_EQ(Manage("").At("evaluationDate"), answer.At("moment"));
  const String byGlobalId = Format(R"("selection": [{"id": 0, "globalIds": ["%s"]}])", GuidText(NewGuid()));
  EXPECT_EQ(Ask("evaluate", R"("evaluationType": ["validationRules"], "changesInVersion": true, )" + byGlobalId).result,
            ResultOf(0x80043728));
}

TEST_F(Versions, TheErrorOfARowThatCameAndWentGoesWithIt) {
  AddWell(1, 5);
  WorkIn("plan");
  Edit("wells", R"("updates": [{"attributes": {"object_id": 1, "depth": -1}}],
                   "adds": [{"attributes": {"depth": -1, "name": "well"}, "geometry": {"type": "Point", "coordinates": [9, 0]}}])");
  Evaluate();
  ASSERT_EQ(Column(kPointErrors, "FeatureObjectID"), "1,2");
  // Well 2 was added and deleted within the version, and the next line puts well 1 back to its
  // earlier state. Neither is a difference from DEFAULT any more, yet an evaluation of the changes
  // must still remove the errors that both left behind.
  Edit("wells", R"("deletes": [2])");
  Manage("restoreRows", R"("rows": [{"layerId": 0, "objectIds": [1]}])");
  Evaluate(R"(, "changesInVersion": true)");
  EXPECT_EQ(Column(kPointErrors, "FeatureObjectID"), "");
}

TEST_F(Versions, TwoThatValidatedTheSameGroundHaveNoConflictAndEndWithEachErrorOnce) {
  AddWell(1, 0);
  Evaluate();
  // Not evaluated before the versions are made, so each of them finds the error of well 2 for
  // itself. The error of well 1 is already in DEFAULT and is shared by both.
  AddWell(2, 0);
  AddLot(0, 10);
  AddLot(8, 20);
  WorkIn("first");
  // The second call leaves "second" current, so the following checks and marks are made there.
  WorkIn("second");
  // They cut the dirty areas differently, and one deletes an error that the other marks.
  Validate(R"(, "evaluationArea": {"bbox": [-1, -1, 15, 11]})");
  Evaluate();
  // Marks the overlap, which lies between x 8 and 10 and so inside the area just validated.
  Succeeding(Mark(Query(kOverlaps).At("features/0/attributes/GLOBALID"), R"({"IsException": 1})",
                  R"("ruleType": "topologyRules", "errorType": "polygon")"));
  for (const char* error : {"features/0/attributes/GlobalID", "features/1/attributes/GlobalID"})
    Succeeding(Mark(Query(kPointErrors).At(error), R"({"IsException": 1})"));
  // Here well 1 becomes sound, so its error is deleted while "second" has marked that same error.
  // The area from 5 to 21 also contains the overlap, which both versions thus find independently.
  WorkIn("first");
  Edit("wells", R"("updates": [{"attributes": {"object_id": 1, "depth": 9}}])");
  Validate(R"(, "evaluationArea": {"bbox": [5, -1, 21, 11]})");
  Evaluate();
  Post();

  WorkIn("second");
  // Differing rows in the error and dirty tables must not count as a conflict of the users' data.
  EXPECT_EQ(Manage("reconcile").At("hasConflicts"), "false");
  Validate();
  Evaluate();
  // One value means one error: the overlap found twice has become a single row, and it keeps the
  // mark made in "second".
  EXPECT_EQ(Column(kOverlaps, "IsException"), "1");
  // Well 1 is sound since the reconcile brought its new depth, so its marked error is gone. Well 2
  // has one error, still marked.
  EXPECT_EQ(Column(kPointErrors, "FeatureObjectID") + " " + Column(kPointErrors, "IsException"), "2 1");
  Post();
  // The two partial validations and the last full one together leave no dirty area in DEFAULT.
  EXPECT_THAT(Rows(data.Open(kDirty), "object_id"), IsEmpty());
  EXPECT_EQ(Join(Rows(data.Open(kOverlaps), "IsException"), ","), "1");
}

TEST_F(Versions, TwoEditsThatAreSoundAloneAreFoundToOverlapAfterTheReconcile) {
  WorkIn("first");
  WorkIn("second");
  AddLot(8, 20);
  Validate();
  // A lone lot overlaps nothing, and its validation has used up the dirty area.
  EXPECT_EQ(Column(kOverlaps, "object_id") + Column(kDirty, "object_id"), "");
  WorkIn("first");
  AddLot(0, 10);
  Validate();
  Post();

  WorkIn("second");
  // Brings the lot of "first" beside the one already validated here. The ground must become dirty
  // again, or Validate would have no reason to look at it.
  Manage("reconcile");
  const Answer answer = Validate(R"(, "returnEdits": true)");
  EXPECT_EQ(answer.At("serviceEdits/*/id"), Format("%d,%d", IdOf(kDirty), IdOf(kOverlaps)));
  // The area spans both lots, x 0 to 20 and y 0 to 10. The pattern allows a slight widening, such
  // as a small negative start.
  EXPECT_THAT(answer.At("validatedArea/bbox"), ::testing::MatchesRegex(R"(\[-?0.*,20.*,10.*\])"));
  // Object ids are shared between versions: lot 1 is the one added first, in "second", and lot 2
  // came from "first".
  EXPECT_EQ(Column(kOverlaps, "OriginId") + " " + Column(kOverlaps, "DestinationId"), "1 2");
  // The error came about in "second", which has not posted, so DEFAULT has none.
  EXPECT_THAT(Rows(data.Open(kOverlaps), "object_id"), IsEmpty());
}

TEST_F(Versions, MayBePostedAlthoughSomebodyHasValidatedDefault) {
  AddLot(0, 10);
  WorkIn("plan");
  AddLot(8, 20);
  Validate(R"(, "evaluationArea": {"bbox": [5, -1, 21, 11]})");
  // Switches to DEFAULT, where the validation consumes the dirty area of lot 1 while the version
  // has cut its own copy of it.
  version = "";
  Validate();
  AddLot(30, 40);
  WorkIn("plan");
  // Posts without the reconcile that Post() makes first, so the changes made in DEFAULT meanwhile
  // must not cause a refusal.
  Manage("post");
  version = "";
  EXPECT_EQ(Column("lots", "object_id"), "1,2,3");
  Validate();
  // Exactly one overlap, that of lots 1 and 2; lot 3 lies apart at 30 to 40.
  EXPECT_EQ(Column(kOverlaps, "OriginId") + " " + Column(kOverlaps, "DestinationId"), "1 2");
}

TEST_F(Versions, KeepTheExceptionsOfDefault) {
  // Takes an object id and an x; the y is always 7, away from the wells' first place at 0.
  const char* const places = R"("updates": [{"attributes": {"object_id": %d}, "geometry": {"type": "Point",
      "coordinates": [%d, 7]}}])";
  for (const bool reconciles : {true, false}) {
    SCOPED_TRACE(reconciles);
    // Each round has two wells of its own, ids 1 and 2 and then 3 and 4. They go to DEFAULT even
    // while the version of the last round is still current.
    const int64_t moved = AddWell(1, 0), resolved = AddWell(2, 0);
    version = "";
    Evaluate();
    // Reads DEFAULT, but the ids also serve in the version, which inherits the errors. Fails on a
    // well without an error, so Evaluate has to come first.
    const auto errorOf = [&](int64_t well) {
      return Rows(data.Open(kPointErrors), "GlobalID", Format("FeatureObjectID = %d", well)).front();
    };
    // A new name each round, because the version must be made after the errors that it is to
    // inherit.
    WorkIn(reconciles ? "first" : "second");
    Edit("wells", Format(places, moved, 5));
    Evaluate();
    Succeeding(Mark(errorOf(resolved), R"({"isResolved": 1})"));
    // Goes back to DEFAULT and keeps the name for the return. DEFAULT then marks two errors that
    // the version has changed too: one by moving its well, the other by resolving it.
    const String plan = std::exchange(version, "");
    for (const int64_t well : {moved, resolved}) Succeeding(Mark(errorOf(well), R"({"IsException": 1})"));
    WorkIn(plan);
    if (reconciles) {
      EXPECT_EQ(Manage("reconcile").At("hasConflicts"), "false");
    }
    Manage("post");
    // `moved` is the lower id of the round, so the filter leaves out the wells of earlier rounds.
    // The mark of DEFAULT must survive on both errors.
    EXPECT_EQ(Rows(data.Open(kPointErrors), "IsException, ErrorStatus", Format("FeatureObjectID >= %d", moved)),
              (std::vector<String>{"1|2", "1|2"}));
    // The box surrounds (5, 7), where the version put the well, so the error must have moved
    // along. The second round also finds the first round's error there, hence the last row.
    const ComPtr<ICursor> atNewPlace = data.Open(kPointErrors)->Search({.geometry = ShapeOf(Box(4, 6, 6, 8))});
    EXPECT_EQ(Rows(atNewPlace, "FeatureObjectID").back(), std::to_string(moved));
  }
}

// Each side has wells and lots of its own, so nothing that checks and marks do is a conflict or hinders a post.
class RandomChecks : public Versions, public ::testing::WithParamInterface<int> {
 protected:
  // Gives 0 to count - 1. A count of 0 would divide by zero, so callers return early when there is
  // nothing to choose from.
  int Below(size_t count) { return static_cast<int>(m_random() % count); }

  // DEFAULT draws from 0 to 6, as it has nothing to reconcile or post. For a version, 7 posts, 8
  // reconciles and posts, and 9 just reconciles.
  void Act(int side) {
    const int choice = Below(side == 0 ? 7 : 10);
    // Sides are shifted by 5 and lots are 8 wide, so lots of different sides can overlap: 5 to 13
    // for side 1 and 10 to 18 for side 2.
    const double place = 20 * Below(40) + 5 * side;
    if (choice == 0) {
      Edit("wells", Format(R"("adds": [{"attributes": {"depth": 0, "name": "well"}, "geometry": {"type": "Point",
          "coordinates": [%f, 5]}}])",
                           place));
      // Counts along with the object ids, which run on across versions. This holds as long as
      // wells are added nowhere else in the test.
      m_wells[++m_lastWell] = side;
    } else if (choice == 1) {
      AddLot(static_cast<int>(place), static_cast<int>(place) + 8);
    } else if (choice == 2) {
      // Finds the side's well with the lowest id; wells of other sides are left alone, since
      // moving them could make a real conflict.
      const auto own = std::ranges::find(m_wells, side, &std::pair<const int64_t, int>::second);
      if (own == m_wells.end()) return;
      Edit("wells", Format(R"("updates": [{"attributes": {"object_id": %d}, "geometry": {"type": "Point",
          "coordinates": [%f, 6]}}])",
                           own->first, place));
    } else if (choice == 3) {
      Evaluate();
    } else if (choice == 4) {
      Validate(Below(2) ? "" : Format(R"(, "evaluationArea": {"bbox": [%1, -1, %2, 11]})", place, place + 100));
    } else if (choice < 7) {
      // Both columns come from the same table and are taken to be in the same row order, so one
      // index picks an error and its well.
      const std::vector<String> errors = Split(Column(kPointErrors, "GlobalID"), ",");
      const std::vector<String> wells = Split(Column(kPointErrors, "FeatureObjectID"), ",");
      if (wells.empty()) return;
      const int chosen = Below(errors.size());
      Succeeding(Mark(errors[chosen], R"({"IsException": 1})"));
      // Remembered by well, which is also how ExpectExceptions compares.
      m_exceptions[side].insert(LeadingInteger(wells[chosen]));
    } else {
      if (choice > 7) {
        EXPECT_EQ(Manage("reconcile").At("hasConflicts"), "false");
        // After a reconcile the version must also show what DEFAULT had marked; a post, below,
        // carries marks the other way.
        m_exceptions[side].insert(m_exceptions[0].begin(), m_exceptions[0].end());
      }
      if (choice > 8) return;
      Manage("post");
      m_exceptions[0].insert(m_exceptions[side].begin(), m_exceptions[side].end());
    }
  }

  void ExpectExceptions(int side) {
    // Every well has depth 0 and a name, so it breaks one rule and may have just one error. A
    // second one for the same well would mean that a merge had doubled it.
    Evaluate();
    const std::vector<String> wells = Split(Column(kPointErrors, "FeatureObjectID"), ",");
    const std::vector<String> marks = Split(Column(kPointErrors, "IsException"), ",");
    std::set<int64_t> found, seen;
    for (size_t i = 0; i < wells.size(); ++i) {
      EXPECT_TRUE(seen.insert(LeadingInteger(wells[i])).second) << "twice: " << wells[i];
      if (marks[i] == "1") found.insert(LeadingInteger(wells[i]));
    }
    // A post also brings DEFAULT's mark to an error that both have changed.
    EXPECT_THAT(found, ::testing::IsSupersetOf(m_exceptions[side]));
  }

  std::map<int64_t, int> m_wells;  // with the side that edits them
  int64_t m_lastWell = 0;
  // Indexed by side: DEFAULT, "first", "second". These are the marks that must be there at least;
  // a version made later may inherit more.
  std::set<int64_t> m_exceptions[3];
  std::mt19937 m_random{Seed(GetParam())};
};

TEST_P(RandomChecks, LoseNoMarkAndRefuseNoPost) {
  const char* const sides[] = {"", "first", "second"};
  // Stops at the first failure, so the trace names the step that caused it.
  for (int step = 0; step < 150 && !HasFailure(); ++step) {
    SCOPED_TRACE(step);
    const int side = Below(3);
    WorkIn(sides[side]);
    Act(side);
    // Every tenth step checks the side that has just acted.
    if (step % 10 == 9) ExpectExceptions(side);
  }
}

INSTANTIATE_TEST_SUITE_P(Seeds, RandomChecks, ::testing::Values(1, 2));

TEST_F(Versions, OnlyWhoMayWriteTheVersionEvaluatesOrMarks) {
  AddWell(1, 0);
  WorkIn("plan");
  // `version` is empty during these calls, so Input names no version and `where` can do it. It
  // starts with a comma because the members before it are never empty.
  const auto refusals = [&](std::string_view where) {
    std::vector<HRESULT> results;
    for (const auto& [operation, members] : {std::pair("evaluate", R"("evaluationType": ["validationRules"])"),
                                             {"updateErrors", R"("errorFeatures": [])"},
                                             {"writeErrors", R"("category": "features", "errors": [])"}}) {
      results.push_back(Ask(operation, members + String(where)).result);
    }
    return results;
  };
  using ::testing::Each;
  version = "";
  // A session that is not the one editing the version is refused with a different result than no
  // session at all.
  EXPECT_THAT(refusals(Format(R"(, "gdbVersion": "plan", "sessionId": "%s")", kSession)), Each(ResultOf(0x8004026F)));
  EXPECT_THAT(refusals(R"(, "gdbVersion": "plan")"), Each(E_LOCK_CONFLICT));
  Service().caller = {.user = "bob"};
  // To Bob, Ann's private version does not exist.
  EXPECT_THAT(refusals(R"(, "gdbVersion": "ann.plan")"), Each(E_NO_SUCH_VERSION));
  Service().caller.privileges = "";
  EXPECT_THAT(refusals(""), Each(orvane::E_OPERATION_NOT_PERMITTED));
  // Well 1 would have given an error if one of the refused evaluations had written anything.
  EXPECT_THAT(Rows(data.Open(kPointErrors), "object_id"), IsEmpty());
  Service().caller.privileges = "edit";
  // DEFAULT accepts a session id that nobody has opened.
  EXPECT_THAT(refusals(Format(R"(, "sessionId": "%s")", kSession)), Each(S_OK));
}

TEST_F(Versions, ABackupThatWasMovedOverTheFileIsServedAtOnce) {
  AddWell(1, 0);
  // VACUUM INTO needs a target that does not exist yet; the rename moves the backup away, so this
  // can run twice. Connections may still hold the replaced file until the served files are looked
  // at.
  const auto restore = [&] {
    const path backup = data.Folder() / "backup.gpkg";
    data.Sql("VACUUM INTO " + QuoteText(backup.native()));
    rename(backup, data.Path());
    LookAtServedFiles();
  };
  Evaluate();
  restore();
  // The first request after the exchange must already succeed, here with an evaluation; after the
  // second exchange it is the making of a version.
  EXPECT_EQ(Ask("evaluate", R"("evaluationType": ["validationRules"])").At("errorsIdentified"), "1");
  restore();
  EXPECT_NO_THROW(WorkIn("plan"));
}

}  // namespace
}  // namespace kelvo::test
