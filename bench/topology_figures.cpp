/*
 * Measures how the time to validate a topology grows with the number of parcels, and how it
 * compares with intersecting the same shapes in GEOS. Town stores the parcels and repeats one of
 * them, so the number of errors is known and each timed validation is checked against it. Timed
 * work happens in a unit of work that is never committed, which brings the dirty areas back for
 * the next round. Clean does the opposite and has to come before ValidateOneEdit, so that only the
 * new edit is left to check.
 */
#include <benchmark/benchmark.h>

#include <cmath>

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

std::vector<Shape> BlockOf(int count) {
  const ParcelBlock block(count);
  std::vector<Shape> parcels;
  for (int i = 0; i < block.ParcelCount(); ++i) parcels.push_back(block.Parcel(i));
  return parcels;
}

// Twenty parcels in two rows.
class StreetBlock {
 public:
  static constexpr int kColumns = 10, kRows = 2;

  StreetBlock(int column, int row) : m_column(column), m_row(row) {}

  // Goes along the lower side, up the right, back along the upper and down the left to the first
  // corner, which is repeated to close the ring. Every grid corner on the way becomes a vertex: 5
  // for a single parcel, 25 for a whole block. The sides are bent, so a hole with only four
  // corners would not fit the parcels inside it.
  void AddRing(int left, int lower, int right, int upper, PartKind kind, Shape* polygon) const {
    polygon->StartPart(kind);
    for (int i = left; i < right; ++i) polygon->AddVertex(Corner(i, lower));
    for (int i = lower; i < upper; ++i) polygon->AddVertex(Corner(right, i));
    for (int i = right; i > left; --i) polygon->AddVertex(Corner(i, upper));
    for (int i = upper; i >= lower; --i) polygon->AddVertex(Corner(left, i));
  }

 private:
  Vertex Corner(int column, int row) const {
    // The half cell between blocks leaves 15 units for the street, more than the bends of up to 4
    // on either side can close. A corner depends only on x and y, so neighbours in a block compute
    // exactly the same point and neither overlap nor leave a gap.
    const double x = m_column * (kColumns + 0.5) + column, y = m_row * (kRows + 0.5) + row;
    return {500'000 + 30 * x + 4 * std::sin(1.7 * y), 5'500'000 + 30 * y + 4 * std::sin(2.9 * x)};
  }

  int m_column, m_row;
};

// The last one is the street round all blocks.
std::vector<Shape> TownWithStreet(int count) {
  // For 10,000 parcels this is 50 rows of 10 blocks. A count that is no multiple of 200 is rounded
  // down.
  const int columns = 10, rows = count / (columns * StreetBlock::kColumns * StreetBlock::kRows);
  std::vector<Shape> parcels;
  // A block and its gap measure 10.5 * 30 = 315 units by 2.5 * 30 = 75, so the box grows with the
  // blocks and leaves a margin round them.
  Shape street = PolygonShape({499'900, 5'499'900, 500'100 + 315.0 * columns, 5'500'100 + 75.0 * rows});
  for (int i = 0; i < columns * rows; ++i) {
    const StreetBlock block(i % columns, i / columns);
    block.AddRing(0, 0, StreetBlock::kColumns, StreetBlock::kRows, PartKind::hole, &street);
    for (int parcel = 0; parcel < StreetBlock::kColumns * StreetBlock::kRows; ++parcel) {
      const int column = parcel % StreetBlock::kColumns, row = parcel / StreetBlock::kColumns;
      parcels.push_back({.type = GeometryType::Polygon});
      block.AddRing(column, row, column + 1, row + 1, PartKind::outerRing, &parcels.back());
    }
  }
  // Being last, the street is neither of the parcels that Town stores twice, the first and the one
  // at a third.
  parcels.push_back(std::move(street));
  return parcels;
}

// Parcels with one planted overlap, and a dirty area for each.
class Town {
 public:
  Town(std::vector<Shape> parcels, std::string_view rules)
      : m_parcels(std::move(parcels)),
        m_data(Format(
            R"({"history": "branches", "spatialReference": %d, "tables": [{"name": "lots", "geometry": "Polygon"}],
                          "topologies": [{"name": "land", "rules": [%s]}]})",
            ParcelBlock::kReference, rules)) {
    const ComPtr<IControllerDataset> controller = FindController(m_lots, DatasetType::Topology);
    m_topology = query<ITopology>(controller);
    EditGuard guard(m_data.Get());
    guard.Start();
    for (const Shape& parcel : m_parcels) Add(parcel);
    // An exact copy of the first parcel is the planted overlap. It is not in m_parcels, so
    // Parcels() still gives shapes without one.
    Add(m_parcels.front());
    guard.Commit();
  }

  const std::vector<Shape>& Parcels() const { return m_parcels; }

  // In a unit of work that is undone, so that each round finds the same.
  double ValidateAll() {
    EditGuard guard(m_data.Get());
    // Without a commit the guard undoes the validation on return, errors and dirty areas included.
    guard.Start();
    return Validate(1);
  }

  void Clean() { m_topology->Validate({}); }

  double ValidateOneEdit() {
    EditGuard guard(m_data.Get());
    guard.Start();
    // A second copy, of another parcel than the first, so two overlaps are expected: this one and
    // the one from the constructor.
    Add(m_parcels[m_parcels.size() / 3]);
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
    // Counted after the clock has stopped, but before the caller's guard undoes the errors.
    const int64_t errors = m_data.Open("land_polygon_errors")->Count();
    Require(errors == planted, "It has not found exactly the planted overlaps.");
    return time;
  }

  std::vector<Shape> m_parcels;
  test::PlannedGeodatabase m_data;
  // Opened from m_data, which therefore has to be declared before it.
  ComPtr<ITable> m_lots = m_data.Open("lots");
  ComPtr<ITopology> m_topology;
};

