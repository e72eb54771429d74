// Parts and wholes when a branch and DEFAULT change different rows of one family.

#include "base/text.h"
#include "com/error_info.h"
#include "geodatabase/attachments.h"
#include "geodatabase/dataset.h"
#include "geodatabase/row_lineage.h"
#include "version_helpers.h"

namespace kelvo::test {
namespace {

using ::testing::ElementsAre;
using ::testing::HasSubstr;
using ::testing::IsEmpty;

Class Versioned(std::string_view name) { return Class(name).Text("name").History(Registration::BranchVersioned); }

// Streets own houses, and houses rooms. DEFAULT has the streets 1 and 2, the house 1 in street 1, and its room 1.
class Parts : public ::testing::Test {
 protected:
  // The three tables as one version sees them, so the same helpers work on DEFAULT and on the
  // branch.
  struct Side {
    ComPtr<ITable> streets, houses, rooms;
  };

  static Side Build(TestGeodatabase& file) {
    const Side side{file.Create(Versioned("streets").Points()), file.Create(Versioned("houses").Integer("street")),
                    file.Create(Versioned("rooms").Integer("house"))};
    file.Relate("street_houses", side.streets, side.houses, "street", true);
    file.Relate("house_rooms", side.houses, side.rooms, "house", true);
    // The object ids follow the order of insertion: "high" becomes street 1 and "low" street 2.
    // The foreign keys below and the tests count on this.
    for (const char* name : {"high", "low"}) Insert(side.streets, {{"name", name}, {"shape", Point(1, 1)}});
    Insert(side.houses, {{"street", 1}});
    Insert(side.rooms, {{"house", 1}});
    return side;
  }

  // The object ids of the three classes.
  static String Content(const Side& side) {
    // The starting state reads "1,2 / 1 / 1". A class without rows leaves its place empty, as in
    // "1,2 /  / ".
    const auto ids = [](ITable* table) { return Join(Rows(table, "object_id"), ","); };
    return ids(side.streets) + " / " + ids(side.houses) + " / " + ids(side.rooms);
  }

  std::vector<String> Conflicts() {
    const std::vector<ConflictClass> classes = plan->GetConflicts();
    std::vector<String> found;
    // Rows that the version changed and DEFAULT deleted are reported as kept, the reverse as
    // deleted. This includes rows drawn in through their family, which neither side need have
    // edited directly.
    for (const ConflictClass& of : classes) {
      for (const int64_t id : of.updateDelete) found.push_back(Format("%s %d kept", of.dataset, id));
      for (const int64_t id : of.deleteUpdate) found.push_back(Format("%s %d deleted", of.dataset, id));
    }
    return found;
  }

  void ExpectRefusal(const std::function<void()>& post, HRESULT code, const char* row) {
    EXPECT_EQ(Guarded(post), code);
    // The error info is taken right after the call that set it. If there is none, an empty one
    // stands in, so the text check runs instead of an empty optional being read.
    EXPECT_THAT(ErrorInfoText(TakeErrorInfo().value_or(ErrorInfo())), HasSubstr(row));
  }

