/*
 * Compares the time of one applyEdits request that adds ten thousand wells with that of a single
 * SQL statement inserting as many rows, and allows the request three times as long. Both measures
 * build a new Wells database per run, outside the timed part, so no run meets the rows of another.
 * The best of five runs counts, which keeps passing disturbances out of the ratio.
 */
#include "base/process.h"
#include "edit/wells.h"

namespace kelvo::test {
namespace {

constexpr int kRows = 10'000;

double BestOfFive(const auto& measure) {
  double best = measure();
  for (int run = 1; run < 5; ++run) best = std::min(best, measure());
  return best;
}

double SecondsOf(const auto& work) {
  Stopwatch watch;
  const int32_t id = watch.Start();
  work();
  return watch.Stop(id);
}

// One statement through the table's own triggers and indexes.
double BareInserts() {
  Wells town;
  // Format turns %% into %, so row 250 gets depth 50, within the range of the field. Nineteen
  // random bytes give 38 hex digits, the length of a GUID in braces.
  const String sql = Format(
      "WITH RECURSIVE n(i) AS (SELECT 1 UNION ALL SELECT i + 1 FROM n WHERE i < %d) "
      "INSERT INTO wells(name, depth, global_id, shape) SELECT 'Well', i %% 100, hex(randomblob(19)), %s FROM n",
      kRows, ShapeLiteral(Point(1, 2), kTestReference));
  return SecondsOf([&] { town.data.Sql(sql); });
}

double OneRequest() {
  Wells town;
  TestService service(town.data);
  const CapturedLog quiet(1);
  const String input = Format(R"({"adds": [%s]})", Join(std::vector(kRows, Well("Well")), ","));
  Answer answer;
  const double seconds = SecondsOf([&] { answer = service.Ask("layers/0", "applyEdits", input); });
  // Results count from zero, so this is the last add, number 9999.
  EXPECT_EQ(answer.At(Format("addResults/%d/success", kRows - 1)), "true");
  return seconds;
}

// Only says something in an optimised build on an idle machine: --gtest_also_run_disabled_tests.
TEST(EditSpeed, DISABLED_TenThousandAddsCostAtMostThreeTimesBareInserts) {
  const double bare = BestOfFive(BareInserts), request = BestOfFive(OneRequest);
  std::printf("bare inserts %.3f s, applyEdits %.3f s\n", bare, request);
  EXPECT_LE(request, 3 * bare);
}

}  // namespace
}  // namespace kelvo::test
