/*
 * Pairs the rows of two tables through relationship classes, once by a foreign key in the
 * destination and once by a link table that has rows of its own. The fixture fills houses and
 * people alike for each test, and the results come back as pairs of object ids or as a cursor over
 * the related rows. Two tests also read through a workspace opened at an earlier moment, so there
 * the moment has to be taken at the right place among the edits.
 */
#include <gmock/gmock.h>

#include "support/geodatabase.h"

namespace kelvo::test {
namespace {

using ::testing::ElementsAre;
using ::testing::IsEmpty;
using ::testing::Pair;

class RelationshipClass : public ::testing::Test {
 protected:
  RelationshipClass() {
    for (const char* name : {"Mill", "Inn", "Barn"}) Insert(houses, {{"name", name}});
    // The key is the global id of a house, while the tests speak in object ids: Ada (1) and Cora
    // (3) live in house 2, Bram (2) in house 1, and Nomad (4) nowhere.
    Insert(people, {{"name", "Ada"}, {"home", ValueOf(houses, 2, "global_id")}});
    Insert(people, {{"name", "Bram"}, {"home", ValueOf(houses, 1, "global_id")}});
    Insert(people, {{"name", "Cora"}, {"home", ValueOf(houses, 2, "global_id")}});
    Insert(people, {{"name", "Nomad"}});
  }

  // Members are initialized in this order and before the constructor's body, so the tables exist
  // when the rows above go in.
  TestGeodatabase database;
  ComPtr<ITable> houses = database.Create(Class("houses").Text("name").History(Registration::BranchVersioned));
  ComPtr<ITable> people =
      database.Create(Class("people").Text("name").Add("home", FieldType::GUID).History(Registration::BranchVersioned));
};

TEST_F(RelationshipClass, OneToManyIsWalkedFromBothSides) {
  const auto residents = database.Relate("residents", houses, people, "home");
  // House 3 is empty and 99 does not exist; both are passed over without an error.
  EXPECT_THAT(residents->Pairs({1, 2, 3, 99}, Role::Origin), ElementsAre(Pair(1, 2), Pair(2, 1), Pair(2, 3)));
  // The id that was asked for comes first in a pair whichever the side: person 3 lives in house 2.
  EXPECT_THAT(residents->Pairs({3, 4}, Role::Destination), ElementsAre(Pair(3, 2)));
  EXPECT_THAT(residents->Pairs({}, Role::Origin), IsEmpty());
  // A relationship held by a foreign key has no rows to offer as a table.
  EXPECT_FALSE(query<ITable>(residents));
  const ComPtr<ITable> origin = residents->GetOriginClass();
  EXPECT_TRUE(SameObject(origin, houses));

  QueryFilter filter;
  filter.where = "name <> 'Bram'";
  filter.orderBy = "name DESC";
  // Houses 1 and 2 hold Ada, Bram and Cora; the filter then drops Bram and turns the order round.
  ComPtr<ICursor> rows = residents->Related({1, 2}, Role::Origin, filter);
  EXPECT_THAT(Rows(rows, "name"), ElementsAre("Cora", "Ada"));
  rows = residents->Related({3}, Role::Origin);
  EXPECT_THAT(Rows(rows, "name"), IsEmpty());
}

TEST_F(RelationshipClass, ManyToManyIsATableWithItsOriginsHistory) {
  const auto owners = database.RelateManyToMany("owners", houses, people);
  const auto links = query<ITable>(owners);
  EXPECT_TRUE(SameObject(links, database.Open("owners")));
  EXPECT_FALSE(query<IFeatureClass>(owners));
  EXPECT_TRUE(links->IsSame(owners));
  EXPECT_EQ(links->Info()->registration, Registration::BranchVersioned);
  // The pair of 3 and 2 is entered twice, and person 99 does not exist: the table takes both, but
  // Pairs names the double once and leaves out 99.
  for (const auto& [house, person] : {std::pair{1, 1}, {1, 2}, {3, 2}, {3, 2}, {3, 99}}) {
    Insert(links, {{"origin_id", house}, {"destination_id", person}});
  }
  EXPECT_THAT(owners->Pairs({1, 2, 3}, Role::Origin), ElementsAre(Pair(1, 1), Pair(1, 2), Pair(3, 2)));
  EXPECT_THAT(owners->Pairs({2}, Role::Destination), ElementsAre(Pair(2, 1), Pair(2, 3)));
}

TEST_F(RelationshipClass, ReadsTheStateOfItsWorkspace) {
  const auto residents = database.Relate("residents", houses, people, "home");
  // Must come before the update, which moves Bram from house 1 to house 3.
  const RowState before{.moment = database->GetMoment()};
  Update(people, 2, {{"home", ValueOf(houses, 3, "global_id")}});
  const ComPtr<IWorkspace> past = database->At(before);
  const ComPtr<IRelationshipClass> then = past->OpenRelationshipClass("residents");
  EXPECT_THAT(then->Pairs({2}, Role::Destination), ElementsAre(Pair(2, 1)));
  EXPECT_THAT(residents->Pairs({2}, Role::Destination), ElementsAre(Pair(2, 3)));
}

TEST_F(RelationshipClass, ASideWithoutHistoryIsReadAsItIsAtAPastMoment) {
  // Created without History, unlike people, so there is no past state of it to read.
  const auto pets = database.Create(Class("pets").Text("name").Integer("owner"));
  database.Relate("pets_of", people, pets, "owner");
  Insert(pets, {{"name", "Rex"}, {"owner", 2}});
  const RowState before{.moment = database->GetMoment()};
  const ComPtr<IWorkspace> past = database->At(before);
  const ComPtr<IRelationshipClass> then = past->OpenRelationshipClass("pets_of");
  const ComPtr<ICursor> rows = then->Related({2}, Role::Origin);
  EXPECT_THAT(Rows(rows, "name"), ElementsAre("Rex"));
}

TEST_F(RelationshipClass, KeysMustExistAndFit) {
  RelationshipInfo wanted;
  wanted.origin = houses->Id();
  wanted.destination = people->Id();
  wanted.originForeignKey = "nothing";
  EXPECT_EQ(Guarded([&] { database->CreateRelationshipClass("r", wanted); }), E_NO_SUCH_FIELD);
  // This field exists in people, but as text, so it gets another error than a missing one.
  wanted.originForeignKey = "name";
  EXPECT_EQ(Guarded([&] { database->CreateRelationshipClass("r", wanted); }), E_INVALIDARG);
  // A refused relationship leaves nothing behind on its origin.
  EXPECT_THAT(houses->Info()->relationships, IsEmpty());
}

}  // namespace
}  // namespace kelvo::test
