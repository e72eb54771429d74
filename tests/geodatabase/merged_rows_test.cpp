// What a reconcile composes and a post writes holds what an edit would have to hold.

#include <thread>

#include "base/deadline.h"
#include "base/text.h"
#include "com/error_info.h"
#include "geodatabase/row_lineage.h"
#include "version_helpers.h"

namespace kelvo::test {
namespace {

using ::testing::ElementsAre;
using ::testing::HasSubstr;
using ::testing::IsEmpty;

// Each test edits rows on two sides, DEFAULT through the table that Create returns and the version
// through `planned`, and then reconciles or posts. Create has to run first, since `plan` and
// `planned` are empty until then. The tests count on row ids that start at 1 and are shared by
// both sides, so a row inserted in one side uses up a number for the other.
class MergedRows : public ::testing::Test {
 protected:
  // Gives DEFAULT's rows; `planned` has those of the version.
  ComPtr<ITable> Create(Class rows, const std::vector<Values>& content) {
    const auto made = file.Create(rows.History(Registration::BranchVersioned));
    // The rows go in before the branch is made, so both sides start out from the same content.
    for (const Values& row : content) Insert(made, row);
    plan.emplace(Branch::Create(file.Get(), "plan"));
    planned = plan->Open(rows.info.name);
    return made;
  }

  // Puts the conflicts into words, seen from the version: both sides updated the row, the version
  // updated what DEFAULT deleted, or the version deleted what DEFAULT has. Within a class the
  // entries are ordered by these kinds, not by row id.
  std::vector<String> Conflicts() {
    const std::vector<ConflictClass> classes = (*plan)->GetConflicts();
    std::vector<String> found;
    for (const ConflictClass& of : classes) {
      for (const int64_t id : of.updateUpdate) found.push_back(Format("%d merged", id));
      for (const int64_t id : of.updateDelete) found.push_back(Format("%d kept", id));
      for (const int64_t id : of.deleteUpdate) found.push_back(Format("%d deleted", id));
    }
    return found;
  }

