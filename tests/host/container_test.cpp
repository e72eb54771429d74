/*
 * Drives the service container in process, without HTTP, through the ProbeHost fixture. A test
 * changes the configuration, calls Start, sends requests with Ask or Handle, and compares the life
 * events that the probe objects record. TakeEvents also empties that record, so a call right after
 * Start discards the events of starting. The handler and activate hooks are run by the container's
 * workers, which is why state they share with a test that uses several threads is atomic.
 */
#include <future>
#include <thread>

#include "host/environment.h"
#include "host/probe.h"
#include "json/vocabulary.h"

namespace kelvo::test {
namespace {

using ::testing::ElementsAre;
using ::testing::HasSubstr;
using ::testing::IsEmpty;

using ContainerTest = ProbeHost;

TEST_F(ContainerTest, ARequestSeesItsCallerAndTheConfiguredCapabilitiesAndLeavesNothingBehind) {
  Start();
  Must(environment->SetProperty(c_serverLoggedInUser, "ann"));
  Must(environment->SetProperty(c_isServiceOwner, "true"));
  // The privileges lack the word "edit", so mayEdit is false below, although the caller owns the
  // service.
  Must(environment->SetProperty(c_portalPrivileges, "indoors"));
  EXPECT_EQ(Ask("things/3", "run").body,
            R"({"resource":"things/3","operation":"run","format":"json","capabilities":"Query,Uploads","user":"ann",)"
            R"("isOwner":true,"mayEdit":false,"url":"http://example.org/rest/services/town/Probe","input":{}})");
  // Without an environment there is no user and no ownership, but editing is allowed, unlike for
  // the restricted account above.
  environment = nullptr;
  EXPECT_THAT(Ask("").body, HasSubstr(R"("user":"","isOwner":false,"mayEdit":true)"));
  // If the environment stayed set after the request, later work could run in the name of its
  // caller.
  EXPECT_EQ(GetServerEnvironment(), nullptr);
}

TEST_F(ContainerTest, DrivesTheLifeOfItsObjects) {
  // The name property replaces "sibling" in the recorded events. The extension is written in small
  // letters here and looked up as "Sibling" below, so its name is matched without regard to case.
  Town().extensions = {{"Probe"}, {"sibling", {}, {{"name", "second"}}}};
  Start();
  EXPECT_THAT(TakeEvents(), ElementsAre("start town town.map.json", "probe construct", "second construct"));
  EXPECT_EQ(Guarded([&] { container->AddService({.name = "TOWN", .map = Town().map}); }), E_INVALIDARG);

  handler = [](RestCall& call) {
    ComPtr<IUnknown> found;
    const auto lookup = query<IServerExtensionLookup>(MapOf(call));
    // S_FALSE is a success code, so a caller who tests only for failure would take an unknown
    // extension for a found one.
    EXPECT_EQ(lookup->FindExtension("Unknown", found.Out()), S_FALSE);
    EXPECT_OK(lookup->FindExtension("Sibling", found.Out()));
    EXPECT_TRUE(SameObject(found, AsUnknown(ServerOf(call))));
  };
  EXPECT_EQ(Ask("", "", "", "Sibling").status, 200);

  container->RemoveService("town");
  // Extensions shut down in the reverse order of their construction, and the removal of the
  // service itself comes last.
  EXPECT_THAT(TakeEvents(), ElementsAre("second shutdown", "probe shutdown", "remove town town.map.json"));
  EXPECT_EQ(Ask("").status, 404);

  // The end of the host is no removal: that would delete data.
  container->AddService({.map = Town().map});
  container.reset();
  EXPECT_THAT(TakeEvents(), ElementsAre("start town town.map.json", "probe construct", "probe shutdown"));
}

TEST_F(ContainerTest, WhatIsBrokenAnswers503AndTheRestRuns) {
  Town().extensions = {{"Probe", {}, {{"broken", "true"}}}, {"Sibling"}};
  configuration.extensionTypes.push_back({"Absent", folder.Path() / "libabsent.so", NewGuid()});
  configuration.services.push_back({.name = "noMap", .map = folder.Path() / "absent.gpkg"});
  configuration.services.push_back({.name = "noLibrary", .map = Town().map, .extensions = {{"Absent"}}});
  Start();

  // A configured extension that failed to start gives 503, while a name that was never configured
  // gives 404. The sibling in the same service keeps working.
  EXPECT_EQ(Ask("").At("error/code"), "503");
  EXPECT_EQ(Ask("", "", "", "Sibling").status, 200);
  EXPECT_EQ(Ask("", "", "", "Other").status, 404);
  // The list is sorted by name, not kept in configured order: noLibrary, noMap, town.
  const std::vector<ServiceStatus> services = container->Services();
  EXPECT_THAT(services.at(0).failures, ElementsAre(HasSubstr("libabsent.so")));
  EXPECT_THAT(services.at(1).failures, ElementsAre(HasSubstr("absent.gpkg")));
  EXPECT_THAT(services.at(2).failures, ElementsAre(HasSubstr("Broken on purpose.")));
  for (const char* service : {"noMap", "noLibrary"}) {
    EXPECT_EQ(container->Handle(service, "MapServer", {}, nullptr).Status(), 503);
  }
}

TEST_F(ContainerTest, AFailedActivationBuildsTheInstanceAnewAFewTimes) {
  Start();
  TakeEvents();
  int failures = 1;
  // With failures at 1 the first activation fails and the second succeeds. The events show it: the
  // first instance is shut down, a new one is constructed, and that one is deactivated after the
  // request.
  activate = [&] { return failures-- > 0 ? E_FAIL : S_OK; };
  handler = [](RestCall&) { Fail(E_INVALIDARG, "Outlives Deactivate."); };
  // Deactivate runs after the handler has thrown, and must not replace the handler's error.
  EXPECT_EQ(Ask("").At("error/message"), "Outlives Deactivate.");
  EXPECT_THAT(TakeEvents(), ElementsAre("probe shutdown", "probe construct", "probe deactivate"));

  // The first request gives up before it gets past four failures. The second works off what is
  // left of them and reaches the handler, whose E_INVALIDARG becomes 400.
  failures = 4;
  EXPECT_EQ(Ask("").status, 503);
  EXPECT_EQ(Ask("").status, 400);
}

TEST_F(ContainerTest, StartsWorkersOnlyWhenRequestsWaitAndRunsThemSideBySide) {
  constexpr int kWorkers = 4;
  configuration.workers = kWorkers;
  Start();
  TakeEvents();
  // These requests come one after another, so none waits and no further instance is constructed.
  for (int i = 0; i < 200; ++i) Ask("");
  EXPECT_THAT(TakeEvents(), IsEmpty());

  std::atomic<int> inside = 0;
  handler = [&](RestCall& call) {
    ++inside;
    // The count only grows, so the first calls wait for each other until four have come in, and
    // later ones pass at once. With fewer workers side by side the wait would run out, no bytes
    // would be answered and the comparison below would fail.
    if (Eventually([&] { return inside >= kWorkers; })) AnswerBytes(call.response, String(call.request.input));
  };
  std::vector<std::jthread> callers;
  for (int caller = 0; caller < 16; ++caller) {
    callers.emplace_back([&, caller] {
      for (int i = 0; i < 300; ++i)
        ASSERT_EQ(Ask("", "run", Format("%d/%d", caller, i)).body, Format("%d/%d", caller, i));
    });
  }
  // Clearing the vector joins the threads, so all requests are over before the events are counted.
  callers.clear();
  // Start had already built one instance, so 4 - 1 = 3 constructions are left to see.
  EXPECT_EQ(TakeEvents().size(), kWorkers - 1U);
}

TEST_F(ContainerTest, ARequestGivesUpWaitingButNeverARunningOneAndRemovalWaitsForIt) {
  configuration.workerWaitMilliseconds = 200;
  Start();
  std::atomic<bool> entered = false, released = false;
  handler = [&](RestCall&) {
    entered = true;
    EXPECT_TRUE(Eventually([&] { return released.load(); }));
  };
  // The async policy forces a thread of its own. A deferred call would not begin before get, and
  // the wait for entered would fail.
  auto slow = std::async(std::launch::async, [&] { return Ask("").status; });
  ASSERT_TRUE(Eventually([&] { return entered.load(); }));
  const HttpResult late = Ask("");
  EXPECT_EQ(late.status, 503);
  EXPECT_THAT(late.At("error/message"), HasSubstr("is busy. Try again later."));

  auto removal = std::async(std::launch::async, [&] { container->RemoveService("town"); });
  // The timeout is the expected result: the removal has to block as long as the handler runs.
  EXPECT_EQ(removal.wait_for(std::chrono::milliseconds(50)), std::future_status::timeout);
  released = true;
  EXPECT_EQ(slow.get(), 200);
  removal.get();
}

TEST_F(ContainerTest, HandsTheBodyOnWithoutACopyAndLogsWhatWasMetered) {
  Start();
  const char* made = nullptr;
  handler = [&](RestCall& call) {
    // A string of this length lives on the heap and keeps its address when moved, so an equal
    // pointer at the end proves that no copy was made.
    String bytes(100'000, 'x');
    made = bytes.data();
    ServerOf(call)->Meter().objects += 7;
    AnswerBytes(call.response, std::move(bytes));
  };
  std::vector<String> lines;
  SetLogSink([&](std::string_view line) { lines.emplace_back(line); });
  SetLogLevel(kLogNotable);
  const auto properties = MakeJSONObject();
  // Two requests are sent but one log line is expected, as the first switches its metering off.
  for (const bool disableMetering : {true, false}) {
    properties->Put("disableMetering", disableMetering);
    const RestResponse response = container->Handle("town", "Probe", {.properties = properties}, nullptr);
    EXPECT_EQ(static_cast<const void*>(response.body.Bytes().data()), made);
  }
  SetLogSink({});
  EXPECT_THAT(lines, ElementsAre(::testing::ContainsRegex("town/Probe.*status=200.*bytes=100000.* objects=7 ")));
}

}  // namespace
}  // namespace kelvo::test
