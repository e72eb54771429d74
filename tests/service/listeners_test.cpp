/*
 * Checks two ways in which edits are announced: to sinks on a connection point within the process,
 * and as webhook messages that are either read back from the host's queue or posted to a small
 * HTTP server. Listener writes down what it hears and answers with a failure, so the sink tests
 * can tell apart hearing an edit and having a say in it. Subscriber takes the posted body on the
 * server's side and hands it under a mutex to the test that waits for it. The fixture supplies one
 * table, visits, which the tests publish in different ways.
 */
#include <condition_variable>
#include <mutex>

#include "geodatabase/cursor.h"
#include "host/environment.h"
#include "host/http/server.h"
#include "host/state/databases.h"
#include "json/vocabulary.h"
#include "module/object_map.h"
#include "service/fixtures.h"
#include "support/geodatabase.h"
#include "support/running_program.h"

// Those who hear of a service's edits: in its process, and over HTTP.
namespace orvane::test {
namespace {

struct Listener : Object<ITableEvents> {
  HRESULT OnCreate(IRow* row) noexcept override { return Note("created", row); }
  HRESULT OnChange(IRow* row) noexcept override { return Note("changed", row); }
  HRESULT OnDelete(IRow* row) noexcept override { return Note("deleted", row); }
  // The failure is returned on purpose after the event is recorded, so an edit that still goes
  // through proves that a sink's result doesn't count.
  HRESULT Note(const char* word, IRow* row) {
    heard.push_back(Format("%s %d", word, row->Id()));
    return E_FAIL;
  }
  std::vector<String> heard;
};

// The point is looked up by the interface that it calls, not by position. Must ends the matter
// here if the service offers no such point.
ComPtr<IConnectionPoint> PointOf(GraphicOrvane* service) {
  ComPtr<IConnectionPoint> point;
  Must(query<IConnectionPointContainer>(service)->FindConnectionPoint(IidOf<ITableEvents>(), point.Out()));
  return point;
}

// Uses up the enumerator from where it stands, so a second listing needs Reset first. Next hands
// out a counted reference, which the loop releases after its cookie is read. The last, failing
// Next gives none, and the release is then skipped.
std::vector<uint32_t> RemainingCookies(IEnumConnections* sinks) {
  std::vector<uint32_t> cookies;
  for (ConnectData next; sinks->Next(1, &next, nullptr) == S_OK; next.sink->Release()) cookies.push_back(next.cookie);
  return cookies;
}

class ListenersTest : public ::testing::Test {
 protected:
  TestGeodatabase town;
  // Built from `town`, which therefore has to be declared before it.
  ComPtr<ITable> visits = town.Create(Class("visits").Text("note").History(Registration::ArchivingOnly));
  static constexpr char kAdd[] = R"({"features": [{"attributes": {"note": "Seen"}}]})";
};

// Two layers share one table, so a service that listened once per layer would report each edit
// twice. The row added through layer 0 is deleted through layer 1, and each event is noted once.
TEST_F(ListenersTest, ASinkHearsEachRowOnceAndCannotStopAnEdit) {
  TestService service(town, {.map = R"({"tables": [{"id": 0, "source": "visits"}, {"id": 1, "source": "visits"}]})"});
  const ComPtr<IConnectionPoint> point = PointOf(&service.Service());
  const auto listener = Make<Listener>();
  uint32_t cookie = 0;
  // A table is an object but no ITableEvents sink, so it is turned away and takes no cookie.
  EXPECT_EQ(point->Advise(AsUnknown(visits), &cookie), CONNECT_E_CANNOTCONNECT);
  ASSERT_OK(point->Advise(listener, &cookie));
  service.Ask("layers/0", "addFeatures", kAdd);
  service.Ask("layers/1", "deleteFeatures", R"({"objectIds": "1"})");

  ASSERT_OK(point->Unadvise(cookie));
  // A cookie is good for one Unadvise. The edit that follows must leave `heard` as it is, while
  // row 2 in the table shows that it was carried out.
  EXPECT_EQ(point->Unadvise(cookie), CONNECT_E_NOCONNECTION);
  service.Ask("layers/0", "addFeatures", kAdd);
  EXPECT_THAT(listener->heard, ElementsAre("created 1", "deleted 1"));
  EXPECT_THAT(Rows(visits, "object_id"), ElementsAre("2"));
}

TEST_F(ListenersTest, EnumeratorsFollowTheSinksAndAPointMayOutliveItsService) {
  auto service = Make<GraphicOrvane>();
  ComPtr<IEnumConnectionPoints> points;
  ComPtr<IConnectionPoint> point;
  ASSERT_OK(service->EnumConnectionPoints(points.Out()));
  ASSERT_OK(points->Next(1, point.Out(), nullptr));
  // The one point was already taken by Next, so there is nothing left to skip.
  EXPECT_EQ(points->Skip(1), S_FALSE);
  Guid outgoing;
  ASSERT_OK(point->GetConnectionInterface(&outgoing));
  EXPECT_EQ(outgoing, IidOf<ITableEvents>());

  ComPtr<IEnumConnections> sinks, copy;
  EXPECT_EQ(point->EnumConnections(sinks.Out()), OLE_E_NOCONNECTION);
  uint32_t cookie = 0;
  // The cookies run 100, 101, 102. Only the last is kept in `cookie`, which is why the test names
  // 101 itself further down.
  for (int count = 0; count < 3; ++count) ASSERT_OK(point->Advise(Make<Listener>(), &cookie));
  ASSERT_OK(point->EnumConnections(sinks.Out()));
  ASSERT_OK(sinks->Skip(1));
  // The copy starts where the original stands, after 100. By the time it is read 101 has gone and
  // 103 has come, and it yields 102 and 103: enumerators read the current sinks, not a snapshot.
  ASSERT_OK(sinks->Clone(copy.Out()));
  ASSERT_OK(point->Unadvise(101));
  ASSERT_OK(point->Advise(Make<Listener>(), &cookie));
  EXPECT_THAT(RemainingCookies(copy), ElementsAre(102, 103));
  ASSERT_OK(sinks->Reset());
  EXPECT_THAT(RemainingCookies(sinks), ElementsAre(100, 102, 103));

  // Both go, so that `point` alone is left. It must stay usable and answer with an error when
  // asked for a container that no longer exists.
  points.Reset();
  service.Reset();
  ComPtr<IConnectionPointContainer> container;
  EXPECT_EQ(point->GetConnectionPointContainer(container.Out()), E_UNEXPECTED);
}

TEST_F(ListenersTest, AnAggregatedServiceInTheCallersProcessQueuesUnderItsOwnKeys) {
  const auto unpublished = town.Create(Class("notes").Text("note"));
  const TestService hosted(town, {.map = R"({"tables": [{"id": 0, "source": "visits"}]})"});
  const ComPtr<IPropertySet> outer = MakePropertySet({});
  ComPtr<IUnknown> inner;
  // By the rules of COM, an aggregated object may be asked only for IUnknown when it is created.
  // Interfaces obtained from `inner` afterwards carry the identity of `outer`.
  ASSERT_OK(FindClassFactory(kGraphicOrvaneClass.id)
                ->CreateInstance(outer, IidOf<IUnknown>(), reinterpret_cast<void**>(inner.Out())));
  const auto start = query<IGraphicOrvaneInit>(inner);
  EXPECT_TRUE(SameObject(start, outer));
  EXPECT_TRUE(SameObject(query<IRESTRequestHandler>(inner), outer));
  ASSERT_OK(start->InitInProc(hosted.Service().map.server, nullptr, MakePropertySet({}), true));

  // The plain key subscribes to deletions only and the in-process key to changes and creations. A
  // rowsChanged message can therefore come only from the second set.
  const RequestScope scope(MakePropertySet({{c_QVWebhookEvents, "rowsDeleted"},
                                            {c_QVWebhookEventsInProc, "rowsChanged,rowsCreated"},
                                            {c_queueIdInProc, "test"},
                                            {c_queueConnectionInProc, HostDatabaseFile(hosted.Host())}}));
  ASSERT_OK(start->InitWebhooks());
  // `other` lies in a table that the map doesn't publish, so its OnCreate must add nothing,
  // although rowsCreated is subscribed.
  const ComPtr<IRow> served = visits->GetRow(Insert(visits, {})), other = unpublished->GetRow(Insert(unpublished, {}));
  Must(query<ITableEvents>(inner)->OnChange(served));
  Must(query<ITableEvents>(inner)->OnCreate(other));
  dynamic_cast<GraphicOrvane&>(*start).webhooks.SendEventMessageToServerQueue({1}, 1);

  const auto messages = hosted.QueuedWebhooks();
  ASSERT_EQ(messages.size(), 1u);
  EXPECT_EQ(JsonAt(messages[0], "events/*"), "rowsChanged");
}

class Subscriber : public HttpResponder {
 public:
  String Url() const { return Format("http://127.0.0.1:%d/hook", m_server->Port()); }
  // Empty when none comes in time.
  String AwaitMessage() {
    std::unique_lock lock(m_mutex);
    // The condition is tested before the first wait, so a message that came earlier isn't missed,
    // and again after each waking.
    m_arrived.wait_for(lock, std::chrono::seconds(30), [&] { return !m_message.empty(); });
    return m_message;
  }

