// One wrong choice of an index makes an edit a thousand times slower and changes no result. Time would tell that
// unreliably, so this counts SQLite's steps.

#include <sqlite3.h>

#include <functional>

#include "base/text.h"
#include "geodatabase/edits.h"
#include "geodatabase/following.h"
#include "geodatabase/row_histories.h"
#include "geodatabase/store/store.h"
#include "version_helpers.h"

namespace kelvo::test {
namespace {

// Serves both as the size of the class and as the step limit of each case: a scan takes at least
// one step for every row, so it cannot stay below 6000.
constexpr int kRows = 6000;

// Lets SQLite call back after about every virtual machine instruction while the work runs, and
// returns the number of calls. The handler belongs to this workspace's connection, so statements
// run on another one would not be counted.
int64_t StepsOf(IWorkspace* workspace, const std::function<void()>& work) {
  sqlite3* connection = workspace->GetStore().Connection().Handle();
  int64_t steps = 0;
  // The comma expression counts and then yields 0, because any other value would interrupt the
  // running statement.
  const auto count = [](void* counter) { return ++*static_cast<int64_t*>(counter), 0; };
  sqlite3_progress_handler(connection, 1, count, &steps);
  work();
  // The handler holds the address of a local variable, so it has to be removed before the function
  // returns.
  sqlite3_progress_handler(connection, 0, nullptr, nullptr);
  return steps;
}

TEST(HistoryCost, WorkOnOneRowDoesNotGrowWithTheClassOrItsHistory) {
  TestGeodatabase file;
  const auto things = file.Create(Class("things").Integer("a").Integer("b").History(Registration::BranchVersioned));
  const auto parts = file.Create(Class("parts").Integer("thing").History(Registration::BranchVersioned));
  file.Relate("things_parts", things, parts, "thing", true);
  // Format turns %% into a single %, so SQLite's printf receives %012d, and i = 10 gives the
  // global id that byGlobalId looks for below.
  file.Sql(Format(R"(WITH RECURSIVE n(i) AS (SELECT 1 UNION ALL SELECT i + 1 FROM n WHERE i < %d)
                     INSERT INTO things(a, global_id) SELECT i, printf('{00000000-0000-0000-0000-%%012d}', i) FROM n)",
                  kRows));
  file.Sql("INSERT INTO parts(thing, global_id) SELECT object_id, global_id FROM things");
  // The moment and both branches come before the bulk edits, so reading them later means looking
  // past the 3000 rows with an even a that DEFAULT changes next.
  const Moment early = file->GetMoment();
  const Branch plan = Branch::Create(file.Get(), "plan"), small = Branch::Create(file.Get(), "small");
  const auto planned = plan.Open("things"), past = TableAt(things, "", early);
  file.Sql("UPDATE things SET b = 1 WHERE a % 2 = 0");
  Delete(small.Open("things"), 3);
  Insert(small.Open("parts"), {{"thing", 5}});
  {
    EditGuard guard(plan.workspace);
    guard.Start();
    // Gives the branch 3000 deletions of its own, for a from 3001 to 6000. The low ids that the
    // cases use stay in place.
    planned->DeleteRows({.where = "a > 3000"});
    guard.Commit();
  }
  // Taken after the bulk edits, so that the differences since then consist of the few edits that
  // the cases make.
  const Moment late = file->GetMoment();
  const String byGlobalId = "global_id = '{00000000-0000-0000-0000-000000000010}'";

