/*
 * Checks what a service does around its requests: it takes addresses and subscriptions from the
 * request's scope, reports costs, sends the events of edits, and looks whether its database is
 * still the one it was built on. Request opens a scope, activates the service in it and
 * deactivates it at the end. The later tests change the database behind a running service and then
 * ask it again, where 200 means served and 503 refused. Comparing the address of the service
 * object before and after tells whether it was built anew.
 */
#include "geodatabase/attachments.h"
#include "geodatabase/following.h"
#include "host/environment.h"
#include "host/state/databases.h"
#include "host/stores.h"
#include "json/vocabulary.h"
#include "layer/fields.h"
#include "service/fixtures.h"
#include "service/response_caching.h"
#include "support/gdal.h"
#include "support/geodatabase.h"

// What happens around each request.
namespace orvane::test {
namespace {

class RequestsTest : public ::testing::Test {
 protected:
  TestGeodatabase town;
  ComPtr<ITable> wells = town.Create(Class("wells").Points().Text("name"));
};

// The scope of one request, with the service activated.
struct Request {
  // The initialisers run in the order of the members, so the scope is open before Activate needs
  // it.
  Request(GraphicOrvane& service, const Settings& environment)
      : scope(MakePropertySet(environment)), service(service), activated(service.Activate()) {}
  // Runs before the members are destroyed, so Deactivate still finds its scope. It is called even
  // if the activation failed.
  ~Request() { Ignore(service.Deactivate()); }

  RequestScope scope;
  GraphicOrvane& service;
  HRESULT activated;
};

TEST_F(RequestsTest, FileAddressesBeginWithTheAddressOfTheirOwnRequest) {
  const BareService service(town);
  for (const String base : {"https://h/a", "https://g/a"}) {
    // Lives for one round of the loop, so the first address is gone before the second is set.
    const Request request(*service.service, {{c_requestContextUrl, base}});
    ASSERT_OK(request.activated);
    EXPECT_EQ(service->map.virtualOutputDirectory, base + "/out/");
  }
  // No request is open here, and without a scope the service refuses to be activated.
  EXPECT_EQ(service->Activate(), E_UNEXPECTED);
}

TEST_F(RequestsTest, CarryTheRealmAndCostWhatTheMapSays) {
  TestService service(town, {.map = R"({"layers": [{"id": 0, "source": "wells"}],
                                        "costUnits": {"costUnitsPerRequestUnit_queryCount": 2.5}})",
                             .properties = {{"realm", "town.example"}}});
  // The rate is for counting queries. One count costs 2.5, while the query for the rows
  // themselves, for which the map sets no rate, costs 0.
  EXPECT_EQ(service.Ask("layers/0", "query", R"({"where": "1=1", "returnCountOnly": true})").meter.cost, 2.5);
  EXPECT_EQ(service.Ask("layers/0", "query", R"({"where": "1=1"})").meter.cost, 0);

  // The environment is empty, so the realm found in the scope must have come from the service's
  // own properties.
  const Request request(service.Service(), {});
  EXPECT_EQ(Property<String>(request.scope.Properties(), c_realm), "town.example");
}

