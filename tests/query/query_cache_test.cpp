#include "base/hash.h"
#include "base/process.h"
#include "base/time.h"
#include "geodatabase/work.h"
#include "query/wells.h"
#include "service/graphic_orvane.h"

namespace kelvo::test {
namespace {

using ::testing::HasSubstr;
using QueryCacheTest = WellsTest;

const Settings kCachedLayer = {{"layerCache", R"([{"id": 0, "expiration": 600}])"}};
constexpr char kCachedNames[] = "features/*/attributes/name";

TEST_F(QueryCacheTest, ATagSparesTheBodyUntilAnEdit) {
  for (const Settings& properties : {Settings(), kCachedLayer}) {
    TestService service = Start({.mapProperties = properties});
    const Answer first = service.Ask("layers/0", "query", AllRows());
    const String tag = JsonAt(first.properties, "ETag");
    EXPECT_EQ(tag, Sha256Hex(first.body));

    service.requestProperties = Format(R"({"ETag": "%s"})", tag);
    const Answer repeated = service.Ask("layers/0", "query", AllRows());
    EXPECT_EQ(repeated.status, 304);
    EXPECT_EQ(repeated.body, "");

    Update(wells, 1, {{"name", tag.substr(0, 8)}});
    EXPECT_EQ(service.Ask("layers/0", "query", AllRows()).At(kCachedNames), tag.substr(0, 8) + ",New,Dry");
  }
}

// SQL behind the geodatabase's back does not move the last edit, so an old answer is one from the cache.
TEST_F(QueryCacheTest, ServesOnlyTheSameRequestOfAListedLayer) {
  TestService service = Start({.mapProperties = kCachedLayer});
  const String withClock = R"({"where": "CURRENT_DATE IS NOT NULL"})";
  const String hinted = AllRows(R"("cacheHint": true)"), once = R"({"where": "depth > 0"})";
  Answer first;
  for (int times = 0; times < 2; ++times) {
    first = service.Ask("layers/0", "query", AllRows(R"("outFields": "name")"));
    service.Ask("layers/0", "query", withClock);
    service.Ask("layers/1", "query", AllRows(R"("outFields": "text")"));
  }
  service.Ask("layers/0", "query", hinted);
  service.Ask("layers/0", "query", once);
  town.Sql("UPDATE wells SET name = 'Unseen'");
  town.Sql("UPDATE notes SET text = 'Unseen'");
  // Or the service would notice, and forget the answers.
  town.Sql("DELETE FROM kelvo_other_edit");
  town.Sql("UPDATE kelvo_geodatabase SET seen = last_moment");

  const Answer hit = service.Ask("layers/0", "query", R"({"outFields": "name", "where": "1=1"})");
  EXPECT_EQ(hit.body, first.body);
  EXPECT_EQ(JsonAt(hit.properties, "ETag"), JsonAt(first.properties, "ETag"));
  EXPECT_EQ(JsonAt(hit.properties, "Content-Type"), "text/plain");
  EXPECT_THAT(service.Ask("layers/0", "query", AllRows(R"("outFields": "name")"), "pbf").body, HasSubstr("Unseen"));
  EXPECT_EQ(service.Ask("layers/0", "query", hinted).At(kCachedNames), "Old,New,Dry");
  EXPECT_THAT(service.Ask("layers/0", "query", once).body, HasSubstr("Unseen"));
  EXPECT_THAT(service.Ask("layers/0", "query", withClock).body, HasSubstr("Unseen"));
  EXPECT_THAT(service.Ask("layers/1", "query", AllRows(R"("outFields": "text")")).body, HasSubstr("Unseen"));

  Delete(wells, 3);
  EXPECT_EQ(service.Ask("layers/0", "query", AllRows(R"("outFields": "name")")).At(kCachedNames), "Unseen,Unseen");
}

// As a job does that is still running when another worker starts.
TEST_F(QueryCacheTest, AnEditThatBeganBeforeTheAnswerWasStoredIsNotHidden) {
  std::optional<TestService> service;
  const auto count = [&] {
    return service->Ask("layers/0", "query", AllRows(R"("returnCountOnly": true)")).At("count");
  };
  const auto work = query<IUnitOfWork>(town.Get());
  work->Start();
  Delete(wells, 1);
  SleepFor(30);
  service.emplace(town, ServiceOptions{.mapProperties = kCachedLayer});
  ASSERT_EQ(count(), "3");
  work->Stop(true);
  EXPECT_EQ(count(), "2");
}

// An edit has its time before it is saved, and a worker may connect in between.
TEST_F(QueryCacheTest, NorIsOneWhoseTimeIsBeforeTheStartOfAWorker) {
  TestService service = Start({.mapProperties = kCachedLayer});
  const auto count = [&] {
    return service.Ask("layers/0", "query", AllRows(R"("returnCountOnly": true)")).At("count");
  };
  ASSERT_EQ(count(), "3");
  town.Sql("DELETE FROM wells WHERE name = 'Dry'");
  town.Sql("DELETE FROM kelvo_other_edit");
  town.Sql("UPDATE kelvo_geodatabase SET seen = last_moment");
  ASSERT_EQ(count(), "3");
  town.Sql("UPDATE kelvo_class_state SET last_edit = last_edit + 1");
  EXPECT_EQ(count(), "2");
}

TEST_F(QueryCacheTest, NorIsACascadeOrTheEditOfAnotherProgram) {
  const auto pumps = town.Create(Class("pumps").Integer("well"));
  town.Relate("well_pumps", wells, pumps, "well", true);
  for (const int well : {1, 2, 3}) Insert(pumps, {{"well", well}});
  TestService service(town, {.map = R"({"tables": [{"id": 0, "source": "pumps"}]})", .mapProperties = kCachedLayer});
  const auto count = [&] {
    return service.Ask("layers/0", "query", AllRows(R"("returnCountOnly": true)")).At("count");
  };
  ASSERT_EQ(count(), "3");
  Delete(wells, 1);
  EXPECT_EQ(count(), "2");

  SleepFor(30);
  town.Sql("DELETE FROM pumps WHERE well = 2");
  town.Sql("UPDATE gpkg_contents SET last_change = strftime('%Y-%m-%dT%H:%M:%fZ', 'now') WHERE table_name = 'pumps'");
  EXPECT_EQ(count(), "1");
}

TEST(QueryCache, NeverGivesOneUsersRowsToAnother) {
  const struct {
    const char *definition, *where;
    Settings properties;
  } cases[] = {
      {"", "1=1", {{"enableOwnershipBasedAccessControl", "true"}, {"allowOthersToQuery", "false"}}},
      {"name = CURRENT_USER", "1=1", {}},
      {"", "name = current_user", {}},
  };
  for (const auto& [definition, where, properties] : cases) {
    const bool byOwner = !properties.empty();
    TestGeodatabase town;
    Class diaries = Class("diaries").Text("name");
    const auto table = town.Create(byOwner ? diaries.Tracked() : diaries);
    for (const char* user : {"ann", "bob"}) {
      Insert(table, byOwner ? Values{{"name", user}, {"creator", user}} : Values{{"name", user}});
    }
    const String map = Format(R"({"tables": [{"id": 0, "source": "diaries", "definition": "%s"}]})", definition);
    TestService service(town, {.map = map, .properties = properties, .mapProperties = kCachedLayer});
    for (const char* user : {"ann", "bob"}) {
      service.caller.user = user;
      EXPECT_EQ(
          service.Ask("layers/0", "query", Format(R"({"where": "%s", "outFields": "name", "cacheHint": true})", where))
              .At(kCachedNames),
          user)
          << definition << where;
    }
  }
}

TEST_F(QueryCacheTest, ATimeNeverHidesAnEdit) {
  TestService service = Start();
  const auto ask = [&](const String& input = AllRows()) { return service.Ask("layers/0", "query", input); };
  EXPECT_EQ(JsonAt(ask().properties, "Last-Modified"), "absent");
  service.Service().data.connectedAt -= kMillisecondsPerMinute;
  town.Sql(Format("UPDATE kelvo_class_state SET last_edit = last_edit - %d", kMillisecondsPerMinute));
  town.Sql("UPDATE gpkg_contents SET last_change = '2020-01-01T00:00:00.000Z'");
  const Answer first = ask();
  const String since = JsonAt(first.properties, "Last-Modified");
  ASSERT_THAT(since, HasSubstr("GMT"));

  service.requestProperties = Format(R"({"If-Modified-Since": "%s"})", since);
  EXPECT_EQ(ask().status, 304);
  EXPECT_EQ(ask(R"({"where": "CURRENT_DATE IS NOT NULL"})").status, 200);
  town.Sql("UPDATE wells SET name = 'Other' WHERE name = 'New'");
  EXPECT_EQ(ask().At(kCachedNames), "Old,Other,Dry");
  Delete(wells, 1);
  EXPECT_EQ(ask().At(kCachedNames), "Other,Dry");
}

}  // namespace
}  // namespace kelvo::test
