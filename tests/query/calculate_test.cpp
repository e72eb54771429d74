/*
 * Runs calculate requests, which set fields of many rows at once, and checks the reply as well as
 * the rows left in the table. Calculation builds the request body from assignments and a
 * condition, a service or a running program carries it out, and Rows reads the result straight
 * from the geodatabase. Several tests send a series of requests to the same rows, so the values
 * they expect depend on the requests before, or on a reset between them.
 */
#include "base/process.h"
#include "query/wells.h"
#include "support/running_program.h"

namespace kelvo::test {
namespace {

using ::testing::ElementsAre;
using ::testing::HasSubstr;
using CalculateTest = WellsTest;

// Both texts are pasted into the JSON as they are, so a double quote in the condition would break
// it. Without assignments the array is empty, and with an empty condition the request meets all
// rows of the layer.
String Calculation(std::string_view assignments, std::string_view where = "") {
  return Format(R"({"calcExpression": [%s], "where": "%s"})", assignments, where);
}

TEST_F(CalculateTest, SetsValuesAndExpressionsInTheRowsThatMatch) {
  TestService service = Start();
  // The value is an SQL literal in which a doubled quote stands for one. Its comma and equals sign
  // belong to the text and must not start a second assignment.
  const String both =
      R"({"field": "NAME", "value": "'It''s, b = 1'"}, {"field": "depth", "sqlExpression": "depth + 1"})";
  EXPECT_EQ(service.Ask("layers/0", "calculate", Calculation(both, "depth > 10")).body,
            R"({"success":true,"updatedFeatureCount":2})");
  // Old has the depth 10, which is not above 10, so it keeps its values; the other two go from 20
  // to 21.
  EXPECT_THAT(Rows(wells, "name, depth"), ElementsAre("Old|10", "It's, b = 1|21", "It's, b = 1|21"));

  // When an assignment has both members the value wins: the depth becomes 5, not 6.
  const Answer all =
      service.Ask("layers/0", "calculate", Calculation(R"({"field": "depth", "value": 5, "sqlExpression": "6"})"));
  EXPECT_EQ(all.At("updatedFeatureCount"), "3") << all.body;
  EXPECT_THAT(Rows(wells, "depth"), ElementsAre("5", "5", "5"));
}

TEST_F(CalculateTest, TakesDatesInEveryForm) {
  TestService service = Start();
  // Each form sets another second, so no case can pass on what an earlier one stored. The number
  // counts milliseconds since 1970, and 1577836803000 is three seconds into 2020. Spaces around a
  // date are ignored.
  const std::pair<const char*, const char*> cases[] = {
      {R"({"field": "seen", "value": "2020-01-01 00:00:01"})", "seen = TIMESTAMP '2020-01-01 00:00:01'"},
      {R"({"field": "seen", "value": "timestamp '2020-01-01 00:00:02'"})", "seen = TIMESTAMP '2020-01-01 00:00:02'"},
      {R"({"field": "seen", "value": 1577836803000})", "seen = TIMESTAMP '2020-01-01 00:00:03'"},
      {R"({"field": "day", "value": " 2024-02-29 "})", "day = DATE '2024-02-29'"}};
  for (const auto& [assignment, condition] : cases) {
    const Answer answer = service.Ask("layers/1", "calculate", Calculation(assignment));
    EXPECT_EQ(Rows(notes, "text", condition).size(), 2u) << assignment << answer.body;
  }
  EXPECT_EQ(service.Ask("layers/1", "calculate", Calculation(R"({"field": "day", "value": "2024-13-45"})")).Error(),
            "Invalid iso format: 2024-13-45.");
}

TEST_F(CalculateTest, ARefusalChangesNothing) {
  TestService service = Start();
  // The cases run against the same rows without a reset, so one look at the table at the end
  // covers them all. Values such as 1, secret = 0 would bring in a second assignment if they were
  // pasted into the statement unread.
  const std::pair<String, const char*> cases[] = {
      {"{}", "Invalid Calculate Update Expression."},
      {R"({"sqlFormat": "native"})", "Native sql format is not supported for non-admin user."},
      {Calculation(R"({"field": "depth"})"), "Invalid calc update expression."},
      {Calculation(R"({"field": "secret", "value": 1})"), "Field secret is not found."},
      {Calculation(R"({"field": "object_id", "value": 9})"), "Field object_id is not editable."},
      {Calculation(R"({"field": "depth", "value": "1, secret = 0"})"),
       "A value passed for the field depth is invalid."},
      {Calculation(R"({"field": "name", "value": "'a', name = 'b'"})"),
       "A value passed for the field name is invalid."},
      {Calculation(R"({"field": "name", "value": "'<script>'"})"), "A value passed for the field name is invalid."},
      {Calculation(""), "Invalid Calculate Update Expression."},
      {Calculation(R"({"field": "depth", "value": 1}, {"field": "depth", "value": 2})"), "Field depth is set twice."},
      {Calculation(R"({"field": "depth", "sqlExpression": "secret"})"), "Invalid calc update expression."},
      {Calculation(R"({"field": "depth", "sqlExpression": "1, name = 'x'"})"), "Invalid calc update expression."},
      {Calculation(R"({"field": "depth", "value": 1})", "secret = 1"), "Invalid calc update expression."},
      {Calculation(R"({"field": "depth", "value": 1})", "1=1; DELETE FROM wells"), "Invalid calc update expression."},
      // The first row is stored before the second leaves the integers.
      {Calculation(R"({"field": "depth", "sqlExpression": "1 + (depth - 10) * 1000000000"})"),
       "PerformEdit() failure."},
  };
  for (const auto& [input, message] : cases) {
    const Answer answer = service.Ask("layers/0", "calculate", input);
    EXPECT_EQ(answer.status, 400) << input;
    EXPECT_EQ(answer.Error(), message) << input;
  }
  const auto details = [&](const String& input) {
    return service.Ask("layers/0", "calculate", input).At("error/details/*");
  };
  // The short message stays general, and the details name the field or the row at fault.
  EXPECT_EQ(details(Calculation(R"({"field": "depth", "sqlExpression": "dept + 1"})")), "Field 'dept' does not exist.");
  EXPECT_EQ(details(Calculation(R"({"field": "depth", "value": 1})", "secret = 1")),
            "Invalid query,Field 'secret' does not exist.");
  // For the depth 10 the product is 0 and fits; for 20 it is 200000000000, too large for an
  // integer, so the second object is named.
  EXPECT_EQ(details(Calculation(R"({"field": "depth", "sqlExpression": "depth * (depth - 10) * 1000000000"})")),
            "Could not change type for FieldName='depth'.,Object 2");
  // Old still has 10, so the value already stored for it was taken back when the next row failed.
  EXPECT_THAT(Rows(wells, "name, depth, secret"), ElementsAre("Old|10|1", "New|20|2", "Dry|20|3"));
}

TEST(Calculate, MeetsOnlyTheCallersRowsAndRecordsTheEditor) {
  TestGeodatabase town;
  const auto tasks = town.Create(Class("tasks").Integer("done").Tracked());
  // The apostrophe in the user name must survive both the filter on the creator and the writing of
  // the editor.
  for (const char* user : {"ann", "o'neil"}) Insert(tasks, {{"done", 0}, {"creator", user}, {"editor", "nobody"}});
  TestService service(town, {.properties = {{"enableOwnershipBasedAccessControl", "true"}}, .caller = {"o'neil"}});
  // If the filter on the owner were joined to this condition without brackets, the OR would let in
  // Ann's row too.
  service.Ask("layers/0", "calculate", Calculation(R"({"field": "done", "value": 1})", "1=0 OR 1=1"));
  EXPECT_THAT(Rows(tasks, "done, editor"), ElementsAre("0|nobody", "1|o'neil"));
}

TEST_F(CalculateTest, RunsAsAJob) {
  RunningProgram program({town.Path()});
  const HttpResult submitted = program.Service("test").Post(
      "/layers/0/calculate",
      {{"calcExpression", R"([{"field": "depth", "value": 7}])"}, {"async", "true"}, {"f", "json"}});
  // The loop below needs this address, so the test stops here without it.
  ASSERT_THAT(submitted.At("statusUrl"), HasSubstr("/jobs/")) << submitted.body;
  HttpResult job;
  // The job is asked until its reply holds the count, with at most 600 pauses of 50 ms, about 30
  // seconds. If it never does, the last reply is printed with the failure.
  for (int tries = 0; tries < 600 && job.body.find("updatedFeatureCount") == String::npos; ++tries) {
    SleepFor(50);
    job = HttpClient().Get(submitted.At("statusUrl"), {{"f", "json"}});
  }
  EXPECT_EQ(job.At("updatedFeatureCount"), "3") << job.body;
  EXPECT_THAT(Rows(wells, "depth"), ElementsAre("7", "7", "7"));
}

TEST_F(CalculateTest, KeepsToEveryFilterAndToTheDefinition) {
  TestService service(town, {.map = R"({"layers": [{"id": 0, "source": "wells", "definition": "name <> 'Dry'"}]})"});
  // The second texts are the depths of the three wells afterwards. A filter that is malformed or
  // that this layer cannot serve, such as the time, must change no row; dropping it would change
  // them all. Even "1=1" leaves out Dry, which the definition hides.
  const std::pair<const char*, const char*> cases[] = {
      {R"("objectIds": "2")", "0,1,0"},   {R"("objectIds": [1, 2], "where": "name = 'Old'")", "1,0,0"},
      {R"("objectIds": "1,x")", "0,0,0"}, {R"("geometry": "90,40,110,60")", "0,1,0"},
      {R"("time": 5)", "0,0,0"},          {R"("fullText": [{"searchTerms": "old"}])", "0,0,0"},
      {R"("where": "1=1")", "1,1,0"},
  };
  for (const auto& [filter, changed] : cases) {
    // The reset writes to the table directly and so reaches the hidden well too.
    for (int64_t id = 1; id <= 3; ++id) Update(wells, id, {{"depth", 0}});
    service.Ask("layers/0", "calculate", Format(R"({"calcExpression": [{"field": "depth", "value": 1}], %s})", filter));
    EXPECT_EQ(Join(Rows(wells, "depth"), ","), changed) << filter;
  }
}

TEST_F(CalculateTest, AnExpressionWithoutAValueFailsUnlessItSaysWhatThen) {
  TestService service = Start();
  const auto status = [&](const char* expression) {
    const String assignment = Format(R"({"field": "depth", "sqlExpression": "%s"})", expression);
    return service.Ask("layers/0", "calculate", Calculation(assignment)).status;
  };
  // The last two fail for some rows only: with the depth 10 they give 10 and the root of 5, with
  // 20 they divide by zero or take the root of -5.
  for (const char* bad :
       {"CAST('seven' AS INTEGER)", "CAST(name AS INTEGER) + 1", "100 / (20 - depth)", "SQRT(15 - depth)"}) {
    EXPECT_EQ(status(bad), 400) << bad;
  }
  EXPECT_THAT(Rows(wells, "depth"), ElementsAre("10", "20", "20"));
  // These run in order. The CASE has no ELSE and leaves the depth null, so 1 / depth then meets a
  // null, which is a result and not a failure.
  for (const char* good :
       {"COALESCE(CAST(name AS INTEGER), 1)", "CASE WHEN CAST(name AS INTEGER) > 0 THEN 1 END", "1 / depth"}) {
    EXPECT_EQ(status(good), 200) << good;
  }
}

}  // namespace
}  // namespace kelvo::test