// With the shapes in memory: the area of the intersection of each pair that the tree gives.
void IntersectNeighbours(const std::vector<geo::Geom>& shapes) {
  const GEOSContextHandle_t geos = geo::Geos();
  GEOSSTRtree* tree = GEOSSTRtree_create_r(geos, 10);
  // The tree keeps pointers to the elements of `shapes`, so the vector must not change while it is
  // in use. All are inserted before the first query, after which an STR tree takes no more.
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
      // The tree gives every shape whose box meets this one, itself included. Comparing addresses
      // within the vector leaves out the shape itself and takes each pair once: 0 with 1, but not
      // 1 with 0.
      if (other > &shape)
        GEOSArea_r(geos, geo::Own(GEOSIntersection_r(geo::Geos(), shape.get(), other->get())).get(), &area);
      overlap += area;
    }
  }
  GEOSSTRtree_destroy_r(geos, tree);
  // Neighbours share only lines and points, which have no area, so the sum has to be exactly 0.
  Require(overlap == 0, "The parcels overlap.");
}

Reading AgainstGeos(benchmark::State& rounds) {
  Town town(BlockOf(kMany), kOverlaps);
  std::vector<geo::Geom> shapes;
  // Converted before the rounds, so GEOS is timed without reading or converting.
  for (const Shape& parcel : town.Parcels()) shapes.push_back(geo::ToGeos(parcel));
  return RunInTurn(
             rounds, [&] { return town.ValidateAll(); },
             [&] { return ProcessorTime([&] { IntersectNeighbours(shapes); }); })
      .Ratio();
}

// Here `service` is the larger town and `bare` the one with a tenth of the parcels. Time in
// proportion to the parcels gives about 10, time that depends on the edit alone about 1.
Reading GrowthOfChecking(const Race& race) {
  return {race.service / race.bare,
          Format("%s, and %s for a tenth of the parcels", TimeText(race.service), TimeText(race.bare))};
}

Reading GrowthOfAll(benchmark::State& rounds) {
  Town many(BlockOf(kMany), kOverlapsAndGaps), few(BlockOf(kFew), kOverlapsAndGaps);
  return GrowthOfChecking(RunInTurn(rounds, [&] { return many.ValidateAll(); }, [&] { return few.ValidateAll(); }));
}

Reading GrowthOfOneEdit(benchmark::State& rounds) {
  Town many(BlockOf(kMany), kOverlapsAndGaps), few(BlockOf(kFew), kOverlapsAndGaps);
  many.Clean();
  few.Clean();
  return GrowthOfChecking(
      RunInTurn(rounds, [&] { return many.ValidateOneEdit(); }, [&] { return few.ValidateOneEdit(); }));
}

// All at first, or one edit: the worse counts.
Reading GrowthWithStreet(benchmark::State& rounds) {
  Town many(TownWithStreet(kFew), kOverlaps), few(TownWithStreet(kFew / 10), kOverlaps);
  // Has to come before Clean, which takes away the dirty areas this is to measure. It is timed
  // once, outside the rounds.
  const Reading first = GrowthOfChecking({many.ValidateAll(), few.ValidateAll()});
  many.Clean();
  few.Clean();
  // With two rows to a block every parcel borders the street, so the edited one does too, and the
  // street has 500 holes in the larger town against 50 in the smaller.
  const Reading edit = GrowthOfChecking(
      RunInTurn(rounds, [&] { return many.ValidateOneEdit(); }, [&] { return few.ValidateOneEdit(); }));
  return std::max(first, edit, [](const Reading& a, const Reading& b) { return a.value < b.value; });
}

const Figures kTopologyFigures = {
    {"topology/validate", Bound::atMost, 3, "times", AgainstGeos, 1},
    {"topology/growth", Bound::atMost, 15, "times", GrowthOfAll, 1},
    {"topology/one-edit", Bound::atMost, 1.5, "times", GrowthOfOneEdit},
    {"topology/street", Bound::atMost, 20, "times", GrowthWithStreet},
};

}  // namespace
}  // namespace kelvo::bench