  TestGeodatabase file;
  std::optional<Branch> plan;
  ComPtr<ITable> planned;
};

TEST_F(MergedRows, AreCalculatedAnewAndStayWholeWhereNoEditMayMakeThem) {
  using Kind = ContingentValue::Entry::Kind;
  Class trees = Class("trees").Integer("a").Integer("b").Integer("total");
  trees.Integer("species").SubtypeField("kind").Subtype(1, "conifer", {},
                                                        {{"species", Codes("conifers", {{1, "fir"}, {2, "pine"}})}});
  trees.Subtype(2, "broadleaf", {}, {{"species", Codes("broadleaves", {{2, "lime"}, {3, "oak"}})}});
  trees.Text("colour")
      .Text("size")
      .Calculation("total", "a + b", kOnInsert | kOnUpdate)
      .Constraint("a + b <= 10", "Too many.");
  // The group refers to its fields by position, 6 and 7 being colour and size, so a field added
  // before them means new numbers here. Red goes with size 1 or 3, blue only with 1, and a null
  // colour with any size.
  trees.info.fieldGroups = {{0,
                             "paint",
                             {6, 7},
                             true,
                             {{{{Kind::Code, "red", {}}, {Kind::Code, "1", {}}}},
                              {{{Kind::Code, "red", {}}, {Kind::Code, "3", {}}}},
                              {{{Kind::Code, "blue", {}}, {Kind::Code, "1", {}}}},
                              {{{Kind::Null, {}, {}}, {Kind::Any, {}, {}}}}}}};
  // Each row starts as 1|1|2|1|2|red|1. The first case merges: a = 4 and b = 5 give a total of 9.
  // In the second, 6 + 6 breaks the limit of 10, so the version's row stays whole as 6|1|7 and is
  // a conflict. The next three fail likewise on a species outside the subtype's domain, or on blue
  // with size 3. In the last, both sides changed b, and the version's 2 stands.
  struct {
    Values mine, theirs;
    const char* expected;
    bool conflicts;
  } const cases[] = {
      {{{"a", 4}}, {{"b", 5}}, "4|5|9|1|2|red|1", false},
      {{{"a", 6}}, {{"b", 6}}, "6|1|7|1|2|red|1", true},
      {{{"species", 1}}, {{"kind", 2}}, "1|1|2|1|1|red|1", true},
      {{{"kind", 2}}, {{"species", 1}}, "1|1|2|2|2|red|1", true},
      {{{"colour", "blue"}}, {{"size", "3"}}, "1|1|2|1|2|blue|1", true},
      {{{"a", 4}, {"b", 2}}, {{"b", 3}}, "4|2|6|1|2|red|1", true},
  };
  const auto main = Create(
      trees, std::vector<Values>(std::size(cases),
                                 {{"a", 1}, {"b", 1}, {"kind", 1}, {"species", 2}, {"colour", "red"}, {"size", "1"}}));
  std::vector<String> expected, conflicts;
  for (const auto& each : cases) {
    // The case's position gives the row id, from 1 up. `each` has to be a reference, because the
    // subtraction needs an address inside `cases`.
    const int64_t id = &each - cases + 1;
    Update(planned, id, each.mine);
    Update(main, id, each.theirs);
    expected.emplace_back(each.expected);
    if (each.conflicts) conflicts.push_back(Format("%d merged", id));
  }
  plan->Reconcile();
  EXPECT_EQ(Rows(planned, "a, b, total, kind, species, colour, size"), expected);
  EXPECT_EQ(Conflicts(), conflicts);
  (*plan)->Post("");
  EXPECT_EQ(Rows(main, "a, b, total, kind, species, colour, size"), expected);
}

TEST_F(MergedRows, ThatAddNothingToDefaultsAreNoChangeOfTheVersion) {
  const auto main = Create(Class("wells").Integer("a").Integer("b").Tracked(), {{{"a", 1}, {"b", 1}}});
  Update(planned, 1, {{"a", 2}});
  Update(main, 1, {{"a", 2}, {"b", 2}});
  // Both sides set a to 2, so the merged row equals DEFAULT's and no conflict is found.
  EXPECT_FALSE(plan->Reconcile());
  // Were row 1 still counted as updated in the version, this delete would meet an update and the
  // post would bring the row back.
  Delete(main, 1);
  (*plan)->Post("");
  EXPECT_THAT(Rows(main, "a"), IsEmpty());
}

TEST_F(MergedRows, PassOnUniqueValuesInAnyOrder) {
  const auto main = Create(Class("poles").Text("code").Indexed(true),
                           {{{"code", "1"}}, {{"code", "2"}}, {{"code", "3"}}, {{"code", "4"}}});
  // Rows 1 and 2 exchange theirs; 3 takes that of 4, which takes a new one.
  const std::pair<int64_t, const char*> steps[] = {{1, "T"}, {2, "1"}, {1, "2"}, {4, "Z"}, {3, "4"}};
  // "T" is needed because each single edit must already be unique within the version. The post has
  // only the final rows to write, 2, 1, 4, Z, and row 1 takes "2" while DEFAULT's row 2 still
  // holds it.
  for (const auto& [id, code] : steps) Update(planned, id, {{"code", code}});
  (*plan)->Post("");
  EXPECT_THAT(Rows(main, "code"), ElementsAre("2", "1", "4", "Z"));

  // Rows 3 and 4 hold these values now, so neither an update nor an insert may take them.
  for (const Values& taken : {Values{{"code", "4"}}, Values{{"code", "Z"}}}) {
    EXPECT_ANY_THROW(Update(planned, 1, taken));
    EXPECT_ANY_THROW(Insert(planned, taken));
  }
  // A row may be saved with the value it already has, and a deleted row's value is free again. The
  // last "Z" below therefore belongs to a new row, not to row 4.
  Update(planned, 1, {{"code", "2"}});
  Delete(planned, 4);
  Insert(planned, {{"code", "Z"}});
  (*plan)->Post("");
  EXPECT_THAT(Rows(main, "code"), ElementsAre("2", "1", "4", "Z"));
}

TEST_F(MergedRows, ThatWereSavedAsTheyWereAreNoChange) {
  const auto main = Create(Class("wells").Text("name").Tracked(),
                           {{{"name", "a"}}, {{"name", "b"}}, {{"name", "c"}}, {{"name", "d"}}});
  for (const char* name : {"", "for a while"}) {
    // The underscore only fills index 0, so ids 1 to 3 pick a, b and c. The first pass saves the
    // names unchanged, the second makes "afor a while" and so on, and the loop below puts the old
    // names back.
    for (const int64_t id : {1, 2, 3}) Update(planned, id, {{"name", Format("%c%s", "_abc"[id], name)}});
  }
  for (const int64_t id : {1, 2, 3}) Update(planned, id, {{"name", Format("%c", "_abc"[id])}});
  Update(planned, 4, {{"name", "mine"}});
  // Rows 1 to 3 have been saved three times but end with the values they began with, so only row 4
  // is a difference.
  EXPECT_EQ(ListOf(GetDifferenceIds(planned, 0, -1).updates), Ids{4});
  Update(main, 1, {{"name", "theirs"}});
  (*plan)->Post("");
  EXPECT_THAT(Rows(main, "name"), ElementsAre("theirs", "b", "c", "mine"));

  // Row 2 was saved in the version too, yet this is no conflict: the row simply goes from the
  // version as well.
  Delete(main, 2);
  EXPECT_FALSE(plan->Reconcile(false));
  EXPECT_THAT(Rows(planned, "name"), ElementsAre("theirs", "c", "mine"));
}

TEST_F(MergedRows, StandThereOnceUnderEachGlobalId) {
  const auto main = Create(Class("wells").Text("name"), {{{"name", "old"}}});
  // DEFAULT later inserts rows under both of these ids, one that the version updated and one that
  // it inserted itself.
  const Variant old = ValueOf(main, 1, "global_id"), fresh = GuidText(NewGuid());
  Update(planned, 1, {{"name", "mine"}});
  Insert(planned, {{"name", "my new"}, {"global_id", fresh}});
  Delete(main, 1);
  Insert(main, {{"name", "theirs"}, {"global_id", old}});
  Insert(main, {{"name", "their new"}, {"global_id", fresh}});

  EXPECT_TRUE(plan->Reconcile());
  EXPECT_THAT(Rows(planned, "name"), ElementsAre("mine", "my new"));
  // The version's insert took id 2, so DEFAULT's two inserts are rows 3 and 4. Row 1 survives
  // DEFAULT's delete, and rows 3 and 4 give way because rows 1 and 2 already hold their global
  // ids.
  EXPECT_THAT(Conflicts(), ElementsAre("1 kept", "3 deleted", "4 deleted"));
  (*plan)->Post("");
  EXPECT_THAT(Rows(main, "name"), ElementsAre("mine", "my new"));
}

TEST_F(MergedRows, TakeOverWhatIsRelatedToARowThatDefaultAddedAgain) {
  const auto visits = file.Create(Class("visits").Integer("well").History(Registration::BranchVersioned));
  const auto parts = file.Create(Class("parts").Integer("well").History(Registration::BranchVersioned));
  const auto main = Create(Class("wells").Text("name"), {{{"name", "old"}}});
  file.Relate("well_visits", main, visits, "well");
  file.Relate("well_parts", main, parts, "well", true);
  const auto pairs = query<ITable>(file.RelateManyToMany("visited", visits, main));
  const Variant id = ValueOf(main, 1, "global_id");
  Update(planned, 1, {{"name", "mine"}});
  Delete(main, 1);
  Insert(main, {{"name", "theirs"}, {"global_id", id}});
  // The row DEFAULT added again has id 2, and the related rows refer to it by that number, not by
  // its global id.
  for (ITable* related : {visits.Get(), parts.Get()}) Insert(related, {{"well", 2}});
  Insert(pairs, {{"origin_id", 1}, {"destination_id", 2}});

  EXPECT_TRUE(plan->Reconcile());
  (*plan)->Post("");
  EXPECT_THAT(Rows(main, "name"), ElementsAre("mine"));
  // Row 1 wins and row 2 goes, so references to 2 have to become 1 in both related tables and in
  // the pairs; otherwise they would point at a row that is gone.
  EXPECT_THAT(Rows(visits, "well"), ElementsAre("1"));
  EXPECT_THAT(Rows(parts, "well"), ElementsAre("1"));
  EXPECT_THAT(Rows(pairs, "destination_id"), ElementsAre("1"));
}

TEST_F(MergedRows, MoveTheRecordedExtentOnlyOnceTheyArePosted) {
  const auto main = Create(Class("wells").Points(), {{{"shape", Point(1, 1)}}});
  const auto right = [](ITable* table) {
    const Envelope extent = table->GetExtent();
    return extent.xMax;
  };
  Update(planned, 1, {{"shape", Point(50, 1)}});
  // Read after the version's edit, so that a change leaking into DEFAULT's extent would show as
  // 50.
  EXPECT_EQ(right(main), 1);
  EXPECT_EQ(right(planned), 50);
  (*plan)->Post("");
  EXPECT_EQ(right(main), 50);
}

TEST_F(MergedRows, AreComparedWithWhatBothSidesLastHad) {
  const auto main = Create(Class("wells").Text("name"), {{{"name", "old"}}, {{"name", "old"}}});
  const Moment start = file->GetMoment();
  Insert(planned, {{"name", "new"}});
  Update(planned, 1, {{"name", "posted"}});
  (*plan)->PostRows({{"wells", {1, 3}}});
  // Taken before either side edits again, so it is an upper bound for the common moments of rows 1
  // and 3.
  const Moment posted = file->GetMoment();
  for (const int64_t id : {1, 2, 3}) {
    Update(planned, id, {{"name", "mine"}});
    Update(main, id, {{"name", "theirs"}});
  }
  ASSERT_TRUE(plan->Reconcile());
  std::vector<String> common;
  for (const int64_t id : {1, 2, 3}) {
    const std::optional<Moment> moment = GetCommonMoment(planned, id);
    ASSERT_TRUE(moment);
    EXPECT_LE(*moment, id == 2 ? start : posted);
    // Reads DEFAULT as it was at the common moment, which must show neither "mine" nor "theirs".
    common.push_back(ValueOf(TableAt(main, "", *moment), id, "name").AsText());
  }
  EXPECT_THAT(common, ElementsAre("posted", "old", "new"));
}

TEST_F(MergedRows, GiveUpWhenTheTimeIsUpAlsoInASession) {
  Create(Class("wells").Text("name"), {});
  const Guid session = plan->StartEditing();
  const DeadlineScope limit({.milliseconds = 500});
  // Resuming and starting have to finish within the 500 milliseconds, so that the insert is the
  // first step to meet the expired limit.
  plan->sessions->Resume(session, true);
  EditGuard guard(plan->workspace);
  guard.Start();
  std::this_thread::sleep_for(std::chrono::milliseconds(510));
  EXPECT_EQ(TryInsert(planned), E_ABORT) << "each row is over before SQLite looks at the clock";
}

}  // namespace
}  // namespace kelvo::test