  // The order matters, since the cases share their tables. "differences of a branch" needs the b =
  // 2 that "update in a branch" gave row 8, "restore" takes row 8 back afterwards, and "post"
  // relies on "reconcile" before it. That one changes a in row 2, whose b was changed in DEFAULT,
  // so there is something to merge.
  const std::pair<const char*, std::function<void()>> cases[] = {
      {"update in DEFAULT", [&] { Update(things, 7, {{"b", 2}}); }},
      {"update in a branch", [&] { Update(planned, 8, {{"b", 2}}); }},
      {"insert in a branch", [&] { Insert(planned, {{"b", 2}}); }},
      {"delete in a branch", [&] { Delete(planned, 9); }},
      {"ids in a branch", [&] { Rows(planned->GetRows({10, 11}), "a"); }},
      {"global id in a branch", [&] { Rows(planned, "a", byGlobalId); }},
      {"global id in the past", [&] { Rows(past, "a", byGlobalId); }},
      {"differences of DEFAULT", [&] { GetDifferenceIds(things, late, -1); }},
      {"differences of a branch",
       [&] {
         const QueryFilter filter{.where = "b = 2"};
         EXPECT_TRUE(OpenDifferences(planned, Change::Update, late, -1, &filter)->Next());
       }},
      {"edited rows",
       [&] {
         EditTracker tracker(plan.workspace);
         tracker.Start();
         Update(planned, 12, {{"b", 2}});
         EXPECT_TRUE(GetEditedRows(*planned, Change::Update).original);
       }},
      {"restore", [&] { RestoreRows(planned, {8}); }},
      {"reconcile", [&] { Update(small.Open("things"), 2, {{"a", 0}}), small.Reconcile(); }},
      {"post", [&] { small->Post(""); }},
  };
  for (const auto& [name, work] : cases) EXPECT_LT(StepsOf(file.Get(), work), kRows) << name;
}

TEST(HistoryCost, ThePastOfARowDoesNotGrowWithItsImages) {
  constexpr int kImages = 3000;
  TestGeodatabase file;
  const auto things = file.Create(Class("things").Integer("a").Integer("b").History(Registration::BranchVersioned));
  // Rows 1 and 2 exist at the early moment and row 3 is inserted after it, so a request for all
  // three in the past gives two rows.
  for (int i = 0; i < 2; ++i) Insert(things, {{"a", 0}});
  const Moment early = file->GetMoment();
  const Branch plan = Branch::Create(file.Get(), "plan");
  const auto planned = plan.Open("things"), past = TableAt(things, "", early);
  Insert(things, {{"a", 0}});
  EditGuard guard(file.Get());
  guard.Start();
  // Spreads 9000 updates over the three rows, 3000 for each, so that walking through the updates
  // of even a single row reaches the limit.
  for (int i = 0; i < 3 * kImages; ++i) Update(things, 1 + i % 3, {{"a", i}});
  guard.Commit();
  const Moment late = file->GetMoment();
  // After the late moment rows 1 and 2 alone change, and they alone have a negative a, which gives
  // the filtered cursor exactly two differences.
  for (const int id : {1, 2}) Update(things, id, {{"a", -1}});

  const std::pair<const char*, std::function<void()>> cases[] = {
      {"differences",
       [&] {
         const QueryFilter filter{.where = "a < 0"};
         const auto differences = OpenDifferences(things, Change::Update, late, -1, &filter);
         for (int i = 0; i < 2; ++i) EXPECT_TRUE(differences->Next());
       }},
      {"one id in the past", [&] { EXPECT_EQ(ValueOf(past, 1, "a").Integer(), 0); }},
      {"ids in the past", [&] { EXPECT_THAT(Rows(past->GetRows({1, 2, 3}), "a"), ::testing::ElementsAre("0", "0")); }},
      {"a recent moment", [&] { Rows(TableAt(things, "", late), "a"); }},
      {"update in a branch", [&] { Update(planned, 1, {{"b", 2}}); }},
      {"differences of a branch", [&] { GetDifferenceIds(planned, 0, -1); }},
      {"reconcile", [&] { plan.Reconcile(); }},
  };
  for (const auto& [name, work] : cases) EXPECT_LT(StepsOf(file.Get(), work), kImages) << name;
}

TEST(HistoryCost, AWindowInABranchLooksOnlyAtTheEditsInIt) {
  constexpr int kEdits = 2000;
  TestGeodatabase file;
  file.Create(Class("things").Points().History(Registration::BranchVersioned));
  const Branch plan = Branch::Create(file.Get(), "plan");
  const auto planned = plan.Open("things");
  EditGuard guard(plan.workspace);
  guard.Start();
  // The ids start at 1, so the point (i, i) belongs to row i + 1. The window from 6.5 to 8.5 holds
  // the points 7 and 8, which are rows 8 and 9.
  for (int i = 0; i < kEdits; ++i) Insert(planned, {{"shape", Point(i, i)}});
  guard.Commit();
  const auto search = [&] {
    const QueryFilter window{.geometry = ShapeOf(Box(6.5, 6.5, 8.5, 8.5))};
    EXPECT_THAT(Rows(planned->Search(window), "object_id"), ::testing::ElementsAre("8", "9"));
    EXPECT_EQ(planned->Count(window), 2);
    EXPECT_EQ(ListOf(GetRowsThatMet(planned, window)), (Ids{8, 9}));
  };
  // The limit covers all three ways of searching together, not each of them.
  EXPECT_LT(StepsOf(file.Get(), search), kEdits);
}

TEST(HistoryCost, AWindowInThePastLooksOnlyAtTheEditsInIt) {
  constexpr int kEdits = 4000;
  TestGeodatabase file;
  const auto things = file.Create(Class("things").Points().History(Registration::BranchVersioned));
  for (int i = 0; i < 4; ++i) Insert(things, {{"shape", Point(i, i)}});
  const Moment early = file->GetMoment();
  for (int step = 0; step < 4; ++step) {
    EditGuard guard(file.Get());
    guard.Start();
    // Moves the four rows to x = 100 and beyond, 250 times each in every unit. All these places
    // lie outside the window searched below, which holds the early places of rows 2 and 3.
    for (int i = 0; i < kEdits / 4; ++i) Update(things, 1 + i % 4, {{"shape", Point(100 + i, step)}});
    guard.Commit();
  }
  const auto past = TableAt(things, "", early);
  const auto search = [&] {
    const ComPtr<ICursor> cursor = past->Search({.geometry = ShapeOf(Box(0.5, 0.5, 2.5, 2.5))});
    EXPECT_THAT(Rows(cursor, "object_id"), ::testing::ElementsAre("2", "3"));
  };
  EXPECT_LT(StepsOf(file.Get(), search), kEdits);
}

TEST(HistoryCost, AWindowInThePastPassesOverABulkUpdateByAnotherProgram) {
  constexpr int kRowsElsewhere = 4000;
  TestGeodatabase file;
  const auto things = file.Create(Class("things").Points().History(Registration::BranchVersioned));
  for (int i = 0; i < 4; ++i) Insert(things, {{"shape", Point(i, i)}});
  file.Sql(Format(R"(WITH RECURSIVE n(i) AS (SELECT 1 UNION ALL SELECT i + 1 FROM n WHERE i < %d)
                     INSERT INTO things(shape) SELECT %s FROM n)",
                  kRowsElsewhere, ShapeLiteral(Point(50, 50), kTestReference)));
  const auto past = TableAt(things, "", file->GetMoment());
  // Without a condition this moves the first four rows too. The window is then empty at present,
  // and rows 2 and 3 can be found there by their earlier shapes alone.
  file.Sql("UPDATE things SET shape = " + ShapeLiteral(Point(60, 60), kTestReference));
  // One request follows the update, the next knows of the index.
  for (int i = 0; i < 2; ++i) FollowOthers(file.Get());
  const auto search = [&] {
    const QueryFilter window{.geometry = ShapeOf(Box(0.5, 0.5, 2.5, 2.5))};
    EXPECT_THAT(Rows(past->Search(window), "object_id"), ::testing::ElementsAre("2", "3"));
    EXPECT_EQ(ListOf(GetRowsThatMet(things, window)), (Ids{2, 3}));
  };
  EXPECT_LT(StepsOf(file.Get(), search), kRowsElsewhere);
}