TEST_F(RequestsTest, EachKindOfEditSetsItsBitAndNoneOutlivesItsRequest) {
  town.EnableAttachments(wells);
  const auto unpublished = town.Create(Class("notes").Text("name"));
  const TestService service(town, {.map = R"({"layers": [{"id": 0, "source": "wells"}]})"});
  GraphicOrvane& running = service.Service();
  const GraphicFeatureLayer& layer = *running.layers.GetLayer(0);
  const Settings subscribed = {
      {c_QVWebhookEvents, "rowsCreated,rowsChanged,rowsDeleted,attachmentsAdded,attachmentsDeleted"},
      {c_queueId, "test"},
      {c_queueConnection, HostDatabaseFile(service.Host())}};
  // One call is one request. With `sends` false it ends without handing its events to the queue.
  const auto edit = [&](const Settings& environment, bool sends, const std::function<void()>& work) {
    const Request request(running, environment);
    work();
    if (sends) running.webhooks.SendEventMessageToServerQueue({1}, 1);
  };

  int64_t well = 0, file = 0;
  edit(subscribed, true, [&] { well = Insert(layer.source.table, {{"name", "Old"}}); });
  // This change is recorded but not sent. If it outlived its request, rowsChanged would turn up in
  // the next message beside attachmentsAdded.
  edit(subscribed, false, [&] { Update(layer.source.table, well, {{"name", "Never told"}}); });
  edit(subscribed, true, [&] { file = layer.attachments.manager->Add(well, {.name = "a.txt", .data = "a"}); });
  edit(subscribed, true, [&] { layer.attachments.manager->Delete(file); });
  // The table is reached through the service's own workspace, but the map doesn't publish it, so
  // sending produces no message.
  edit(subscribed, true, [&] {
    const ComPtr<ITable> notes = running.data.workspace->OpenTable("notes");
    Insert(notes, {{"name", "Not published"}});
  });
  edit({}, true, [&] { Update(layer.source.table, well, {{"name", "Nobody subscribes"}}); });
  // Two kinds of edits in one request make one message that names both.
  edit(subscribed, true, [&] {
    Update(layer.source.table, well, {{"name", "Last"}});
    Delete(layer.source.table, well);
  });

  std::vector<String> events;
  for (const auto& message : service.QueuedWebhooks()) events.push_back(JsonAt(message, "events/*"));
  // Seven requests leave four messages: the unsent one, the unpublished table and the one without
  // a subscription add none.
  EXPECT_THAT(events, ElementsAre("rowsCreated", "attachmentsAdded", "attachmentsDeleted", "rowsChanged,rowsDeleted"));
}

