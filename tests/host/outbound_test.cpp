/*
 * The fixture is both the host under test and the foreign server that it calls: downloads, portal
 * requests and webhooks arrive in Answer, which notes the visit and chooses its reply by the path.
 * Tests take the visits and compare them, which also shows what was never sent. Visits may arrive
 * while the test is reading, so a mutex guards their list.
 */
#include "base/hash.h"
#include "host/environment.h"
#include "host/http/server.h"
#include "host/jobs.h"
#include "host/probe.h"
#include "host/state/databases.h"
#include "host/state/webhook_queue.h"
#include "host/uploads.h"
#include "host/webhooks.h"
#include "json/vocabulary.h"

namespace kelvo::test {
namespace {

using ::testing::ElementsAre;
using ::testing::IsEmpty;
using ::testing::SizeIs;

// Somebody else's server: it records who came, and answers by the path.
class OutboundTest : public ProbeHost, public HttpResponder {
 protected:
  // The base class would end the container only after the members below are gone, while it may
  // still be sending to them.
  ~OutboundTest() override { container.reset(); }

  HttpAnswer Answer(HttpRequest& request) const override {
    String body;
    request.ReadBody({}, [&](std::string_view bytes) { return body.append(bytes), true; });
    const auto [path, query] = SplitOnce(request.Target(), '?');
    std::lock_guard lock(m_mutex);
    // Path and Authorization are parted by a space, which stays when the header is absent, hence
    // "/down " below. Signature and body follow without a separator.
    m_visits.push_back(Format("%s %s%s%s", path, request.Header("Authorization"), request.Header("X-Signature"), body));
    // The query is the target: "/redirect?/file" answers with the Location "/file".
    if (path == "/redirect") return {302, {{"Location", String(query)}}, "text/plain", Variant::FromBytes("Moved")};
    return {path == "/down" ? 503 : 200, {}, "text/plain", Variant::FromBytes(R"({"name":"item.zip"})")};
  }
  HttpAnswer Refusal(int32_t status) const override { return {status}; }

  String Url(std::string_view path, const char* host = "127.0.0.1") const {
    return Format("http://%s:%d%s", host, m_server->Port(), path);
  }
  std::vector<String> TakeVisits() {
    std::lock_guard lock(m_mutex);
    return std::exchange(m_visits, {});
  }

