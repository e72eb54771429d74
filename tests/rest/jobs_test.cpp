#include <gmock/gmock.h>

#include "base/process.h"
#include "rest/job_resource.h"
#include "support/running_program.h"
#include "wells.h"

namespace orvane {
namespace {

using namespace kelvo::test;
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
       R"({"recordCount":0,"submissionTime":1,"lastUpdatedTime":9,"status":"InProgress"})"},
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
      {"applyEdits", Failed, "", R"({"code":400,"message":"No."})",
       R"({"submissionTime":1,"lastUpdatedTime":9,"status":"Failed","error":{"code":400,"message":"No."}})"},
      {"applyEdits", Failed, "", "Its edits may have been saved.",
       R"({"submissionTime":1,"lastUpdatedTime":9,"status":"Failed","error":{"code":408,)"
       R"("description":"Calverd service error.","details":["Its edits may have been saved."]}})"},
  };
  for (const auto& [operation, status, result, error, expected] : cases) {
    const JobInfo job = {.request = {.operation = operation},
                         .status = status,
                         .result = result,
                         .error = error,
                         .submitted = 1,
                         .updated = 2};
    String text;
    ASSERT_OK(JobStatusDocument(job, 9)->ToText(&text));
    EXPECT_EQ(text, expected);
  }
}

HttpResult AwaitEnd(const String& statusUrl) {
  HttpClient client;
  for (const int64_t start = MonotonicMilliseconds();; SleepFor(10)) {
    HttpResult polled = client.Get(statusUrl);
    const String status = polled.At("status");
    if ((status != "Pending" && status != "InProgress") || MonotonicMilliseconds() - start > 60'000) return polled;
  }
}

TEST(Jobs, AWorkerProcessRunsAnAnalyticQuery) {
  const Wells data;
  const path other = data.Folder() / "other.map.json";
  ASSERT_OK(
      WriteWholeFile(other, R"({"kelvoMap": 1, "database": "test.gpkg", "layers": [{"id": 0, "source": "wells"}]})"));
  const RunningProgram program({data.Path(), other.string()});
  const auto submit = [&](const char* field) {
    const String analytics = Format(R"([{"analyticType": "sum", "field": "%s", "name": "total"}])", field);
    return program.Service("test")
        .Post("/layers/0/queryAnalytic", {{"async", "true"}, {"outFields", "name"}, {"outAnalytics", analytics}})
        .At("statusUrl");
  };

  const String good = submit("depth"), bad = submit("nothing");
  ASSERT_THAT(good, StartsWith(program.Url() + "/rest/services/test/Orvane/jobs/"));
  const HttpResult completed = AwaitEnd(good);
  ASSERT_EQ(completed.At("status"), "Completed") << completed.body << program.Log();
  EXPECT_EQ(HttpClient().Get(completed.At("resultUrl")).At("features/2/attributes/total"), "50");

  const HttpResult failed = AwaitEnd(bad);
  EXPECT_EQ(failed.At("status"), "Failed");
  EXPECT_EQ(failed.At("error/code"), "400") << failed.body;

  const HttpResult elsewhere = HttpClient().Get(Replace(good, "/test/", "/other/"));
  EXPECT_EQ(elsewhere.At("error/message"), "Error while obtaining job status.");
}

TEST(Jobs, AWorkerProcessAppliesEdits) {
  const Wells data;
  const RunningProgram program({data.Path()});
  const HttpResult submitted = program.Service("test").Post(
      "/layers/1/applyEdits", {{"async", "true"}, {"adds", R"([{"attributes": {"note": "wet"}}])"}});
  const HttpResult completed = AwaitEnd(submitted.At("statusUrl"));
  ASSERT_EQ(completed.At("status"), "Completed") << completed.body << program.Log();
  EXPECT_EQ(HttpClient().Get(completed.At("resultUrl")).At("addResults/0/success"), "true");
  EXPECT_EQ(Rows(data.visits, "note"), (std::vector<String>{"dry", "wet"}));
}

}  // namespace
}  // namespace orvane
