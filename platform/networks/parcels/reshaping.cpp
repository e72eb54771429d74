/*
 * Merges, clips and transfers parcels by cutting and uniting their polygons. Each operation checks
 * the record, finds its parcels, computes all drafts with their shapes and stated areas, and only
 * then lets ReplaceParcels put them in place of the parents. Unite and Part compare areas before
 * and after, and fail rather than lose land. Merge and TransferParcel give a parcel land that
 * belonged to another, so they end with RefuseOverlaps, which needs the result stored.
 */
#include <algorithm>
#include <array>
#include <cmath>

#include "geometry/areas.h"
#include "geometry/measure.h"
#include "geometry/overlay.h"
#include "geometry/projection.h"
#include "networks/parcel_operations.h"
#include "networks/parcels/fitting.h"
#include "networks/parcels/measures.h"
#include "networks/parcels/new_parcels.h"

namespace kelvo::parcels {
namespace {

using Shapes = std::vector<Shape>;

// No boundary has moved by more than the tolerance.
bool AddsUp(double area, const Shape& whole) {
  // A boundary that shifts by the tolerance changes the area by about tolerance times length. For
  // 100 by 50 units and a tolerance of 0.001 that is 0.001 * 300, so the areas may differ by 0.3
  // square units.
  return std::abs(area - Area(whole)) <= TolerancesOf(whole.reference).xy * Length(whole);
}

[[noreturn]] void FailToAddUp(const Feature& parcel) {
  FailRequest(E_FAIL, "The result does not add up to the land of %s. Is its shape valid?", parcel.Name());
}

Shape Unite(const Features& parcels) {
  std::vector<const Shape*> shapes = ShapesOf(parcels);
  // Their types may differ, and the first decides whether the union has heights.
  std::ranges::stable_partition(shapes, &Shape::hasZ);
  // After the partition the front shape has heights if any has. There must be at least one parcel.
  const Shape united = WithHeights(Gather(PiecesOfUnion(shapes)), *shapes.front());
  double sum = 0;
  for (const Feature& parcel : parcels) sum += Area(parcel.shape);
  // Equal sums mean that nothing overlaps. Two parcels of 100 that share 10 give 200 against a
  // union of 190, and then pass only if each is found whole within the union.
  if (AddsUp(sum, united)) return united;
  // They may lie on each other.
  for (const Feature& parcel : parcels) {
    if (!AddsUp(Area(Gather(PiecesInside(parcel.shape, united))), parcel.shape)) FailToAddUp(parcel);
  }
  return united;
}

// A parcel's pieces on the two sides of a polygon; none at all when that does not enter it.
struct Parting {
  Shapes inside, outside;
};

// On average: the thin end of a needle is as good as lost. Where none of it is so narrow, a disc of that width fits in.
bool IsStrip(const Shape& piece) {
  // Twice the area over the length of the outline is about the mean width: 100 by 0.01 gives 2 * 1
  // / 200.02, close to 0.01.
  return 2 * Area(piece) < kTolerancesOfNarrowestStrip * TolerancesOf(piece.reference).xy * Length(piece);
}

// They go to the neighbour with the longest common side. A side of a tolerance or two, as between slices of a narrow
// parcel, passes for none.
void AbsorbStrips(Parting* parting) {
  for (Shapes* side : {&parting->inside, &parting->outside}) {
    for (size_t i = 0; i < side->size(); ++i) {
      if (!IsStrip((*side)[i])) continue;
      const Shape& strip = (*side)[i];
      Shape* neighbour = nullptr;
      double longest = 0;
      for (Shapes* pieces : {&parting->inside, &parting->outside}) {
        for (Shape& piece : *pieces) {
          if (&piece == &strip) continue;
          const double common = Length(Gather(StretchesAlong(strip, piece)));
          // Without a measurable common side, a touching piece is taken if its union with the
          // strip is a single piece. The longest side then remains 0, so that a later piece with a
          // real side still wins.
          const bool joins =
              common > longest || (!neighbour && Distance(strip, piece) == 0 &&
                                   PiecesOfUnion(std::array<const Shape*, 2>{&piece, &strip}).size() == 1);
          if (!joins) continue;
          longest = common;
          neighbour = &piece;
        }
      }
      // A strip that joins nothing stays a piece of its own.
      if (!neighbour) continue;
      *neighbour = Gather(PiecesOfUnion(std::array<const Shape*, 2>{neighbour, &strip}));
      // The union above has read the strip, so it can go now. Stepping back keeps the piece that
      // moves up from being skipped; at 0 the unsigned index wraps, and the loop brings it back to
      // 0.
      side->erase(side->begin() + i--);
    }
  }
}

Parting Part(const Feature& parcel, const Shape& polygon) {
  if (!parcel.shape.Bounds().Intersects(polygon.Bounds())) return {};
  Parting parting{PiecesInside(parcel.shape, polygon)};
  if (parting.inside.empty()) return parting;
  parting.outside = PiecesOutside(parcel.shape, std::array{&polygon});
  // This can empty the inside, when the polygon enters by a strip alone. Callers therefore look at
  // the inside to tell whether the parcel was entered.
  AbsorbStrips(&parting);
  if (!AddsUp(Area(Gather(parting.inside)) + Area(Gather(parting.outside)), parcel.shape)) FailToAddUp(parcel);
  return parting;
}

double SquareMetresOf(const Shapes& pieces) {
  double sum = 0;
  for (const Shape& piece : pieces) sum += AreaInSquareMetres(piece);
  return sum;
}

bool IsAmong(const Feature& one, const Features& features) {
  return std::ranges::any_of(features, [&](const Feature& other) { return other.Is(one); });
}

Features FindAny(const Ledger& ledger, const Parcels& named) {
  return named.empty() ? Features() : ledger.FindParcels(named);
}

Shape ClipperOf(const Ledger& ledger, const Features& clippers, const std::optional<Shape>& drawn) {
  std::vector<const Shape*> shapes = ShapesOf(clippers);
  // Declared out here because shapes keeps its address until the union.
  Shape polygon;
  if (drawn && !drawn->IsEmpty()) {
    polygon = drawn->type == GeometryType::Envelope ? PolygonShape(drawn->Bounds()) : *drawn;
    if (polygon.type != GeometryType::Polygon) FailRequest(E_INVALIDARG, "The clipping geometry is no polygon.");
    if (!Project(&polygon, ledger.Reference()))
      FailRequest(E_INVALIDARG, "The clipping geometry has no place in the fabric's spatial reference.");
    Simplify(&polygon);
    shapes.push_back(&polygon);
  }
  if (shapes.empty()) FailRequest(E_INVALIDARG, "There is nothing to clip with.");
  return shapes.size() == 1 ? *shapes.front() : Gather(PiecesOfUnion(shapes));
}

// What comes from another type has sides of its own, and may lie on its new neighbours by a hair's breadth.
void TrimStrips(const Ledger& ledger, const FabricClass& target, Features* parcels) {
  for (Feature& parcel : *parcels) {
    if (parcel.of == &target) continue;
    const Features neighbours = ledger.Around(&target, {parcel.shape.Bounds()}, IsParcel);
    std::vector<const Shape*> beneath;
    for (const Feature& neighbour : neighbours) {
      if (IsAmong(neighbour, *parcels) || FloorOf(neighbour) != FloorOf(parcel)) continue;
      const Shapes common = PiecesInside(parcel.shape, neighbour.shape);
      // Only an overlap that consists of strips throughout is cut away. A wider one stays, for
      // RefuseOverlaps to judge.
      if (!common.empty() && std::ranges::all_of(common, IsStrip)) beneath.push_back(&neighbour.shape);
    }
    if (!beneath.empty()) parcel.shape = WithHeights(Gather(PiecesOutside(parcel.shape, beneath)), parcel.shape);
  }
}

const Feature& LongestNeighbour(const Feature& parcel, const Features& targets) {
  const Feature* found = nullptr;
  double longest = 0;
  for (const Feature& target : targets) {
    const double shared = Length(Gather(StretchesAlong(parcel.shape, target.shape)));
    // A tie keeps the first target, and one that shares no length is never chosen.
    if (shared <= longest) continue;
    longest = shared;
    found = &target;
  }
  if (!found) FailRequest(E_INVALIDARG, "%s shares no boundary with a target.", parcel.Name());
  return *found;
}

}  // namespace

void Merge(const Ledger& ledger, const Merger& how) {
  ledger.CheckRecord(how.record, false);
  Features parents = ledger.FindParcels(how.parents);
  if (parents.size() < 2) FailRequest(E_INVALIDARG, "A merge needs two parcels or more.");
  const auto heir = how.into == kNullGuid ? std::ranges::max_element(
                                                parents, {}, [](const Feature& parent) { return Area(parent.shape); })
                                          : std::ranges::find(parents, how.into, &Feature::GlobalId);
  if (heir == parents.end()) FailRequest(E_NOT_FOUND, "%s is none of the parcels to merge.", how.into);

  const FabricClass& target = ledger.ParcelsNamed(how.targetClass);
  // Changes the shapes in place, so that the heir still points into parents.
  TrimStrips(ledger, target, &parents);
  const Feature merged = Draft(target, Unite(parents), how.record, {&*heir});
  std::vector<AreaShare> shares;
  std::vector<Gain> gains;
  for (const Feature& parent : parents) {
    shares.push_back({&parent});
    gains.push_back({&merged, &parent});
  }
  // Comes before the overrides, which thus have the last word.
  PutStatedArea(merged, shares, how.areaUnit);
  // They may name another floor or area unit.
  Override(merged, how.overrides);
  if (merged.IsSet(kIsSeed)) FailRequest(E_INVALIDARG, "A merged parcel cannot be a seed.");
  ReplaceParcels(ledger, parents, {merged}, how.record);
  RefuseOverlaps(ledger, gains);
}

void Clip(const Ledger& ledger, const Clipping& how) {
  if (how.option < kKeepInside || how.option > kKeepBoth)
    FailRequest(E_INVALIDARG, "There is no clip option %d.", how.option);
  ledger.CheckRecord(how.record, false);
  const Features others = FindAny(ledger, how.clippers), parents = ledger.FindParcels(how.parents);
  const Shape polygon = FittedTo(parents, ClipperOf(ledger, others, how.polygon));
  Features entered, drafts;
  for (const Feature& parent : parents) {
    if (IsAmong(parent, others)) FailRequest(E_INVALIDARG, "%s cannot clip itself.", parent.Name());
    const Parting parting = Part(parent, polygon);
    if (parting.inside.empty()) continue;
    entered.push_back(parent);
    // Taken from the pieces, so that the shares of one parent add up to 1: pieces of 300 and 700
    // square metres get 0.3 and 0.7 of its stated area.
    const double whole = SquareMetresOf(parting.inside) + SquareMetresOf(parting.outside);
    const auto keep = [&](const Shapes& pieces) {
      for (const Shape& piece : pieces) {
        drafts.push_back(Draft(*parent.of, piece, how.record, {&parent}));
        PutStatedArea(drafts.back(), std::array{AreaShare{&parent, AreaInSquareMetres(piece) / whole}}, how.areaUnit);
      }
    };
    // With kKeepBoth both tests hold and all pieces are kept. Otherwise the pieces of the other
    // side get no draft, though their parent is replaced all the same.
    if (how.option != kKeepOutside) keep(parting.inside);
    if (how.option != kKeepInside) keep(parting.outside);
  }
  if (entered.empty()) FailRequest(E_INVALIDARG, "The clipper enters none of the parcels.");
  ReplaceParcels(ledger, entered, drafts, how.record);
}

void TransferParcel(const Ledger& ledger, const Transfer& how) {
  ledger.CheckRecord(how.record, false);
  const Feature parcel = ledger.FindParcels({how.parcel}).front();
  const Features givers = FindAny(ledger, how.sources), takers = ledger.FindParcels(how.targets);
  if (IsAmong(parcel, givers) || IsAmong(parcel, takers)) {
    FailRequest(E_INVALIDARG, "%s cannot be its own source or target.", parcel.Name());
  }
  const Feature& target = LongestNeighbour(parcel, takers);
  // Common land would count twice in the stated area of the grown parcel.
  if (!PiecesInside(parcel.shape, target.shape).empty()) {
    FailRequest(E_INVALIDARG, "%s lies on its target %s.", parcel.Name(), target.Name());
  }
  const Feature grown = Draft(*target.of, Unite({target, parcel}), how.record, {&target});
  PutStatedArea(grown, std::array{AreaShare{&target}, AreaShare{&parcel}}, how.areaUnit);
  Features parents{target, parcel}, drafts{grown};
  for (const Feature& source : givers) {
    const Parting parting = Part(source, parcel.shape);
    if (parting.inside.empty()) continue;
    parents.push_back(source);
    // A source that lies wholly in the parcel goes without a successor.
    if (parting.outside.empty()) continue;
    drafts.push_back(Draft(*source.of, Gather(parting.outside), how.record, {&source}));
    // The part of the transferred parcel that this source gives up. With 250 of 1000 square metres
    // the share is 0.25, and the source's stated area is reduced by a quarter of that of the
    // parcel.
    const double share = SquareMetresOf(parting.inside) / AreaInSquareMetres(parcel.shape);
    PutStatedArea(drafts.back(), std::array{AreaShare{&source}, AreaShare{&parcel, -share}}, how.areaUnit);
  }
  ReplaceParcels(ledger, parents, drafts, how.record);
  RefuseOverlaps(ledger, {{&grown, &parcel}});
}

}  // namespace kelvo::parcels
