#include <algorithm>

#include "geometry/areas.h"
#include "geometry/measure.h"
#include "networks/parcels/measures.h"
#include "networks/parcels/operations.h"

namespace kelvo::parcels {
namespace {

constexpr double kTolerancesOfSeed = 100;

struct Loop {
  Shape shape;
  Features seeds;
  bool hasParcel = false;

  bool IsEmpty() const { return seeds.empty() && !hasParcel; }
};

// Where the work is done: in a box of the fabric's reference, or everywhere.
class Scope {
 public:
  Scope(const Ledger& ledger, const Envelope* area) : m_ledger(ledger) {
    if (!area) return;
    m_box = *area;
    ThrowIfFailed(m_box->Project(ledger.Reference()));
    if (m_box->IsEmpty()) Fail(E_INVALIDARG, "The area is empty.");
    m_box = Widened(*m_box, ledger.Tolerance());
  }

  bool Holds(const Envelope& box) const { return !m_box || m_box->Contains(box); }

  Features Current(const FabricClass& of) const {
    Features found = m_ledger.Search(of, m_box ? InBox(*m_box) : QueryFilter(), IsCurrent);
    std::erase_if(found, [](const Feature& feature) { return feature.shape.IsEmpty(); });
    return found;
  }

 private:
  const Ledger& m_ledger;
  std::optional<Envelope> m_box;
};

Envelope BoxAt(const Vertex& place) { return {place.x, place.y, place.x, place.y}; }

// The loops of a type's lines, with what lies in them.
std::vector<Loop> FindLoops(const Scope& scope, const FabricClass& polygons, const Features& lines) {
  std::vector<Loop> loops;
  BoxIndex loopIndex, parcelIndex;
  for (Shape& shape : LoopsOf(ShapesOf(lines))) {
    if (!scope.Holds(shape.Bounds())) continue;
    loopIndex.Add(shape.Bounds());
    loops.push_back({std::move(shape)});
  }
  Features parcels;
  for (Feature& polygon : scope.Current(polygons)) {
    if (IsParcel(polygon)) {
      parcelIndex.Add(polygon.shape.Bounds());
      parcels.push_back(std::move(polygon));
      continue;
    }
    const Vertex inside = InteriorPoint(polygon.shape);
    const std::vector<size_t> near = loopIndex.Meeting(BoxAt(inside), 0);
    const auto holder = std::ranges::find_if(near, [&](size_t i) { return Contains(loops[i].shape, inside); });
    if (holder != near.end()) loops[*holder].seeds.push_back(std::move(polygon));
  }
  for (Loop& loop : loops) {
    const Vertex inside = InteriorPoint(loop.shape);
    loop.hasParcel = std::ranges::any_of(parcelIndex.Meeting(BoxAt(inside), 0),
                                         [&](size_t i) { return Contains(parcels[i].shape, inside); });
  }
  return loops;
}

// Calls `work` with the polygon class, the lines and the loops of each type that has both classes.
template <class Work>
void ForEachType(const Ledger& ledger, const Scope& scope, Work&& work) {
  for (const FabricClass* polygons : ledger.Classes({ClassRole::ParcelPolygons})) {
    const FabricClass* of = ledger.Partner(*polygons);
    if (!of) continue;
    const LineSet lines(ledger, scope.Current(*of));
    work(*polygons, lines, FindLoops(scope, *polygons, lines.All()));
  }
}

Feature GrowSeed(Loop& loop, const Guid& record) {
  if (loop.seeds.size() > 1)
    Fail(E_FAIL, "The seeds %s and %s lie in one loop.", loop.seeds[0].Name(), loop.seeds[1].Name());
  Feature seed = loop.seeds.front();
  seed.Reshape(WithHeights(std::move(loop.shape), seed.shape));
  seed.Put(kIsSeed, 0);
  if (seed.GuidIn(kCreatedByRecord) == kNullGuid) seed.PutGuid(kCreatedByRecord, record);
  return seed;
}

void StoreParcel(const Feature& parcel, const LineSet& lines) {
  PutCalculatedArea(parcel);
  PutMisclose(parcel, lines);
  parcel.Store();
}

}  // namespace

void Build(const Ledger& ledger, const Envelope* area, const Guid& record) {
  ledger.CheckRecord(record, false);
  const Scope scope(ledger, area);
  std::vector<Vertex> ends;
  const auto addEnds = [&](const Features& lines) {
    std::ranges::copy_if(EndsOf(lines), std::back_inserter(ends),
                         [&](const Vertex& end) { return scope.Holds(BoxAt(end)); });
  };
  ForEachType(ledger, scope, [&](const FabricClass& polygons, const LineSet& lines, std::vector<Loop> loops) {
    addEnds(lines.All());
    for (Loop& loop : loops) {
      if (!loop.seeds.empty()) StoreParcel(GrowSeed(loop, record), lines);
      if (loop.IsEmpty()) StoreParcel(Draft(polygons, std::move(loop.shape), record), lines);
    }
  });
  for (const FabricClass* connections : ledger.Classes({ClassRole::Connections})) addEnds(scope.Current(*connections));
  EnsurePoints(ledger, ends, record);
}

int32_t ReconstructFromSeeds(const Ledger& ledger, const Envelope& area) {
  int32_t count = 0;
  ForEachType(ledger, Scope(ledger, &area), [&](const FabricClass&, const LineSet& lines, std::vector<Loop> loops) {
    Features grown;
    for (Loop& loop : loops) {
      if (loop.seeds.empty()) continue;
      StoreParcel(grown.emplace_back(GrowSeed(loop, kNullGuid)), lines);
      ++count;
    }
    EnsurePoints(ledger, EndsOf(lines.Along(grown)), kNullGuid);
  });
  return count;
}

void CreateSeeds(const Ledger& ledger, const Envelope* area, const Guid& record) {
  ledger.CheckRecord(record, false);
  ForEachType(ledger, Scope(ledger, area), [&](const FabricClass& polygons, const LineSet&, std::vector<Loop> loops) {
    for (const Loop& loop : loops) {
      if (!loop.IsEmpty()) continue;
      const Feature seed = Draft(polygons, SeedIn(loop.shape), record);
      seed.Put(kIsSeed, 1);
      seed.Store();
    }
  });
}

void ShrinkToSeed(const Ledger& ledger, const Parcels& features) {
  for (Feature& parcel : ledger.FindParcels(features)) {
    parcel.Reshape(SeedIn(parcel.shape));
    parcel.Put(kIsSeed, 1);
    for (const std::string_view column : {kCalculatedArea, kMiscloseRatio, kMiscloseDistance})
      parcel.Put(column, nullptr);
    parcel.Store();
  }
}

Shape SeedIn(const Shape& polygon) {
  const Vertex inside = InteriorPoint(polygon);
  // With half the room to the boundary even its corners stay clear of it.
  const double half =
      std::min(kTolerancesOfSeed * TolerancesOf(polygon.reference).xy, Locate(polygon, inside).distance) / 2;
  const Envelope square{inside.x - half, inside.y - half, inside.x + half, inside.y + half, polygon.reference};
  return WithHeights(PolygonShape(square), polygon);
}

}  // namespace kelvo::parcels