  // Members are initialized in this order, and it matters: the rows must be in DEFAULT before the
  // branch is made, or the branch would begin without them.
  TestGeodatabase file;
  Side main = Build(file);
  Branch plan = Branch::Create(file.Get(), "plan");
  Side planned{plan.Open("streets"), plan.Open("houses"), plan.Open("rooms")};
};

// Street 2 has no houses when the version deletes it; DEFAULT then adds house 2 to it and room 2
// to that house. No single row is changed on both sides, so the clash shows only through the
// relationships.
TEST_F(Parts, ThatDefaultAddedFollowAWholeThatTheVersionDeleted) {
  Delete(planned.streets, 2);
  Insert(main.rooms, {{"house", Insert(main.houses, {{"street", 2}})}});
  ExpectRefusal([&] { plan->Post(""); }, E_NOT_RECONCILED, "Row 2 of houses");
  // The refused post must not have deleted street 2 on its way.
  EXPECT_EQ(Content(main), "1,2 / 1,2 / 1,2");

  EXPECT_TRUE(plan.Reconcile());
  EXPECT_THAT(Conflicts(), ElementsAre("houses 2 deleted", "rooms 2 deleted"));
  plan->Post("");
  EXPECT_EQ(Content(main), "1 / 1 / 1");
}

TEST_F(Parts, ThatTheVersionAddedBringBackTheWholesThatDefaultDeleted) {
  Insert(planned.rooms, {{"house", 1}});
  // Renaming before the delete tells two states apart: the street that comes back must be called
  // "last", as DEFAULT last had it, not "high", as it was when the branch began.
  Update(main.streets, 1, {{"name", "last"}});
  Delete(main.streets, 1);
  ExpectRefusal([&] { plan->Post(""); }, E_NOT_RECONCILED, "Row 2 of rooms");

  EXPECT_TRUE(plan.Reconcile());
  EXPECT_THAT(Conflicts(), ElementsAre("houses 1 kept", "rooms 1 kept", "streets 1 kept"));
  // Both streets lie at 1, 1, so this search finds the returned street only if its shape came back
  // as well.
  const ComPtr<ICursor> found = planned.streets->Search({.geometry = ShapeOf(Box(0, 1, 1, 2))});
  EXPECT_THAT(Rows(found, "name"), ElementsAre("last", "low"));
  plan->Post("");
  EXPECT_EQ(Content(main), "1,2 / 1 / 1,2");
}

// Only the house that DEFAULT deleted by itself is gone.
TEST_F(Parts, ThatDefaultDeletedWithARowThatStaysStayWithIt) {
  const ComPtr<IAttachments> files = file.EnableAttachments(main.houses);
  // Both belong to house 1; "front" is attachment 1 and "back" attachment 2.
  for (const char* name : {"front", "back"}) files->Add(1, {.name = name, .contentType = "text/plain", .data = name});
  Insert(main.houses, {{"street", 1}});
  // The first round has two extra deletes, of house 2 in DEFAULT and attachment 1 in the version.
  // Neither may be undone when street 1 returns with its family. The second round repeats the
  // clash on the posted result, merging by column.
  for (const bool byColumn : {false, true}) {
    SCOPED_TRACE(byColumn);
    // Brings the new house and the attachments into the branch, which is older than they are.
    plan.Reconcile();
    if (!byColumn) Delete(main.houses, 2);
    if (!byColumn) Delete(plan.Open("houses_attachments"), 1);
    Update(planned.streets, 1, {{"name", byColumn ? "wide" : "long"}});
    Delete(main.streets, 1);
    EXPECT_TRUE(plan.Reconcile(byColumn));
    EXPECT_THAT(Conflicts(),
                ElementsAre("houses 1 kept", "houses_attachments 2 kept", "rooms 1 kept", "streets 1 kept"));
    plan->Post("");
    EXPECT_EQ(Content(main), "1,2 / 1 / 1");
    EXPECT_THAT(Rows(file.Open("houses_attachments"), "data"), ElementsAre("back"));
  }
}

TEST_F(Parts, BringBackAPostedWholeWhoseAncestorIsWhatWasPosted) {
  Insert(planned.houses, {{"street", 1}, {"name", "posted"}});
  plan->Post("");
  // DEFAULT has never had this room, so it is not among the conflicts below, though it is the
  // reason why house 2 must come back.
  Insert(planned.rooms, {{"house", 2}});
  Delete(main.houses, 2);
  EXPECT_TRUE(plan.Reconcile());
  EXPECT_THAT(Conflicts(), ElementsAre("houses 2 kept"));
  // House 2 did not exist when the branch began. The common state is therefore the one that was
  // posted, and a table opened at the beginning of the branch would not have the row.
  const ComPtr<ITable> ancestor = TableAt(main.houses, "", GetCommonMoment(planned.houses, 2).value_or(0));
  EXPECT_EQ(ValueOf(ancestor, 2, "name").AsText(), "posted");
}

// DEFAULT changes nothing here, so there are no two sides to report. Room 2 names a house that the
// version itself deleted, and the post must not carry it into DEFAULT without one.
TEST_F(Parts, ThatTheVersionAddedToAWholeThatItHadDeletedMakeNoConflict) {
  Delete(planned.houses, 1);
  Insert(planned.rooms, {{"house", 1}});
  EXPECT_FALSE(plan.Reconcile());
  plan->Post("");
  EXPECT_EQ(Content(main), "1,2 /  / ");
}

TEST_F(Parts, WhoseWholeWasGoneBeforeTheVersionBeganStayAsTheyAre) {
  // As older versions left them, which did not follow what other programs delete.
  file.Sql("DELETE FROM houses");
  // With everything up to the last moment marked as seen, the delete is not followed into the
  // rooms, and room 1 stays behind without a house.
  file.Sql("UPDATE kelvo_geodatabase SET seen = last_moment");
  EXPECT_FALSE(plan.Reconcile());
  Update(planned.rooms, 1, {{"name", "hall"}});
  EXPECT_FALSE(plan.Reconcile());
  plan->Post("");
  EXPECT_EQ(Content(main), "1,2 /  / 1");
}

// The version adds house 2 with room 2 and deletes house 1, which takes room 1 along. Room 2
// cannot go ahead of its house, nor the delete of house 1 ahead of room 1's.
TEST_F(Parts, AreNotPostedApartFromTheirWhole) {
  const int64_t house = Insert(planned.houses, {{"street", 2}});
  const int64_t room = Insert(planned.rooms, {{"house", house}});
  Delete(planned.houses, 1);
  ExpectRefusal([&] { plan->PostRows({{"rooms", {room}}}); }, E_INVALIDARG, "Row 2 of rooms");
  ExpectRefusal([&] { plan->PostRows({{"houses", {1}}}); }, E_INVALIDARG, "Row 1 of rooms");
  // A new whole may go without its part, and the delete of a part without that of its whole. So
  // house 1 stays in DEFAULT without a room, and room 2 is still missing there.
  plan->PostRows({{"houses", {house}}, {"rooms", {1}}});
  EXPECT_EQ(Content(main), "1,2 / 1,2 / ");
}

TEST_F(Parts, GoAndComeWithTheirWholeInARestore) {
  const int64_t street = Insert(planned.streets, {});
  Insert(planned.rooms, {{"house", Insert(planned.houses, {{"street", street}})}});
  Delete(planned.streets, 1);
  // Street 3 was added in the version, so restoring it means removing it, along with house 2 and
  // room 2.
  RestoreRows(planned.streets, {street});
  EXPECT_EQ(Content(planned), "2 /  / ");
  // Naming the room alone is enough: house 1 and street 1 must return for it to have a place.
  // After this the version no longer differs from DEFAULT.
  RestoreRows(planned.rooms, {1});
  EXPECT_EQ(Content(planned), "1,2 / 1 / 1");
  const std::vector<String> modified = plan->GetModifiedClasses(0);
  EXPECT_THAT(modified, IsEmpty());
}

TEST_F(Parts, StayWithTheirWholeWhenAnotherProgramTakesItsObjectId) {
  // The version's own street also got the id 3, which the SQL below then takes in DEFAULT. The
  // street of the version has to give way and becomes 4, and the key in its house must follow, or
  // the house would pass to "theirs".
  Insert(planned.houses, {{"street", Insert(planned.streets, {{"name", "mine"}})}});
  file.Sql("INSERT INTO streets(object_id, name) VALUES (3, 'theirs')");
  file->GetMoment();
  plan.Reconcile();
  EXPECT_THAT(Rows(planned.streets, "object_id, name"), ElementsAre("1|high", "2|low", "3|theirs", "4|mine"));
  EXPECT_THAT(Rows(planned.houses, "street"), ElementsAre("1", "4"));
}

TEST_F(Parts, OfARowThatWasAddedAnewAreNotSharedWithTheRestoredOne) {
  const String globalId = Rows(planned.streets, "global_id").front();
  Delete(planned.streets, 1);
  const int64_t anew = Insert(planned.streets, {{"global_id", globalId}});
  // Street 1 and the new street have the same global id, so one cannot return while the other
  // stays. Restored together, the new one goes and street 1 comes back, but house 1 and room 1,
  // deleted with it, do not.
  ExpectRefusal([&] { RestoreRows(planned.streets, {1}); }, E_INVALIDARG, "restore them together");
  RestoreRows(planned.streets, {1, anew});
  EXPECT_EQ(Content(planned), "1,2 /  / ");
}

TEST_F(Parts, GoOverToTheirWholeWhereItWasAddedAnew) {
  const String globalId = Rows(main.streets, "global_id").front();
  Update(planned.houses, 1, {{"name", "mine"}});
  Delete(main.streets, 1);
  // The same global id makes street 3 the successor of street 1. The house that the version
  // changed is kept and moves from street 1 to 3.
  Insert(main.streets, {{"global_id", globalId}});
  EXPECT_TRUE(plan.Reconcile());
  plan->Post("");
  EXPECT_EQ(Content(main), "2,3 / 1 / 1");
  EXPECT_THAT(Rows(main.houses, "street"), ElementsAre("3"));

  // Moving the house in DEFAULT lets the delete of street 3 be posted without leaving a part
  // behind. The version has not reconciled since, so for it the house still belongs to street 3,
  // and a restore must lead it to the successor, street 4.
  Update(main.houses, 1, {{"street", 2}});
  Delete(planned.streets, 3);
  plan->PostRows({{"streets", {3}}});
  Insert(planned.streets, {{"global_id", globalId}});
  RestoreRows(planned.houses, {1});
  EXPECT_EQ(Content(planned), "2,4 / 1 / ");
  EXPECT_THAT(Rows(planned.houses, "street"), ElementsAre("4"));
}

TEST_F(Parts, ThatAreRestoredBringBackAWholeWhoseDeleteWasPosted) {
  // With the house in street 2 on both sides, the delete of street 1 does not take it along and
  // can be posted alone. The state that a restore returns to still has the house in street 1.
  for (const Side* side : {&planned, &main}) Update(side->houses, 1, {{"street", 2}});
  Delete(planned.streets, 1);
  plan->PostRows({{"streets", {1}}});
  // The second pass shows that a street which was brought back once can be deleted and brought
  // back again.
  for (int time = 0; time < 2; ++time) {
    RestoreRows(planned.houses, {1});
    EXPECT_THAT(Rows(planned.streets, "name"), ElementsAre("high", "low"));
    Delete(planned.streets, 1);
  }
}

TEST_F(Parts, ThatArePairsOfARelationshipTableBelongToBothEnds) {
  const auto pairs = query<ITable>(file.RelateManyToMany("views", main.streets, main.rooms));
  // The pair is added after the branch was made. The version deletes its room without knowing of
  // it, and the delete must reach the pair too, though street 2 stays.
  Insert(pairs, {{"origin_id", 2}, {"destination_id", 1}});
  Delete(planned.rooms, 1);
  ExpectRefusal([&] { plan->Post(""); }, E_NOT_RECONCILED, "Row 1 of views");
  EXPECT_TRUE(plan.Reconcile());
  EXPECT_THAT(Conflicts(), ElementsAre("views 1 deleted"));
}

TEST_F(Parts, ThatARelationshipTableTiesToTheirWholeKeepToItToo) {
  const auto lamps = file.Create(Versioned("lamps"));
  const ComPtr<IRelationshipClass> made = file->CreateRelationshipClass("lighting", {.origin = main.streets->Info()->id,
                                                                                     .destination = lamps->Info()->id,
                                                                                     .destinationForeignKey = "lamp",
                                                                                     .composite = true});
  // The inner insert runs first and gives the lamp's id, which the row in the relationship table
  // then ties to the street.
  const auto addLamp = [&](int street) {
    Insert(query<ITable>(made), {{"origin_id", street}, {"lamp", Insert(lamps, {})}});
  };
  addLamp(2);
  plan.Reconcile();
  // The two clashes run in opposite directions. The mended lamp 1 brings back its tie and street
  // 2, which DEFAULT deletes; lamp 2, which DEFAULT adds to street 1, goes with the street that
  // the version deleted.
  Update(plan.Open("lamps"), 1, {{"name", "mended"}});
  Delete(main.streets, 2);
  Delete(planned.streets, 1);
  addLamp(1);
  plan.Reconcile();
  EXPECT_THAT(Conflicts(), ElementsAre("lamps 1 kept", "lamps 2 deleted", "lighting 1 kept", "lighting 2 deleted",
                                       "streets 2 kept"));
}

TEST_F(Parts, WithoutVersionsHoldBackThePostOfTheirWholesDelete) {
  // Signs have no history, so no branch has a state of its own for them. The reconcile reports
  // nothing, and it is the post that must refuse to leave sign 1 without its street, until the
  // sign is gone.
  const auto signs = file.Create(Class("signs").Integer("street"));
  file.Relate("street_signs", main.streets, signs, "street", true);
  Insert(signs, {{"street", 2}});
  Delete(planned.streets, 2);
  EXPECT_FALSE(plan.Reconcile());
  ExpectRefusal([&] { plan->Post(""); }, E_INVALIDARG, "Row 1 of signs");
  Delete(signs, 1);
  plan->Post("");
}

}  // namespace
}  // namespace kelvo::test
