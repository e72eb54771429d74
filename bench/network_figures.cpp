/*
 * Measures how much longer it takes to add 10,000 rows to a layer that a utility network or a
 * topology controls than to a plain one. Both figures build a geodatabase with the two kinds of
 * table, write one applyEdits text and hand it to RaceOfLayers, which sends that text to either
 * layer in turn and gives the ratio of the processor times. The text must therefore be valid for
 * both layers, so the plain table has the same fields.
 */
#include <benchmark/benchmark.h>

#include "base/log.h"
#include "figure.h"
#include "geodatabase/work.h"
#include "support/plans.h"
#include "support/test_service.h"

// Each against the same rows in a table that no controller knows.
namespace kelvo::bench {
namespace {

using namespace test;

constexpr int kNetworkRows = 10'000;

// The number fills the last group of the GUID, padded with zeros to twelve digits, so 7 ends in
// 000000000007.
String IdOf(int number) { return Format("{00000000-0000-0000-0000-%012d}", number); }

String AddsOfRows(const std::function<String(int row)>& row) {
  std::vector<String> rows;
  for (int i = 0; i < kNetworkRows; ++i) rows.push_back(row(i));
  return Format(R"({"adds": [%s]})", Join(rows, ","));
}

Reading RaceOfLayers(benchmark::State& rounds, const TestGeodatabase& data, int controlled, int plain,
                     const String& input) {
  TestService service(data);
  const CapturedLog quiet(kLogFailure);
  const auto addTo = [&](int layer) {
    Answer answer;
    const double time = ProcessorTime([&] { answer = service.Ask(Format("layers/%d", layer), "applyEdits", input); });
    // A row that is refused costs less than one that is stored, so the time counts only if all
    // rows of the batch succeeded. The start of the answer serves as the message.
    Require(Occurrences(answer.body, R"("success":true)") == kNetworkRows, answer.body.substr(0, 300));
    return time;
  };
  return RunInTurn(rounds, [&] { return addTo(controlled); }, [&] { return addTo(plain); }).Ratio();
}

Reading Associations(benchmark::State& rounds) {
  const PlannedGeodatabase data(R"({"history": "branches", "tables": [
    {"name": "plain", "fields": [{"name": "ASSOCIATIONTYPE", "type": "Integer"},
      {"name": "FROMNETWORKSOURCEID", "type": "Integer"}, {"name": "FROMGLOBALID", "type": "GUID"},
      {"name": "FROMTERMINALID", "type": "Integer"},
      {"name": "TONETWORKSOURCEID", "type": "Integer"}, {"name": "TOGLOBALID", "type": "GUID"}]},
    {"name": "valves"}],
    "networks": [{"name": "water", "sources": [{"table": "valves", "terminals": ["in", "out"]}],
                  "rules": [{"type": "connectivity", "from": "valves", "to": "valves"}]}]})");
  const auto valves = data.Open("valves");
  EditGuard guard(data.Get());
  guard.Start();
  // One valve more than there are associations, because row i joins valve i + 1 to valve i + 2:
  // the last row, 9999, needs valve 10001.
  for (int i = 0; i <= kNetworkRows; ++i) Insert(valves, {{"global_id", IdOf(i + 1)}});
  guard.Commit();
  return RaceOfLayers(rounds, data, 500001, 0, AddsOfRows([](int i) {
                        return Format(
                            R"({"attributes": {"ASSOCIATIONTYPE": 1, "FROMNETWORKSOURCEID": 1, "FROMGLOBALID": "%s",
        "FROMTERMINALID": 2, "TONETWORKSOURCEID": 1, "TOGLOBALID": "%s"}})",
                            IdOf(i + 1), IdOf(i + 2));
                      }));
}

Reading AddsToTopology(benchmark::State& rounds) {
  // Both tables are made from this one text, so that the topology is the only difference between
  // them.
  constexpr char kLots[] = R"("geometry": "Polygon", "fields": [{"name": "owner", "type": "String"}])";
  const PlannedGeodatabase data(
      Format(R"({"history": "branches", "tables": [{"name": "plain", %s}, {"name": "lots", %s}],
    "topologies": [{"name": "land", "rules": [{"rule": "NoOverlap", "table": "lots"}]}]})",
             kLots, kLots));
  return RaceOfLayers(rounds, data, 1, 0, AddsOfRows([](int i) {
                        // Squares of 10 by 10, a hundred in a row: lot 205 has its corner at x =
                        // 50, y = 20. Within a batch neighbours share edges but no area, so the
                        // rule has neighbours to look at and no overlap to find.
                        const int x = i % 100 * 10, y = i / 100 * 10;
                        return Format(R"({"attributes": {"owner": "Owner %d"},
        "geometry": {"type": "Polygon", "coordinates": [[[%d,%d],[%d,%d],[%d,%d],[%d,%d],[%d,%d]]]}})",
                                      i, x, y, x + 10, y, x + 10, y + 10, x, y + 10, x, y);
                      }));
}

const Figures kNetworkFigures = {
    {"networks/associations", Bound::atMost, 3, "times", Associations, 5},
    {"networks/topology-adds", Bound::atMost, 3, "times", AddsToTopology, 5},
};

}  // namespace
}  // namespace kelvo::bench