TEST(SearchCost, AWordInAWindowLooksOnlyAtTheRowsInIt) {
  constexpr int kPlaces = 20'000;
  TestGeodatabase file;
  const auto places = file.Create(Class("places").Points().Text("note").FullText());
  for (const char* note : {"old mill", "old barn", "mill"}) Insert(places, {{"note", note}, {"shape", Point(0, 0)}});
  Insert(places, {{"note", "old"}, {"shape", Point(60, 60)}});
  file.Sql(Format(R"(WITH RECURSIVE n(i) AS (SELECT 1 UNION ALL SELECT i + 1 FROM n WHERE i < %d)
                     INSERT INTO places(note, shape) SELECT 'old house', %s FROM n)",
                  kPlaces, ShapeLiteral(Point(50, 50), kTestReference)));
  const auto search = [&] {
    // The word occurs in 20,003 rows and the window holds three, so the search has to start from
    // the window. Row 3 lies in it without the word, row 4 has the word but lies elsewhere, and
    // the capitals must make no difference.
    const ComPtr<ICursor> cursor = places->Search({.geometry = ShapeOf(Box(-1, -1, 1, 1)), .text = {{.text = "OLD"}}});
    EXPECT_THAT(Rows(cursor, "object_id"), ::testing::ElementsAre("1", "2"));
  };
  EXPECT_LT(StepsOf(file.Get(), search), kPlaces);
}

}  // namespace
}  // namespace kelvo::test
