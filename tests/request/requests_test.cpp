/*
 * Sends whole queries to a service and looks at the rows or coordinates that come back, once for a
 * filter by time and once for the choice of a datum transformation.
 */
#include <gmock/gmock.h>

#include "base/text.h"
#include "module/platform.h"
#include "support/test_service.h"

// What the helpers for filters do to a whole request.
namespace orvane {
namespace {

using namespace test;

TEST(Requests, ATimeFindsTheRowsOfThatTimeInTheZoneOfTheData) {
  // Noon and 10:00 in UTC on a summer day; Berlin is then two hours ahead, so a row stored as noon
  // happened at kTen.
  constexpr Moment kNoon = 1'593'604'800'000, kTen = kNoon - 7'200'000, kDay = 86'400'000;
  TestGeodatabase data;
  const auto wells = data.Create(Class("wells").Points().Date("dug"));
  for (const Moment local : {kNoon, kNoon + kDay}) Insert(wells, {{"dug", Variant::FromDate(ToDate(local))}});
  TestService service(data, {.map = R"({"timeZone": "Europe/Berlin",
                                        "layers": [{"id": 0, "source": "wells", "time": {"start": "dug"}}]})"});
  // Row 2 is a day later than row 1. Both ends of a range count, null leaves one open, and a
  // single millisecond after kTen already shuts out row 1.
  const std::pair<String, const char*> cases[] = {
      {Format("%d", kTen), "[1]"},
      {Format("%d", kNoon), "[]"},
      {Format(R"("%d,%d")", kTen, kTen + kDay), "[1,2]"},
      {Format(R"("%d,null")", kTen + 1), "[2]"},
      {Format("[null,%d]", kTen), "[1]"},
  };
  for (const auto& [time, ids] : cases) {
    const Answer answer = service.Ask("layers/0", "query", Format(R"({"time": %s, "returnIdsOnly": true})", time));
    EXPECT_EQ(answer.At("objectIds"), ids) << time << answer.body;
  }
}

TEST(Requests, TheClientsDatumTransformationComesBeforeTheMaps) {
  TestGeodatabase data;
  Insert(data.Create(Class("wells").Points(4289)), {{"shape", Point(5, 52)}});
  const auto place = [&](const char* ofMap, const char* ofClient) {
    TestService service(
        data, {.map = Format(R"({"transformations": [%s], "layers": [{"id": 0, "source": "wells"}]})", ofMap)});
    const Answer answer = service.Ask(
        "layers/0", "query", Format(R"({"where": "1=1", "outSR": 4326, "datumTransformation": %s})", ofClient));
    EXPECT_EQ(answer.status, 200) << answer.body;
    return answer.At("features/0/geometry/coordinates");
  };
  const String first = place("1112", "null"), second = place("1672", "null");
  // The two transformations must give different places, or the next comparison could not tell
  // whose was used.
  EXPECT_NE(first, second);
  EXPECT_EQ(place("1112", "1672"), second);
  EXPECT_EQ(place("", "1112"), first);
}

}  // namespace
}  // namespace orvane
