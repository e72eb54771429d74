#include <algorithm>
#include <map>
#include <set>

#include "base/deadline.h"
#include "geometry/areas.h"
#include "networks/parcel_operations.h"
#include "networks/parcels/former_land.h"
#include "networks/parcels/measures.h"
#include "networks/parcels/new_parcels.h"
#include "networks/parcels/seeds.h"

namespace kelvo::parcels {
namespace {

struct Loop {
  Shape shape;
  // That of its lines. None for a loop of lines from several floors.
  std::optional<int64_t> floor;
  // By their places in Site::seeds.
  std::vector<size_t> seeds = {};
  bool hasParcel = false;

  bool IsEmpty() const { return seeds.empty() && !hasParcel; }
};

// It has a square in each part of the parcel that it stands for.
struct Seed {
  Feature feature;
  std::vector<size_t> loops = {};
  // Whether each part lies in a loop.
  bool isWhole = true;
};

// The loops of a type's lines, with what lies in them.
struct Site {
  std::vector<Loop> loops;
  std::vector<Seed> seeds;
};

// Where the work is done: in a box of the fabric's reference, or everywhere.
class Scope {
 public:
  Scope(const Ledger& ledger, const Envelope* area) : m_ledger(ledger) {
    if (!area) return;
    m_box = *area;
    m_box->Project(ledger.Reference());
    if (m_box->IsEmpty()) FailRequest(E_INVALIDARG, "The area is empty.");
    m_box = m_box->Widened(ledger.Tolerance());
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

std::vector<Shape> FindLoops(const Features& lines) {
  try {
    return LoopsOf(ShapesOf(lines));
  } catch (const HResultError& error) {
    if (error.code != E_INVALIDARG) throw;
    FailRequest(error.code, "%s Do it in parts, each with an extent of its own ('buildExtent').", error.text);
  }
}

// Where the parcels and seeds of a type lie, and on which floors. The places matter only where the lines have several.
class Holdings {
 public:
  Holdings(const Features& polygons, const Features& lines) {
    for (const Feature& line : lines) m_floorsOfLines.insert(FloorOf(line));
    if (m_floorsOfLines.size() < 2) return;
    for (const Feature& polygon : polygons) {
      for (const Vertex& inside : PlacesIn(polygon.shape)) {
        m_places.push_back({inside, FloorOf(polygon), &polygon});
        m_index.Add(BoxAt(inside));
      }
    }
  }

  // A line may serve the parcels of several floors. Those of a floor without any are bounded by the lines of others.
  bool MayFill(const Feature& polygon, const Loop& loop) const {
    return !loop.floor || FloorOf(polygon) == *loop.floor || !m_floorsOfLines.contains(FloorOf(polygon));
  }

  // Those of the loop's own floor. A seed may have several places in it.
  size_t CountIn(const Loop& loop) const {
    std::set<const Feature*> found;
    for (const size_t i : m_index.Meeting(loop.shape.Bounds(), 0)) {
      const Place& place = m_places[i];
      if (place.floor == loop.floor && Contains(loop.shape, place.inside)) found.insert(place.polygon);
    }
    return found.size();
  }

 private:
  struct Place {
    Vertex inside;
    int64_t floor;
    const Feature* polygon;
  };

  std::set<int64_t> m_floorsOfLines;
  std::vector<Place> m_places;
  BoxIndex m_index;
};

// First those of each floor. Where several parcels of it lie in one, it lacks a line that they share with another
// floor: such loops come from all lines together.
std::vector<Loop> FindLoops(const Features& lines, const Holdings& holdings) {
  std::map<int64_t, Features> floors;
  for (const Feature& line : lines) floors[FloorOf(line)].push_back(line);
  std::vector<Loop> loops;
  for (const auto& [floor, own] : floors) {
    for (Shape& shape : FindLoops(own)) loops.push_back({std::move(shape), floor});
  }
  if (floors.size() < 2) return loops;
  std::erase_if(loops, [&](const Loop& loop) { return holdings.CountIn(loop) > 1; });
  for (Shape& shape : FindLoops(lines)) loops.push_back({std::move(shape), std::nullopt});
  return loops;
}

Site SurveySite(const Scope& scope, const FabricClass& polygons, const LineSet& lineSet) {
  const Features& lines = lineSet.All();
  Site site;
  BoxIndex loopIndex, parcelIndex;
  Features present = scope.Current(polygons), parcels;
  const Holdings holdings(present, lines);
  for (Loop& loop : FindLoops(lines, holdings)) {
    if (!scope.Holds(loop.shape.Bounds())) continue;
    loopIndex.Add(loop.shape.Bounds());
    site.loops.push_back(std::move(loop));
  }
  for (Feature& polygon : present) {
    if (IsParcel(polygon)) {
      parcelIndex.Add(polygon.shape.Bounds());
      parcels.push_back(std::move(polygon));
      continue;
    }
    Seed& seed = site.seeds.emplace_back(Seed{std::move(polygon)});
    for (const Vertex& inside : PlacesIn(seed.feature.shape)) {
      const std::vector<size_t> near = loopIndex.Meeting(BoxAt(inside), 0);
      const auto holder = std::ranges::find_if(near, [&](size_t i) {
        return holdings.MayFill(seed.feature, site.loops[i]) && Contains(site.loops[i].shape, inside);
      });
      if (holder == near.end()) {
        seed.isWhole = false;
      } else if (std::ranges::count(seed.loops, *holder) == 0) {
        seed.loops.push_back(*holder);
        site.loops[*holder].seeds.push_back(site.seeds.size() - 1);
      }
    }
  }
  for (Loop& loop : site.loops) {
    CheckDeadline();
    const Vertex inside = WidePlaceIn(loop.shape);
    const auto isIn = [&](const Shape& shape) { return Contains(shape, inside); };
    const std::vector<size_t> near = parcelIndex.Meeting(BoxAt(inside), 0);
    const auto fills = [&](size_t i) { return holdings.MayFill(parcels[i], loop) && isIn(parcels[i].shape); };
    // One that lacks lines of its own floor is bounded by these.
    const auto leans = [&](size_t i) {
      const Shape* land = &parcels[i].shape;
      const auto isOfLoop = [&](size_t line) { return loop.floor == FloorOf(lines[line]); };
      return isIn(*land) && std::ranges::any_of(lineSet.Bounding(parcels[i]), isOfLoop) &&
             PiecesOutside(loop.shape, {&land, 1}).empty();
    };
    loop.hasParcel = std::ranges::any_of(near, fills) || std::ranges::any_of(near, leans);
    if (loop.floor) continue;
    // A piece that the lines of one floor cut off the loop of another.
    loop.hasParcel |= std::ranges::any_of(loopIndex.Meeting(BoxAt(inside), 0),
                                          [&](size_t i) { return site.loops[i].floor && isIn(site.loops[i].shape); });
  }
  return site;
}

// Calls `work` with the polygon class, its lines and their site for each type that has both classes.
template <class Work>
void ForEachType(const Ledger& ledger, const Scope& scope, Work&& work) {
  for (const FabricClass* polygons : ledger.Classes({ClassRole::ParcelPolygons})) {
    const FabricClass* of = ledger.Partner(*polygons);
    if (!of) continue;
    const LineSet lines(ledger, scope.Current(*of));
    work(*polygons, lines, SurveySite(scope, *polygons, lines));
  }
}

// On one floor.
void RefuseSharedLoops(const Site& site) {
  for (const Loop& loop : site.loops) {
    for (size_t i = 1; i < loop.seeds.size(); ++i) {
      const Feature& seed = site.seeds[loop.seeds[i]].feature;
      for (size_t j = 0; j < i; ++j) {
        const Feature& other = site.seeds[loop.seeds[j]].feature;
        if (ShareFloor(seed, other))
          FailRequest(E_FAIL, "The seeds %s and %s lie in one loop.", other.Name(), seed.Name());
      }
    }
  }
}

void StoreParcel(const Feature& parcel, const LineSet& lines) {
  PutCalculatedArea(parcel);
  PutMisclose(parcel, lines);
  parcel.Store();
}

// Gives the parcels. A seed of which a part lies in no loop stays one: it would come back without that land.
Features GrowSeeds(Site& site, const LineSet& lines, const Guid& record) {
  RefuseSharedLoops(site);
  Features grown;
  for (const auto& [seed, loops, isWhole] : site.seeds) {
    if (!isWhole || loops.empty()) continue;
    std::vector<const Shape*> parts;
    for (const size_t i : loops) parts.push_back(&site.loops[i].shape);
    // They may be neighbours.
    Shape land = parts.size() == 1 ? *parts.front() : Gather(PiecesOfUnion(parts));
    Feature& parcel = grown.emplace_back(seed);
    parcel.Reshape(WithHeights(std::move(land), seed.shape));
    parcel.Put(kIsSeed, 0);
    if (parcel.GuidIn(kCreatedByRecord) == kNullGuid) parcel.PutGuid(kCreatedByRecord, record);
    StoreParcel(parcel, lines);
  }
  return grown;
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
  ForEachType(ledger, scope, [&](const FabricClass& polygons, const LineSet& lines, Site site) {
    addEnds(lines.All());
    std::map<int64_t, std::vector<Shape>> empty;
    for (const Loop& loop : site.loops) {
      if (loop.IsEmpty()) empty[loop.floor.value_or(0)].push_back(loop.shape);
    }
    std::vector<Claim> claims;
    for (const Seed& seed : site.seeds) {
      for (const size_t i : seed.loops) claims.push_back({&seed.feature, &site.loops[i].shape});
    }
    // It must not see what is made here.
    for (auto& [floor, loops] : empty) loops = WithoutFormerLand(ledger, polygons, lines, claims, std::move(loops));
    GrowSeeds(site, lines, record);
    for (auto& [floor, loops] : empty) {
      for (Shape& loop : loops) {
        const Feature parcel = Draft(polygons, std::move(loop), record);
        if (floor != 0) parcel.Put(kFloorOrder, floor);
        StoreParcel(parcel, lines);
      }
    }
  });
  for (const FabricClass* connections : ledger.Classes({ClassRole::Connections})) addEnds(scope.Current(*connections));
  EnsurePoints(ledger, ends, record);
}

int32_t ReconstructFromSeeds(const Ledger& ledger, const Envelope& area) {
  int32_t count = 0;
  ForEachType(ledger, Scope(ledger, &area), [&](const FabricClass&, const LineSet& lines, Site site) {
    const Features grown = GrowSeeds(site, lines, kNullGuid);
    count += static_cast<int32_t>(grown.size());
    EnsurePoints(ledger, EndsOf(lines.Along(grown)), kNullGuid);
  });
  return count;
}

void CreateSeeds(const Ledger& ledger, const Envelope* area, const Guid& record) {
  ledger.CheckRecord(record, false);
  ForEachType(ledger, Scope(ledger, area), [&](const FabricClass& polygons, const LineSet&, const Site& site) {
    for (const Loop& loop : site.loops) {
      if (!loop.IsEmpty()) continue;
      const Feature seed = Draft(polygons, SeedIn(loop.shape), record);
      seed.Put(kIsSeed, 1);
      if (loop.floor.value_or(0) != 0) seed.Put(kFloorOrder, *loop.floor);
      seed.Store();
    }
  });
}

}  // namespace kelvo::parcels
