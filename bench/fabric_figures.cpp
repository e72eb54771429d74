/*
 * Checks how the cost of building parcels, and of adjusting their points by least squares, grows
 * with the fabric. Two Surveys, of 10,000 and of 1,000 parcels, get their lines committed once,
 * and then each timed step runs in an edit that is not committed, so that every round meets the
 * same data. The reading is the ratio of the two processor times: 10 would be growth in step with
 * the size, and the target of 20 leaves room above that. Adjusting needs parcels that were built
 * for good beforehand, while building needs a fabric without them.
 */
#include <benchmark/benchmark.h>

#include <cmath>
#include <numbers>

#include "figure.h"
#include "geodatabase/work.h"
#include "networks/parcel_operations.h"
#include "networks/windows.h"
#include "parcel_block.h"
#include "support/plans.h"

namespace kelvo::bench {
namespace {

// The surveyed lines of a block, measured up to two centimetres off. What is timed is undone afterwards.
class Survey {
 public:
  explicit Survey(int parcels)
      : m_block(parcels),
        m_data(Format(
            R"({"history": "branches", "spatialReference": %d, "fabrics": [{"name": "land", "parcelTypes": ["lots"]}]})",
            ParcelBlock::kReference)) {
    const ComPtr<ITable> lines = m_data.Open("lots_lines");
    const ComPtr<IControllerDataset> fabric = FindController(lines, DatasetType::ParcelFabric);
    m_fabric = query<IParcelFabric>(fabric);
    EditGuard guard(m_data.Get());
    guard.Start();
    for (const ParcelBlock::Side& side : m_block.Sides()) AddLine(lines, side);
    guard.Commit();
  }

  double Build() {
    EditGuard guard(m_data.Get());
    guard.Start();
    const double time = ProcessorTime([&] { BuildAll(); });
    // Counted after the clock has stopped but before the guard goes, while the new parcels can
    // still be seen.
    RequireRows("lots", m_block.ParcelCount());
    return time;
  }

  void BuildForGood() {
    EditGuard guard(m_data.Get());
    guard.Start();
    BuildAll();
    // The lines give directions and distances but no place, so the whole network could shift. One
    // fixed point holds it.
    test::Update(m_data.Open("land_points"), 1, {{"IsFixed", 1}});
    guard.Commit();
  }

  double Adjust() {
    EditGuard guard(m_data.Get());
    guard.Start();
    const double time = ProcessorTime([&] {
      parcels::Edit(m_fabric, [](const parcels::Ledger& ledger) {
        parcels::AnalyzeByLeastSquares(ledger, {}, parcels::kWeightedAdjustment, 1e-4);
        parcels::ApplyLeastSquares(ledger, 0, true);
      });
    });
    RequireRows("land_adjustment_points", m_block.CornerCount());
    return time;
  }

 private:
  void BuildAll() const {
    parcels::Edit(m_fabric, [](const parcels::Ledger& ledger) { parcels::Build(ledger, nullptr, kNullGuid); });
  }

  void AddLine(ITable* lines, const ParcelBlock::Side& side) const {
    const Vertex from = m_block.Corner(side.from), to = m_block.Corner(side.to);
    const ComPtr<IRow> row = lines->CreateRow();
    row->PutShape(m_block.LineOf(side));
    // The arguments of atan2 are swapped to get degrees clockwise from north: a line due east has
    // x 1 and y 0 and gives 90, one due west gives -90.
    PutInto(row, "Direction", std::atan2(to.x - from.x, to.y - from.y) * 180 / std::numbers::pi);
    // The error comes from the corner numbers, so each run has the same ones. From corner 1 to
    // corner 2 it is 0.02 * sin(7), about 0.013.
    PutInto(row, "Distance", std::hypot(to.x - from.x, to.y - from.y) + 0.02 * std::sin(side.from + 3.0 * side.to));
    row->Store();
  }

  // An exact count keeps a step that did too little from passing as a fast one.
  void RequireRows(std::string_view table, int64_t expected) const {
    const int64_t count = m_data.Open(table)->Count();
    Require(count == expected, Format("%s has %d rows in place of %d.", table, count, expected));
  }

  ParcelBlock m_block;
  test::PlannedGeodatabase m_data;
  ComPtr<IParcelFabric> m_fabric;
};

// Here `service` holds the time of the large fabric and `bare` that of the small one. The sizes in
// the text are fixed, so callers must race these two.
Reading Growth(const Race& race) {
  return {race.service / race.bare, Format("%s for 10,000, %s for 1,000", TimeText(race.service), TimeText(race.bare))};
}

Reading GrowthOfBuilding(benchmark::State& rounds) {
  Survey many(10'000), few(1'000);
  return Growth(RunInTurn(rounds, [&] { return many.Build(); }, [&] { return few.Build(); }));
}

Reading GrowthOfAdjusting(benchmark::State& rounds) {
  Survey many(10'000), few(1'000);
  many.BuildForGood();
  few.BuildForGood();
  return Growth(RunInTurn(rounds, [&] { return many.Adjust(); }, [&] { return few.Adjust(); }));
}

const Figures kFabricFigures = {
    {"fabric/build", Bound::atMost, 20, "times", GrowthOfBuilding, 3},
    {"fabric/adjust", Bound::atMost, 20, "times", GrowthOfAdjusting, 3},
};

}  // namespace
}  // namespace kelvo::bench
