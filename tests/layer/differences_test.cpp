/*
 * Reads tables at past moments and in named versions, and asks which ids changed between two
 * moments. The tests take moments from the geodatabase between their edits, so the order of edits
 * and GetMoment calls decides what counts as past. A moment of -1 stands for the present.
 */
#include "layer/differences.h"

#include <gmock/gmock.h>

#include "geodatabase/history.h"
#include "geodatabase/versions.h"
#include "layer/versioned_table.h"
#include "support/published_wells.h"

namespace orvane {
namespace {

using namespace test;
using ::testing::ElementsAre;
using ::testing::IsEmpty;

Class Wells(Registration registration) {
  return Class("wells").Points().Text("name").Text("secret").History(registration);
}

TEST(VersionedTable, AMomentAndAVersionCountOnlyWhereTheDataHasThem) {
  // Without archiving or branches the moment is ignored and the present answers. Where there are
  // no versions, even an unknown version name does no harm. With VersionedWithArchiving the past
  // is read for an empty name or one with an owner before "default", while a bare "DEFAULT" gives
  // the present.
  const struct {
    Registration registration;
    const char* version;
    const char* name;
  } cases[] = {
      {Registration::NotVersioned, "nobody.nothing", "new"},
      {Registration::Versioned, "", "new"},
      {Registration::VersionedWithArchiving, "", "old"},
      {Registration::VersionedWithArchiving, "anybody.default", "old"},
      {Registration::VersionedWithArchiving, "DEFAULT", "new"},
      {Registration::ArchivingOnly, "nobody.nothing", "old"},
      {Registration::BranchVersioned, "", "old"},
  };
  for (const auto& [registration, version, name] : cases) {
    SCOPED_TRACE(Format("registration %d, version '%s'", registration, version));
    TestGeodatabase data;
    const auto wells = data.Create(Wells(registration));
    const int64_t id = Insert(wells, {{"name", "old"}});
    // Taken between insert and update, so "old" is the name that held at this moment.
    const Moment then = data->GetMoment();
    test::Update(wells, id, {{"name", "new"}});
    const auto layer = PublishWells(data);

    const ComPtr<ITable> table = GetTableInVersionAndMoment(*layer, "test", version, then);
    EXPECT_THAT(Rows(table, "name"), ElementsAre(name));
    // Opening the past must not turn the layer's own table away from the present.
    EXPECT_THAT(Rows(layer->source.table, "name"), ElementsAre("new"));
  }
}

TEST(VersionedTable, ANamedBranchHasAPastOfItsOwn) {
  TestGeodatabase data;
  const auto wells = data.Create(Wells(Registration::BranchVersioned));
  const int64_t id = Insert(wells, {{"name", "published"}});
  const ComPtr<IVersion> plan = query<IVersion>(data.Get())->CreateVersion({"plan", -1});
  const ComPtr<ITable> table = OpenTableAt(wells, "plan", -1);
  // Both updates go through the branch's table, so the default version keeps "published"
  // throughout. The moment between them separates "draft" from "final".
  test::Update(table, id, {{"name", "draft"}});
  const Moment then = data->GetMoment();
  test::Update(table, id, {{"name", "final"}});
  const auto layer = PublishWells(data);

  // Version names are found without regard to case.
  const std::tuple<const char*, Moment, const char*> cases[] = {
      {"plan", then, "draft"}, {"PLAN", -1, "final"}, {"", then, "published"}};
  for (const auto& [version, moment, name] : cases) {
    EXPECT_THAT(Rows(GetTableInVersionAndMoment(*layer, "test", version, moment), "name"), ElementsAre(name));
  }
}

TEST(VersionedTable, WhatDoesNotExistIsNotAnsweredWithThePresent) {
  TestGeodatabase data;
  Insert(data.Create(Wells(Registration::BranchVersioned)), {{"name", "old"}});
  const auto layer = PublishWells(data);
  const auto open = [&](const char* version, Moment moment) {
    return Guarded([&] { GetTableInVersionAndMoment(*layer, "test", version, moment); });
  };
  // An unknown version has to fail on branch versioned data, even when the present is asked for.
  EXPECT_EQ(open("nobody.nothing", -1), E_NO_SUCH_VERSION);
  // Unlike -1, 0 is a real moment, the start of 1970, which lies before the history of this table.
  EXPECT_EQ(open("", 0), E_HISTORY_MISSING);
}

TEST(IdDifferences, TellWhatChangedBetweenTwoMoments) {
  TestGeodatabase data;
  const auto wells = data.Create(Wells(Registration::ArchivingOnly));
  const int64_t renamed = Insert(wells, {{"name", "a"}, {"shape", Point(1, 1)}});
  const int64_t gone = Insert(wells, {{"name", "b"}});
  const int64_t moved = Insert(wells, {{"name", "c"}, {"shape", Point(1, 1)}});
  // Taken after the first three inserts, so those rows count as already there and only a later one
  // as inserted.
  DifferenceRequest request{.from = data->GetMoment(), .returnGeometryUpdates = true};
  request.fieldGroups = {{"labels", {"NAME"}}, {"others", {"secret"}}};
  const int64_t added = Insert(wells, {{"name", "d"}});
  test::Update(wells, renamed, {{"name", "A"}});
  test::Delete(wells, gone);
  // Taken before the point moves, so the first comparison must report neither that row nor a
  // geometry update.
  request.to = data->GetMoment();
  test::Update(wells, moved, {{"shape", Point(2, 2)}});

  ChangedIds changes = GetIdDifferences(wells, request);
  EXPECT_THAT(changes.insertedIds, ElementsAre(added));
  EXPECT_THAT(changes.updatedIds, ElementsAre(renamed));
  EXPECT_THAT(changes.deletedIds, ElementsAre(gone));
  EXPECT_FALSE(changes.hasGeometryUpdates);
  // The group is named with "NAME" and still finds the column. Only updated rows belong to a
  // group, not the added or the deleted one.
  EXPECT_THAT(changes.fieldGroupUpdates.at("labels"), ElementsAre(renamed));
  EXPECT_THAT(changes.fieldGroupUpdates.at("others"), IsEmpty());

  // The filter leaves only the moved row, so the other changes drop out. It lists no shape column,
  // yet the geometry still has to be compared.
  const auto filter = MakeFilter({.where = "name = 'c'", .subFields = "object_id"});
  request.to = data->GetMoment();
  request.filter = filter;
  changes = GetIdDifferences(wells, request);
  EXPECT_THAT(changes.insertedIds, IsEmpty());
  EXPECT_THAT(changes.updatedIds, ElementsAre(moved));
  EXPECT_TRUE(changes.hasGeometryUpdates);

  // A group with a field the table lacks is refused rather than reported as unchanged.
  request.fieldGroups = {{"labels", {"title"}}};
  EXPECT_EQ(Guarded([&] { GetIdDifferences(wells, request); }), E_INVALIDARG);
}

}  // namespace
}  // namespace orvane
