// The cost of a divide follows the parcel, not the size of its fabric.

#include <benchmark/benchmark.h>

#include "figure.h"
#include "geodatabase/work.h"
#include "parcel_block.h"
#include "parcelfabric/interfaces.h"
#include "support/plans.h"
#include "support/test_service.h"

namespace kelvo::bench {
namespace {

constexpr char kType[] = "ParcelFabricServer";
constexpr int kParts = 4;

// A block of parcels with their lines and points, and a version of it that one session edits.
class ServedFabric {
 public:
  // The rows come first, then the service, then the version and its session, without which Divide
  // could not edit.
  explicit ServedFabric(int parcels) : m_block(parcels) {
    AddRows();
    const test::Sibling server = {kType, orvane::parcelfabric::kParcelFabricServerClassId, "divide"};
    m_service.emplace(m_data, test::ServiceOptions{.siblings = {test::kVersionManagementServer, server}});
    const String& versions = test::kVersionManagementServer.type;
    const test::Answer made = m_service->AskSibling(versions, "", "create", R"({"versionName": "plan"})");
    // Reading has to start before editing, and both under the session id that Divide sends later.
    for (const char* start : {"startReading", "startEditing"})
      m_service->AskSibling(versions, "versions/" + made.At("versionInfo/versionGuid"), start, "{" + m_members + "}");
  }

  // Another parcel each time, with all that a divide can do.
  double Divide() {
    const ComPtr<ITable> lots = m_data.Open("lots");
    // 7919 is prime, so no parcel comes twice before all have had their turn, unless their number
    // is a multiple of it. Among 100 parcels, round 1 takes 7919 % 100 + 1 = 20 and round 2 takes
    // 39. The 64 bits keep the product from overflowing, and the 1 is there because object ids
    // start at 1.
    const int64_t parcel = (++m_round * int64_t{7919}) % m_block.ParcelCount() + 1;
    const String input =
        Format(R"({%s, "record": "%s", "divideParcelType": "%d", "divideParcelGuid": "%s",
        "divideOption": "ProportionalArea", "divideNumberOfParts": %d, "dividePartAreaOrWidth": 0,
        "divideLineBearing": 45, "divideLeftSide": true, "divideDistributeRemainder": false, "defaultAreaUnit": -1,
        "divideAssociatedLines": true})",
               m_members, m_record, lots->Id() - 1, test::ValueOf(lots, parcel, "global_id").Text(), kParts);
    const test::CapturedLog quiet(kLogFailure);
    test::Answer answer;
    // Only the request is timed; looking up the parcel and writing the input are done by then.
    const double time = ProcessorTime([&] { answer = m_service->AskSibling(kType, "", "divide", input); });
    // A divide that failed would be quick, so the answer must hold at least the four new parcels.
    Require(Occurrences(answer.body, R"("IsSeed":0)") >= kParts, answer.body.substr(0, 300));
    return time;
  }

 private:
  // One edit for all rows. The parcels' object ids follow their order here, from 1 on, and Divide
  // picks parcels by them.
  void AddRows() {
    EditGuard guard(m_data.Get());
    guard.Start();
    const auto add = [&](ITable* table, const Shape& shape) {
      const ComPtr<IRow> row = table->CreateRow();
      row->PutShape(shape);
      row->Store();
    };
    const ComPtr<ITable> lots = m_data.Open("lots"), lines = m_data.Open("lots_lines"),
                         points = m_data.Open("land_points"), records = m_data.Open("land_records");
    for (int parcel = 0; parcel < m_block.ParcelCount(); ++parcel) add(lots, m_block.Parcel(parcel));
    for (const ParcelBlock::Side& side : m_block.Sides()) add(lines, m_block.LineOf(side));
    for (int corner = 0; corner < m_block.CornerCount(); ++corner) add(points, PointShape(m_block.Corner(corner)));
    m_record = test::ValueOf(records, test::Insert(records, {}), "global_id").Text();
    guard.Commit();
    // A fabric at rest, not one with half a gigabyte in its journal.
    m_data.Sql("PRAGMA wal_checkpoint(TRUNCATE)");
  }

  // m_service is declared behind m_data, on which it works, so it is gone before the data is. It
  // stays empty until the rows are stored.
  ParcelBlock m_block;
  test::PlannedGeodatabase m_data{Format(R"({"history": "branches", "spatialReference": %d,
      "fabrics": [{"name": "land", "parcelTypes": ["lots"]}]})",
                                         ParcelBlock::kReference)};
  std::optional<test::TestService> m_service;
  String m_members = Format(R"("gdbVersion": "plan", "sessionId": "%s")", GuidText(NewGuid()));
  String m_record;
  int m_round = 0;
};

Reading DivideInALargeFabric(benchmark::State& rounds) {
  ServedFabric large(100'000), small(100);
  // Here "service" is the time in the large fabric and "bare" that in the small one. With 6 ms and
  // 5 ms the reading is 1.2, within the bound of 1.5.
  const Race race = RunInTurn(rounds, [&] { return large.Divide(); }, [&] { return small.Divide(); });
  return {race.service / race.bare,
          Format("%s among 100,000 parcels, %s among 100", TimeText(race.service), TimeText(race.bare))};
}

const Figures kDivideFigures = {
    {"fabric/divide", Bound::atMost, 1.5, "times", DivideInALargeFabric},
};

}  // namespace
}  // namespace kelvo::bench