TEST_F(RequestsTest, ConnectionsAreCheckedAfterEachIntervalHoweverLongTheServiceRan) {
  ManualClock clock;
  const BareService service(town, {}, {{"connectionCheckInterval", "60"}});
  const auto refusalAfter = [&](int64_t seconds) {
    clock.now += seconds * 1000;
    // The request lives until the end of the whole statement, so the error is read before
    // Deactivate can run.
    return Succeeded(Request(*service.service, {}).activated) ? "" : TakeErrorInfo().value().description;
  };
  // Thirty days are 2,592,000,000 milliseconds, more than a signed 32-bit number can hold. The
  // interval has to be reckoned in something wider.
  EXPECT_EQ(refusalAfter(30 * 86'400), "");
  std::filesystem::remove(town.Path());
  // Sixty seconds later the next check is due and notices the missing file. From then on each
  // activation is refused, even one second later when no check is due.
  EXPECT_THAT(refusalAfter(60), HasSubstr("removed or replaced"));
  EXPECT_THAT(refusalAfter(1), HasSubstr("Recycling"));
  EXPECT_THAT(refusalAfter(1), HasSubstr("Recycling"));
}

TEST(ChangedDataTest, AFileThatIsGoneIsNotServedAndItsSuccessorIs) {
  const auto before = TestGeodatabase::Foreign(ForeignFeatures("wells", "POINT", "name TEXT"));
  const auto after = TestGeodatabase::Foreign(ForeignFeatures("wells", "POINT", "depth REAL"));
  const TempFolder folder;
  const path file = folder.Path() / "wells.gpkg";
  // Writes a copy under the name that the service will use. The target must not hold a database
  // already, which is why the file is removed before its successor is written.
  before.Sql(Format("VACUUM INTO '%s'", file.string()));
  TestService service(file);
  ASSERT_EQ(service.Ask("").status, 200);

  std::filesystem::remove(file);
  EXPECT_EQ(service.Ask("").status, 503);
  after.Sql(Format("VACUUM INTO '%s'", file.string()));
  ASSERT_EQ(service.Ask("").status, 200);
  // The column depth exists only in the successor, so the service has read the new structure and
  // not merely reopened the file.
  EXPECT_TRUE(FindPropertyInfo(*service.Service().layers.GetLayer(0), "depth"));
}

TEST(ChangedDataTest, TheServiceFollowsWhatAnotherProgramDoesToItsTables) {
  const auto data = TestGeodatabase::Foreign(ForeignFeatures("wells", "POINT", "old TEXT, name TEXT") +
                                             ForeignTable("visits", "note TEXT"));
  TestService service(data, {.map = R"({"layers": [{"id": 0, "source": "wells"}],
                                        "tables": [{"id": 1, "source": "visits"}]})"});
  const auto change = [&](const String& sql) {
    // The text is split at each semicolon, so a value in these statements can't contain one.
    for (const String& statement : Split(sql, ";")) data.Sql(statement);
    return service.Ask("").status;
  };
  // Removes the table and what the GeoPackage registers about it. The geometry column goes before
  // the contents, since its row refers to them.
  const auto drop = [](const char* table) {
    return Format(
        "DROP TABLE %1; DELETE FROM gpkg_geometry_columns WHERE table_name = '%1';"
        "DELETE FROM gpkg_contents WHERE table_name = '%1'",
        table);
  };

  // Holding a reference keeps the address from being used again, so comparing pointers really
  // tells one service object from another.
  const ComPtr<GraphicOrvane> first = &service.Service();
  EXPECT_EQ(change("INSERT INTO visits(note) VALUES('Rows are no structure')"), 200);
  EXPECT_EQ(change("CREATE TABLE scratch(note); CREATE INDEX scratched ON scratch(note)"), 200);
  // New rows and tables that the service doesn't publish are no reason to build it anew.
  EXPECT_EQ(&service.Service(), first.Get());

  EXPECT_EQ(change("ALTER TABLE visits ADD COLUMN depth REAL"), 200);
  EXPECT_TRUE(FindPropertyInfo(*service.Service().layers.GetLayer(1), "depth"));
  EXPECT_EQ(change("ALTER TABLE wells DROP COLUMN old"), 200);
  EXPECT_FALSE(FindPropertyInfo(*service.Service().layers.GetLayer(0), "old"));

  EXPECT_EQ(change(drop("wells")), 200);
  // One lost table costs only its layer, as long as another can still be served.
  EXPECT_THAT(LayerIds(service.Service()), ElementsAre(1));
  EXPECT_THAT(service.log.Texts(1), Contains("Initialization of Layer: wells failed."));

  // With the last table gone nothing is left to serve. The service recovers as soon as a published
  // table is back.
  EXPECT_EQ(change(drop("visits")), 503);
  EXPECT_EQ(change(ForeignFeatures("wells", "POINT", "name TEXT")), 200);
  EXPECT_THAT(LayerIds(service.Service()), ElementsAre(0));
}

TEST(ChangedDataTest, WhileOneTableIsMadeAnewTheOthersAreServed) {
  TestGeodatabase data;
  const auto history = Registration::ArchivingOnly;
  const auto wells = data.Create(Class("wells").Points().Text("name").History(history));
  const auto visits = data.Create(Class("visits").Text("note").Add("well", FieldType::GUID).History(history));
  data.Relate("well_visits", wells, visits, "well");
  const ServiceOptions options = {
      .map = R"({"layers": [{"id": 0, "source": "wells"}], "tables": [{"id": 1, "source": "visits"}]})",
      .capabilities = "Query,Create,Update,Delete,Editing,Append,Extract"};
  TestService service(data, options);
  const auto status = [](TestService& asked, int layer) {
    return asked.Ask(Format("layers/%d", layer), "query", R"({"where": "1=1"})").status;
  };
  ASSERT_EQ(status(service, 0), 200);
  const ComPtr<GraphicOrvane> first = &service.Service();

  // A connection of its own stands for the other program, so the geodatabase object isn't told of
  // the changes.
  SqliteConnection program;
  program.Open(data.Path(), SqliteOpen::readWrite);
  // After each step wells is in a different broken state: missing, then there but empty, then with
  // a row. None of them matches what the geodatabase has registered.
  for (const char* step : {"DROP TABLE wells; DROP TABLE rtree_wells_shape",
                           "CREATE TABLE wells(fid INTEGER PRIMARY KEY, name TEXT, shape POINT)",
                           "INSERT INTO wells(name) VALUES ('New')"}) {
    SCOPED_TRACE(step);
    program.Execute(step);
    // Started while the table is in this state, so a new service is held to the same answers as
    // the one that was running before.
    TestService later(data, options);
    for (TestService* asked : {&service, &later}) {
      EXPECT_EQ(status(*asked, 0), 503);
      // Operations that need wells are refused as a whole, even where they ask for visits as well.
      const struct {
        const char *resource, *operation, *input;
      } others[] = {
          {"layers/0", "append", "{}"},
          {"", "applyEdits", R"({"edits": [{"id": 0, "adds": [{"attributes": {"name": "a"}}]}]})"},
          {"", "createReplica", R"({"layers": "0,1", "syncModel": "none", "replicaName": "a", "dataFormat": "csv"})"},
          {"", "createReplica", R"({"layers": "0,1", "syncModel": "none", "replicaName": "a"})"},
      };
      for (const auto& [resource, operation, input] : others) {
        const Answer refused = asked->Ask(resource, operation, input);
        EXPECT_EQ(refused.status, 503) << input << refused.body;
      }
      EXPECT_EQ(status(*asked, 1), 200);
      EXPECT_EQ(asked->Ask("", "", "{}").status, 200);
    }
    // The running service has refused a layer without being replaced.
    EXPECT_EQ(&service.Service(), first.Get());
  }
  // Layer 0 is expected again only when the program is finished and the geodatabase has followed
  // the changes.
  program.Close();
  LetRest(data.Path());
  FollowOthers(data.Get());
  EXPECT_EQ(status(service, 0), 200);
  EXPECT_EQ(status(service, 1), 200);
}

TEST(ChangedDataTest, AChangeThatComesWhileTheServiceIsBuiltAnewIsNotMissed) {
  const auto data = TestGeodatabase::Foreign(ForeignTable("visits", "note TEXT"));
  TestService service(data);
  std::vector<String> added = {"first"};
  const auto addLast = [&] { data.Sql("ALTER TABLE visits ADD COLUMN " + added.back()); };
  // Gives the next request a reason to build the service anew, and so makes the log lines that set
  // off the further changes.
  addLast();
  // The lines of the log tell how far it is. Those of statements come while they hold the file.
  int lines = 0;
  SetLogSink([&](std::string_view line) {
    // The counted lines are those without SQLite in them. The 20th and the 40th each add a column,
    // after20 and after40, and with three names in the list it stops.
    if (line.find("SQLite") != line.npos || ++lines % 20 != 0 || added.size() > 2) return;
    // The name is stored before the statement runs, so lines logged meanwhile already see the
    // longer list.
    added.push_back(Format("after%d", lines));
    addLast();
  });
  EXPECT_EQ(service.Ask("").status, 200);
  // Fails if the rebuild logged too few lines, as the test would then have changed nothing in the
  // middle of it.
  EXPECT_EQ(added.size(), 3u) << lines;
  // This request has to pick up whatever came too late for the first one.
  EXPECT_EQ(service.Ask("").status, 200);
  for (const String& name : added) {
    EXPECT_TRUE(FindPropertyInfo(*service.Service().layers.GetLayer(0), name)) << name;
  }
}

TEST_F(RequestsTest, OnlyListedLayersOfTheServiceAreCached) {
  town.Create(Class("visits").Text("note"));
  const TestService service(town, {.mapProperties = {{"layerCache", R"([{"id": 1}, {"id": 1, "expiration": 9}, 5,
      {"id": -1, "expiration": 4}, {"id": 8, "expiration": 4}])"}}});
  // The first entry for a layer wins, and without an expiration it gets 1, so the later 9 is
  // ignored. The bare 5 is skipped without harm to the rest.
  EXPECT_EQ(service.Service().settings.layerCacheExpirations.at(1), 1);

  const RequestScope scope(MakePropertySet({{kServiceNameKey, "test"}}), &service.Host(), nullptr);
  // Layer 0 is published but not listed and 8 is listed but not published, so only layer 1 passes
  // both conditions.
  for (const auto& [layer, isStored] : {std::pair{0, false}, {1, true}, {8, false}}) {
    const CacheKey key = {ResponseCacheServiceKey(service.Service()), "Orvane", layer, "request"};
    EXPECT_EQ(ResponseCache::Put(key, 1, {"{}"}), isStored) << layer;
  }
}

}  // namespace
}  // namespace orvane::test
