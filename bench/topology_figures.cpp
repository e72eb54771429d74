#include <benchmark/benchmark.h>

#include "figure.h"
#include "geodatabase/work.h"
#include "geometry/detail/geos.h"
#include "networks/topology.h"
#include "parcel_block.h"
#include "support/plans.h"

namespace kelvo::bench {
namespace {

using test::Must;

constexpr int kFew = 10'000, kMany = 100'000;
constexpr std::string_view kOverlaps = R"({"rule": "NoOverlap", "table": "lots"})";
constexpr std::string_view kOverlapsAndGaps =
    R"({"rule": "NoOverlap", "table": "lots"}, {"rule": "NoGaps", "table": "lots"})";

// A block with one planted overlap, and a dirty area for each parcel.
class Town {
 public:
  Town(int parcels, std::string_view rules)
      : m_block(parcels),
        m_data(Format(
            R"({"history": "branches", "spatialReference": %d, "tables": [{"name": "lots", "geometry": "Polygon"}],
                          "topologies": [{"name": "land", "rules": [%s]}]})",
            ParcelBlock::kReference, rules)) {
    const ComPtr<IControllerDataset> controller = FindController(m_lots, DatasetType::Topology);
    m_topology = query<ITopology>(controller);
    EditGuard guard(m_data.Get());
    guard.Start();
    for (int i = 0; i < m_block.ParcelCount(); ++i) Add(m_block.Parcel(i));
    Add(m_block.Parcel(0));
    guard.Commit();
  }

  const ParcelBlock& Block() const { return m_block; }

  // In a unit of work that is undone, so that each round finds the same.
  double ValidateAll() {
    EditGuard guard(m_data.Get());
    guard.Start();
    return Validate(1);
  }

  void Clean() { m_topology->Validate({}); }

  double ValidateOneEdit() {
    EditGuard guard(m_data.Get());
    guard.Start();
    Add(m_block.Parcel(m_block.ParcelCount() / 3));
    return Validate(2);
  }

 private:
  void Add(const Shape& shape) {
    const ComPtr<IRow> row = m_lots->CreateRow();
    row->PutShape(shape);
    row->Store();
  }

  double Validate(int64_t planted) {
    const double time = ProcessorTime([&] { m_topology->Validate({}); });
    const int64_t errors = m_data.Open("land_polygon_errors")->Count();
    Require(errors == planted, "It has not found exactly the planted overlaps.");
    return time;
  }

  ParcelBlock m_block;
  test::PlannedGeodatabase m_data;
  ComPtr<ITable> m_lots = m_data.Open("lots");
  ComPtr<ITopology> m_topology;
};

// With the shapes in memory: the area of the intersection of each pair that the tree gives.
void IntersectNeighbours(const std::vector<geo::Geom>& shapes) {
  const GEOSContextHandle_t geos = geo::Geos();
  GEOSSTRtree* tree = GEOSSTRtree_create_r(geos, 10);
  for (const geo::Geom& shape : shapes) GEOSSTRtree_insert_r(geos, tree, shape.get(), const_cast<geo::Geom*>(&shape));
  double overlap = 0;
  for (const geo::Geom& shape : shapes) {
    std::vector<const geo::Geom*> near;
    const auto take = [](void* item, void* list) {
      static_cast<decltype(near)*>(list)->push_back(static_cast<geo::Geom*>(item));
    };
    GEOSSTRtree_query_r(geos, tree, shape.get(), take, &near);
    for (const geo::Geom* other : near) {
      double area = 0;
      if (other > &shape)
        GEOSArea_r(geos, geo::Own(GEOSIntersection_r(geo::Geos(), shape.get(), other->get())).get(), &area);
      overlap += area;
    }
  }
  GEOSSTRtree_destroy_r(geos, tree);
  Require(overlap == 0, "The parcels overlap.");
}

Reading AgainstGeos(benchmark::State& rounds) {
  Town town(kMany, kOverlaps);
  std::vector<geo::Geom> shapes;
  for (int i = 0; i < town.Block().ParcelCount(); ++i) shapes.push_back(geo::ToGeos(town.Block().Parcel(i)));
  return RunInTurn(
             rounds, [&] { return town.ValidateAll(); },
             [&] { return ProcessorTime([&] { IntersectNeighbours(shapes); }); })
      .Ratio();
}

Reading GrowthOfChecking(const Race& race) {
  return {race.service / race.bare,
          Format("%s for 100,000 parcels, %s for 10,000", TimeText(race.service), TimeText(race.bare))};
}

Reading GrowthOfAll(benchmark::State& rounds) {
  Town many(kMany, kOverlapsAndGaps), few(kFew, kOverlapsAndGaps);
  return GrowthOfChecking(RunInTurn(rounds, [&] { return many.ValidateAll(); }, [&] { return few.ValidateAll(); }));
}

Reading GrowthOfOneEdit(benchmark::State& rounds) {
  Town many(kMany, kOverlapsAndGaps), few(kFew, kOverlapsAndGaps);
  many.Clean();
  few.Clean();
  return GrowthOfChecking(
      RunInTurn(rounds, [&] { return many.ValidateOneEdit(); }, [&] { return few.ValidateOneEdit(); }));
}

const Figures kTopologyFigures = {
    {"topology/validate", Bound::atMost, 3, "times", AgainstGeos, 1},
    {"topology/growth", Bound::atMost, 15, "times", GrowthOfAll, 1},
    {"topology/one-edit", Bound::atMost, 1.5, "times", GrowthOfOneEdit},
};

}  // namespace
}  // namespace kelvo::bench