  HttpAnswer Answer(HttpRequest& request) const override {
    const std::lock_guard lock(m_mutex);
    // The whole body is read under the lock, so the waiting test can't see half a message. A
    // further post would be appended to the first.
    request.ReadBody({}, [&](std::string_view bytes) { return m_message.append(bytes), true; });
    m_arrived.notify_all();
    return {};
  }
  HttpAnswer Refusal(int32_t status) const override { return {status}; }

 private:
  mutable std::mutex m_mutex;
  mutable std::condition_variable m_arrived;
  mutable String m_message;
  // Declared last, so the server starts when the mutex and the message exist and stops before they
  // are destroyed. Port 0 lets the system pick a free one, which Url then reports.
  const std::unique_ptr<HttpServer> m_server = HttpServer::Start({.port = 0}, *this);
};

TEST_F(ListenersTest, AnEditOverHttpReachesItsSubscriber) {
  // Comes before the program, as its port goes into the configuration, and so outlives it.
  Subscriber subscriber;
  const path configuration = town.Folder() / "host.json";
  WriteWholeFile(configuration, Format(R"({"services": [{"name": "town", "map": "test.gpkg",
      "webhooks": [{"url": "%s", "events": "rowsCreated"}]}]})",
                                       subscriber.Url()));
  const RunningProgram program({configuration});
  const HttpResult added = program.Service("town").Post(
      "/layers/0/addFeatures", {{"features", R"([{"attributes": {"note": "Seen"}}])"}, {"f", "json"}});
  ASSERT_EQ(added.At("addResults/0/success"), "true") << added.body;

  const ComPtr<IJSONObject> message = ParseJSON(subscriber.AwaitMessage());
  EXPECT_EQ(JsonAt(message, "events/*"), "rowsCreated") << program.Log();
  EXPECT_EQ(JsonAt(message, "service"), program.Url() + "/rest/services/town/Orvane");
}

}  // namespace
}  // namespace orvane::test
