// What the queries tell the log, and at which level.
#include "query/wells.h"

namespace kelvo::test {
namespace {

using ::testing::Contains;
using ::testing::Not;
using ::testing::StartsWith;
using QueryLogTest = WellsTest;

TEST_F(QueryLogTest, EachStepHasItsLine) {
  TestService service = Start({.mapProperties = {{"layerCache", R"([{"id": 0, "expiration": 600}])"}}});
  const String count = AllRows(R"("returnCountOnly": true)");
  const struct {
    const char* resource;
    String input;
    int32_t level;
    const char* line;
  } cases[] = {
      {"layers/0", AllRows(), kLogStep, "Time to query the layer"},
      {"layers/1", AllRows(), kLogStep, "Time to prepare response"},
      {"layers/1", AllRows(R"("historicMoment": 5)"), kLogEverything, "The historic moment parameter was ignored"},
      {"layers/0", count, kLogEverything, "QueryResponseCaching - No current answer is stored."},
      {"layers/0", count, kLogEverything, "QueryResponseCaching - Time elapsed to get cache"},
      {"layers/0", AllRows(R"("quantizationParameters": {"tolerance": 1})"), kLogEverything,
       "extent parameter missing"},
      {"layers/1", AllRows(R"("quantizationParameters": {})"), kLogFailure, "Feature layer does not support quant"},
      {"layers/0", AllRows(R"("returnCentroid": true)"), kLogFailure, "Feature layer does not support return centroid"},
      {"", R"({"layerDefs": "0:1=1", "outSR": {}})", kLogStep, "Invalid Spatial Reference; will use Map's"},
      {"", R"({"layerDefs": "0:1=1;1:1=1", "resultRecordCount": 3})", kLogDegraded, "MaxRecordCount limit reached"},
  };
  for (const auto& [resource, input, level, line] : cases) {
    service.log.Clear();
    service.Ask(resource, "query", input);
    EXPECT_THAT(service.log.Texts(level), Contains(StartsWith(line))) << input;
    EXPECT_THAT(service.log.Texts(level - 1), Not(Contains(StartsWith(line)))) << input;
  }
}

TEST_F(QueryLogTest, AnAnswerThatCannotBeEncodedNamesItsLayer) {
  TestService service = Start();
  const String tooFine = AllRows(R"("quantizationParameters": {"tolerance": 1e-300})");
  EXPECT_EQ(service.Ask("layers/0", "query", tooFine, "pbf").status, 400);
  EXPECT_THAT(service.log.Texts(), Contains("Failed to serialize query result for layer: Wells."));
}

}  // namespace
}  // namespace kelvo::test
