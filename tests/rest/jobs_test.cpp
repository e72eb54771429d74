#include "rest/jobs.h"

#include <gmock/gmock.h>

#include "base/process.h"
#include "host/state/job_queue.h"
#include "module/results.h"
#include "support/running_program.h"
#include "support/wells.h"

namespace orvane {
namespace {

using namespace kelvo::test;
using testing::HasSubstr;
using testing::StartsWith;

TEST(JobStatus, HasTheMembersOfItsOperationAndState) {
  using enum JobStatus;
  const struct {
    const char* operation;
    JobStatus status;
    const char *result, *error, *expected;
  } cases[] = {
      {"applyEdits", Submitted, "", "", R"({"submissionTime":1,"lastUpdatedTime":9,"status":"Pending"})"},
      {"append", Executing, "", "",
       R"({"recordCount":7,"submissionTime":1,"lastUpdatedTime":9,"status":"InProgress"})"},
      {"applyEdits", Succeeded, R"({"status":"Completed","resultUrl":"u","more":1})", "",
       R"({"more":1,"resultUrl":"u","submissionTime":1,"lastUpdatedTime":2,"status":"Completed"})"},
      {"calculate", Succeeded, R"({"success":true,"editMoment":1700000000000,"updatedFeatureCount":12})", "",
       R"({"updatedFeatureCount":12,"recordCount":12,"editMoment":1700000000000,"submissionTime":1,)"
       R"("lastUpdatedTime":2,"status":"Completed"})"},
      {"append", Succeeded, R"({"success":true,"layerName":"wells","recordCount":3})", "",
       R"({"recordCount":3,"layerName":"wells","submissionTime":1,"lastUpdatedTime":2,"status":"Completed"})"},
      {"calculate", Succeeded, "", "",
       R"({"recordCount":0,"submissionTime":1,"lastUpdatedTime":2,"status":"Failed",)"
       R"("error":{"code":408,"description":"Calverd service error."}})"},
      {"createReplica", Succeeded, R"({"URL":"u","resultUrl":"u"})", "",
       R"({"URL":"u","resultUrl":"u","submissionTime":1,"lastUpdatedTime":2,"status":"Completed"})"},
      {"createReplica", Failed, "", "",
       R"({"resultUrl":"","replicaName":"field","submissionTime":1,"lastUpdatedTime":9,"status":"Failed",)"
       R"("error":{"code":408,"description":"Brevlin service error."}})"},
      {"applyEdits", Failed, "", R"({"code":400,"message":"No."})",
       R"({"submissionTime":1,"lastUpdatedTime":9,"status":"Failed","error":{"code":400,"message":"No."}})"},
      {"applyEdits", Failed, R"({"status":"Failed","resultUrl":"u"})", R"({"code":400})",
       R"({"resultUrl":"u","submissionTime":1,"lastUpdatedTime":9,"status":"Failed","error":{"code":400}})"},
      {"applyEdits", Failed, "", "Its edits may have been saved.",
       R"({"submissionTime":1,"lastUpdatedTime":9,"status":"Failed","error":{"code":408,)"
       R"("description":"Calverd service error.","details":["Its edits may have been saved."]}})"},
  };
  for (const auto& [operation, status, result, error, expected] : cases) {
    const JobInfo job = {.request = {.operation = operation, .input = R"({"replicaName": "field"})"},
                         .status = status,
                         .result = result,
                         .error = error,
                         .progress = "7 records",
                         .submitted = 1,
                         .updated = 2};
    EXPECT_EQ(JobStatusDocument(job, 9)->ToText(), expected);
  }
}

// "jobs/<id>" of the answer to an asynchronous request.
String JobOf(const String& statusUrl) { return statusUrl.substr(statusUrl.find("jobs/")); }

TEST(Jobs, ArePolledByWhoeverMayRunTheirOperation) {
  const ThreeWells data;
  TestService reading(data, {.capabilities = "Query"});
  const Answer analysis = reading.Ask("layers/0", "queryAnalytic", R"({"async": true})");
  EXPECT_EQ(reading.Ask(JobOf(analysis.At("statusUrl"))).At("status"), "Pending");
  EXPECT_EQ(reading.Ask("jobs/none").result, E_CAPABILITY_NOT_SUPPORTED);

  TestService adding(data, {.capabilities = "Query,Create"});
  const String job = JobOf(adding.Ask("layers/1", "applyEdits", R"({"async": true, "adds": []})").At("statusUrl"));
  adding.log.Clear();
  const Answer polled = adding.Ask(job);
  EXPECT_EQ(polled.At("status"), "Pending");
  EXPECT_EQ(polled.meter.category, "query");
  EXPECT_THAT(adding.log.Texts(kLogFailure), testing::IsEmpty());
  adding.caller = {.user = "reader", .privileges = ""};
  EXPECT_EQ(adding.Ask(job).status, 403);
}

TEST(Jobs, TheTraceOfASubmissionHasNoSecret) {
  const ThreeWells data;
  TestService service(data, {.caller = {.user = "ada"}});
  ASSERT_EQ(service.Ask("layers/1", "applyEdits", R"({"async": true, "adds": [], "token": "sesame"})").status, 200);
  EXPECT_THAT(service.log.Texts(),
              testing::Contains(testing::AllOf(StartsWith("Submitting async job"), HasSubstr(R"(:"ada")"),
                                               HasSubstr(R"(Client Request: {"async":true,"adds":[])"))));
  EXPECT_THAT(service.log.Texts(), testing::Each(testing::Not(HasSubstr("sesame"))));
}

TEST(Jobs, RunAsTheirCaller) {
  TestGeodatabase data;
  const auto notes = data.Create(Class("notes").Text("note").Tracked());
  TestService service(data, {.caller = {.user = "ada", .privileges = "edit"}});
  const Answer submitted =
      service.Ask("layers/0", "applyEdits", R"({"async": true, "adds": [{"attributes": {"note": "mine"}}]})");
  service.caller = {.user = "ben"};
  RunJobs(service.Host(), 0);
  EXPECT_EQ(service.Ask(JobOf(submitted.At("statusUrl"))).At("status"), "Completed");
  EXPECT_EQ(Rows(notes, "note, creator"), std::vector<String>{"mine|ada"});
}

TEST(Jobs, AWorkerProcessRunsAnAnalyticQuery) {
  const ThreeWells data;
  const path other = data.Folder() / "other.map.json";
  WriteWholeFile(other, R"({"kelvoMap": 1, "database": "test.gpkg", "layers": [{"id": 0, "source": "wells"}]})");
  const RunningProgram program({data.Path(), other.string()});
  const auto submit = [&](const char* field) {
    const String analytics = Format(R"([{"analyticType": "sum", "field": "%s", "name": "total"}])", field);
    return program.Service("test")
        .Post("/layers/0/queryAnalytic", {{"async", "true"}, {"outFields", "name"}, {"outAnalytics", analytics}})
        .At("statusUrl");
  };

  const String good = submit("depth"), bad = submit("nothing");
  ASSERT_THAT(good, StartsWith(program.Url() + "/rest/services/test/Orvane/jobs/"));
  const HttpResult completed = AwaitJob(good);
  ASSERT_EQ(completed.At("status"), "Completed") << completed.body << program.Log();
  EXPECT_EQ(HttpClient().Get(completed.At("resultUrl")).At("features/2/attributes/total"), "50");

  const HttpResult failed = AwaitJob(bad);
  EXPECT_EQ(failed.At("status"), "Failed");
  EXPECT_EQ(failed.At("error/code"), "400") << failed.body;

  const HttpResult elsewhere = HttpClient().Get(Replace(good, "/test/", "/other/"));
  EXPECT_EQ(elsewhere.At("error/message"), "Error while obtaining job status.");
}

TEST(Jobs, WaitingEditsAreAppliedOnceAfterTheServerWasKilled) {
  const ThreeWells data;
  const HostConfiguration host{.state = data.Folder() / "state"};
  const std::vector<String> arguments = {"--state", host.state, data.Path()};
  String job;
  {
    RunningProgram first(arguments);
    // While the test holds the worker's lock, the job has to wait.
    NamedLock busy;
    ASSERT_TRUE(busy.Take(JobWorkerLockName(host), 5000));
    HttpClient client = first.Service("test");
    job =
        JobOf(client.Post("/layers/1/applyEdits", {{"async", "true"}, {"adds", R"([{"attributes": {"note": "wet"}}])"}})
                  .At("statusUrl"));
    EXPECT_EQ(client.Get("/" + job).At("status"), "Pending");
    first.Stop(SIGKILL);
  }
  const RunningProgram program(arguments);
  const HttpResult completed = AwaitJob(program.Url() + "/rest/services/test/Orvane/" + job);
  ASSERT_EQ(completed.At("status"), "Completed") << completed.body << program.Log();
  // The new server has another port.
  const String result = completed.At("resultUrl");
  EXPECT_EQ(HttpClient(program.Url()).Get(result.substr(result.find("/output/"))).At("addResults/0/success"), "true");
  EXPECT_EQ(Rows(data.visits, "note"), (std::vector<String>{"dry", "wet"}));
}

TEST(Jobs, AWriteOutlivesItsServerAndTheNextOneSeesItInWhateverTemporaryFolder) {
  const ThreeWells data;
  const std::vector<String> arguments = {"--state", data.Folder() / "state", data.Path()};
  SqliteConnection other;
  other.Open(data.Path(), SqliteOpen::readWrite);
  other.Execute("BEGIN IMMEDIATE");
  String job;
  {
    RunningProgram first(arguments);
    HttpClient client = first.Service("test");
    job =
        JobOf(client.Post("/layers/1/applyEdits", {{"async", "true"}, {"adds", R"([{"attributes": {"note": "wet"}}])"}})
                  .At("statusUrl"));
    while (client.Get("/" + job).At("status") == "Pending") SleepFor(10);
  }
  const TempFolder elsewhere;
  const RunningProgram second(arguments, {"/usr/bin/env", "TMPDIR=" + elsewhere.Path().string()});
  HttpClient client = second.Service("test");
  // Its worker looks for the jobs of dead ones before it begins any.
  const String analytics = R"([{"analyticType": "sum", "field": "depth", "name": "total"}])";
  const HttpResult reading = AwaitJob(
      client.Post("/layers/0/queryAnalytic", {{"async", "true"}, {"outAnalytics", analytics}}).At("statusUrl"));
  EXPECT_EQ(reading.At("status"), "Completed") << reading.body;
  EXPECT_EQ(client.Get("/" + job).At("status"), "InProgress");
  other.Execute("ROLLBACK");
  const HttpResult written = AwaitJob(second.Url() + "/rest/services/test/Orvane/" + job);
  EXPECT_EQ(written.At("status"), "Completed") << written.body;
  EXPECT_EQ(Rows(data.visits, "note"), (std::vector<String>{"dry", "wet"}));
}

}  // namespace
}  // namespace orvane