 private:
  mutable std::mutex m_mutex;
  mutable std::vector<String> m_visits;
  // Declared last, so that it starts when the mutex and the list exist and ends before they do.
  const std::unique_ptr<HttpServer> m_server = HttpServer::Start({.port = 0}, *this);
};

// What a server object does after an edit.
void ReportEdit(uint64_t bits) {
  // The webhook settings come from the properties of the current scope, so this works only within
  // a request or a job.
  IPropertySet* environment = RequestScope::Current()->Properties();
  const auto value = [&](const char* key) { return Property<Variant>(environment, key).value_or(Variant()); };
  WebhooksHelper webhooks;
  EXPECT_TRUE(webhooks.Init(value(c_QVWebhookEvents).Text(), value(c_queueConnection), value(c_queueId), "http://a"));
  webhooks.SetEditEvents({4});
  // What was set before Clear must not count: the events that the test expects come from `bits`
  // alone.
  webhooks.Clear();
  webhooks.SetEditEvents({bits});
  webhooks.SendEventMessageToServerQueue({5, 6}, 7);
  // The first send uses up the events, so this one must send nothing. The expected body has only
  // [5,6] and 7.
  webhooks.SendEventMessageToServerQueue({8}, 9);
}

TEST_F(OutboundTest, DownloadsReachThisMachineOnlyWhereItIsListed) {
  configuration.downloadHosts = {"127.0.0.1"};
  const RequestScope scope(nullptr, &configuration, nullptr);
  const String file = folder.Path() / "download";
  const std::pair<String, HRESULT> refused[] = {
      {"file://" + Town().map, E_INVALIDARG},
      {Url("/file", "localhost"), E_ACCESSDENIED},
      {Url("/file", "127.0.0.1@127.0.0.2"), E_ACCESSDENIED},
      {Url("/file", "[::ffff:127.0.0.1]"), E_ACCESSDENIED},
      {Url("/redirect?" + Url("/file", "localhost")), E_ACCESSDENIED},
      {Url("/redirect?file://" + Town().map), E_INVALIDARG},
      {Url("/down"), E_FAIL},
  };
  for (const auto& [url, failure] : refused) {
    EXPECT_EQ(Guarded([&] { DownloadUrl(url, file, {}); }), failure) << url;
    EXPECT_FALSE(std::filesystem::exists(file)) << url;
  }
  // The other four addresses leave no visit, and neither redirect is followed.
  EXPECT_THAT(TakeVisits(), ElementsAre("/redirect ", "/redirect ", "/down "));

  // The answer has 19 bytes, more than the 5 allowed here and fewer than the 100 below. No partial
  // file may remain.
  configuration.maxUploadSize = 5;
  EXPECT_THROW(DownloadUrl(Url("/file"), file, {}), HResultError);
  EXPECT_FALSE(std::filesystem::exists(file));
  // Drops the visits of the failed download, which would otherwise show up in the comparison
  // below.
  TakeVisits();

  configuration.maxUploadSize = 100;
  DownloadUrl(Url("/redirect?/file"), file, {.token = "t"});
  const String bytes = ReadWholeFile(file);
  EXPECT_EQ(bytes, R"({"name":"item.zip"})");
  EXPECT_THAT(TakeVisits(), ElementsAre("/redirect Bearer t", "/file Bearer t"));
}

TEST_F(OutboundTest, PortalItemsComeFromTheConfiguredPortalWithTheCallersToken) {
  Must(environment->SetProperty(c_requestContextToken, "t"));
  const RequestScope scope(environment, &configuration, nullptr);
  EXPECT_EQ(Guarded([] { GetPortalItem("a1"); }), E_NOTIMPL);
  configuration.portalUrl = Url("/portal");
  // An id that would climb out of the items path is refused before anything is sent: the visits
  // below are those of "a1" alone.
  EXPECT_EQ(Guarded([] { GetPortalItem("../admin"); }), E_INVALIDARG);
  EXPECT_EQ(Member<String>(GetPortalItem("a1"), "name"), "item.zip");
  DownloadPortalItem("a1", (folder.Path() / "item").string());
  EXPECT_THAT(TakeVisits(), ElementsAre("/portal/items/a1 Bearer t", "/portal/items/a1/data Bearer t"));
}

TEST_F(OutboundTest, EditsOfRequestsAndJobsReachTheSubscribersOfTheirEventsSigned) {
  Town().webhooks = {{Url("/deleted"), "rowsDeleted", "x"},
                     {Url("/created"), "rowsCreated,attachmentsAdded", "secret"}};
  Start();
  Must(environment->SetProperty(kHostUrlKey, "http://host"));
  handler = [](RestCall& call) {
    ReportEdit(1 | 2);
    // The job runs this same handler with the operation "run". Without the check each job would
    // submit another.
    if (call.request.operation.empty()) SubmitJob({"Probe", "run"});
  };
  EXPECT_EQ(Ask("").status, 200);
  RunJobs(configuration, 0);

  std::vector<String> visits;
  ASSERT_TRUE(Eventually([&] {
    // TakeVisits empties the list, so the visits are gathered over several tries.
    for (const String& visit : TakeVisits()) visits.push_back(visit);
    return visits.size() >= 2;
  }));
  const String body = R"({"service":"http://host/rest/services/town/Probe","events":["rowsCreated","rowsChanged"],)"
                      R"("serverGens":[5,6],"editMoment":7})";
  // One visit comes from the request and an equal one from the job. The body names "rowsChanged"
  // too, although this subscriber did not ask for it.
  const String expected = "/created " + EncodeHex(HmacSha256("secret", body)) + body;
  EXPECT_THAT(visits, ElementsAre(expected, expected));
}

TEST_F(OutboundTest, AWebhookIsRepeatedAtGrowingIntervalsAndGivenUpAfterThreeDays) {
  Town().name = "town";
  Town().webhooks = {{Url("/down"), "rowsCreated"}, {Url("/up"), "rowsCreated"}};
  const RequestScope scope(environment, &configuration, &Town());
  WebhooksHelper webhooks;
  ASSERT_TRUE(webhooks.Init("rowsCreated", HostDatabaseFile(configuration).string(), "town", ""));
  webhooks.SetEditEvents({1});
  webhooks.SendEventMessageToServerQueue({}, 0);

  // No container runs here: the test delivers by itself and chooses the time of each round.
  const Moment start = NowMoment();
  SqliteConnection& database = OpenHostDatabase(HostDatabaseFile(configuration));
  const auto deliverAfter = [&](int64_t minutes) {
    DeliverWebhooks(database, Town(), start + minutes * kMillisecondsPerMinute, false);
    return TakeVisits();
  };
  // A neighbour who shares the state folder has other data under the same name.
  ServiceDefinition neighbour = Town();
  neighbour.map = "elsewhere.gpkg";
  DeliverWebhooks(database, neighbour, start, false);
  EXPECT_THAT(TakeVisits(), IsEmpty());

  // "/up" answers 200 and is done, while "/down" answers 503 and stays queued. It is tried again
  // after one minute, is not yet due at minute 2, and is due at minute 3, as the interval has
  // grown.
  EXPECT_THAT(deliverAfter(0), SizeIs(2));
  EXPECT_THAT(deliverAfter(0), IsEmpty());
  EXPECT_THAT(deliverAfter(1), SizeIs(1));
  EXPECT_THAT(deliverAfter(2), IsEmpty());
  EXPECT_THAT(deliverAfter(3), SizeIs(1));
  EXPECT_THAT(deliverAfter(-2 * 24 * 60), SizeIs(1)) << "The clock was ahead and has been set right.";
  EXPECT_THAT(deliverAfter(3 * 24 * 60), SizeIs(1));
  EXPECT_THAT(deliverAfter(9 * 24 * 60), IsEmpty());
}

}  // namespace
}  // namespace kelvo::test
