/*
 * Builds seeds, small squares well inside a polygon, and shrinks stored parcels to them.
 * ShrinkToSeed takes the parcels class by class and first completes lines that their own floor
 * lacks, since the lines must still enclose the place when the shape is gone. Then it looks for
 * neighbours whose tips reach into a parcel, divides it along these tips as a rebuild would, and
 * puts squares into each part. A parcel without such tips is divided into its own parts.
 */
#include "networks/parcels/seeds.h"

#include <algorithm>

#include "base/deadline.h"
#include "geometry/areas.h"
#include "geometry/indexes.h"
#include "geometry/linework.h"
#include "geometry/measure.h"
#include "networks/parcel_operations.h"
#include "networks/parcels/boundaries.h"

namespace kelvo::parcels {
namespace {

// The side of a square at most, in tolerances: 0.1 for a tolerance of 0.001.
constexpr double kTolerancesOfSeed = 100;

std::vector<Shape> PartsOf(const Shape& polygon) {
  std::vector<Shape> parts;
  for (size_t part = 0; part < polygon.PartCount(); ++part) {
    if (Shape piece = polygon.PolygonOf(part); !piece.IsEmpty()) parts.push_back(std::move(piece));
  }
  return parts;
}

// Where the tip of a neighbour reaches into the parcel, too thin to take land from it.
std::vector<Shape> TipsIn(const Shape& polygon, const std::vector<const Shape*>& neighbours) {
  Linework own(TolerancesOf(polygon.reference).xy);
  own.Add(polygon);
  const auto isInside = InsideOf(polygon);
  std::vector<Shape> tips;
  for (const Shape* neighbour : neighbours) {
    std::vector<Shape> inside;
    for (const Shape& stretch : own.Uncovered(*neighbour)) {
      std::ranges::copy_if(SegmentsOf(stretch), std::back_inserter(inside),
                           [&](const Shape& segment) { return isInside(PointAlong(segment, 0.5, true)); });
    }
    // A neighbour with a real piece inside overlaps the parcel, and is no mere tip.
    if (inside.empty() || !PiecesInside(*neighbour, polygon).empty()) continue;
    std::ranges::move(inside, std::back_inserter(tips));
  }
  return tips;
}

// The parts into which the lines divide it when it is built again.
std::vector<Shape> PartsBetween(const Shape& polygon, const std::vector<Shape>& tips) {
  if (tips.empty()) return PartsOf(polygon);
  std::vector<const Shape*> lines{&polygon};
  for (const Shape& tip : tips) lines.push_back(&tip);
  std::vector<Shape> parts = LoopsOf(lines);
  // The loops may also enclose land outside the polygon, such as a hole. One wide place in each
  // tells.
  std::erase_if(parts, [&](const Shape& part) { return !Contains(polygon, WidePlaceIn(part)); });
  return parts;
}

Shape SeedIn(const Shape& polygon, const std::vector<Shape>& parts) {
  Shape seed;
  std::vector<Vertex> places;
  for (const Shape& part : parts) std::ranges::copy(WidePlacesIn(part), std::back_inserter(places));
  for (const Vertex& inside : places) {
    // With half the room to the boundary even its corners stay clear of it.
    const double half =
        std::min(kTolerancesOfSeed * TolerancesOf(polygon.reference).xy, Locate(polygon, inside).distance) / 2;
    // At 0.04 from the boundary half is 0.02 at most, and a corner lies 0.028 from the middle,
    // still short of the boundary.
    const Shape square =
        PolygonShape({inside.x - half, inside.y - half, inside.x + half, inside.y + half, polygon.reference});
    if (seed.IsEmpty()) {
      seed = square;
    } else {
      seed.AddPart(square);
    }
  }
  return WithHeights(std::move(seed), polygon);
}

}  // namespace

std::vector<Vertex> PlacesIn(const Shape& polygon) {
  std::vector<Vertex> places;
  for (const Shape& part : PartsOf(polygon)) places.push_back(WidePlaceIn(part));
  return places;
}

Shape SeedIn(const Shape& polygon) { return SeedIn(polygon, PartsOf(polygon)); }

void ShrinkToSeed(const Ledger& ledger, const Parcels& features) {
  for (auto& [polygons, parcels] : ByClass(ledger.FindParcels(features))) {
    // Between lines of other floors alone, a seed may find a smaller loop than its parcel was.
    // A side without any line was laid open by somebody, and stays so.
    const LineSet lines = LinesAround(ledger, *polygons, parcels);
    Features sharing = parcels;
    // What remains are parcels that lines close, but in part only lines of other floors.
    // EnsureLines gives them their own, with those as models.
    std::erase_if(sharing, [&](const Feature& parcel) {
      return lines.Gaps(parcel.shape, FloorOf(parcel)).empty() || !lines.Close(parcel.shape);
    });
    if (!sharing.empty()) EnsureLines(ledger, *polygons, sharing, lines.Along(sharing), kNullGuid);
    // Read before any parcel of the class shrinks, so that tips are sought among the full shapes
    // even where neighbours are shrunk together.
    const Features around = ledger.Around(polygons, BoxesOf(parcels), IsParcel);
    BoxIndex index;
    for (const Feature& neighbour : around) index.Add(neighbour.shape.Bounds());
    for (Feature& parcel : parcels) {
      CheckDeadline();
      std::vector<const Shape*> neighbours;
      for (const size_t i : index.Meeting(parcel.shape.Bounds(), 0)) {
        if (!around[i].Is(parcel)) neighbours.push_back(&around[i].shape);
      }
      parcel.Reshape(SeedIn(parcel.shape, PartsBetween(parcel.shape, TipsIn(parcel.shape, neighbours))));
      parcel.Put(kIsSeed, 1);
      // These values describe the shape that has just been given up.
      for (const std::string_view column : {kCalculatedArea, kMiscloseRatio, kMiscloseDistance})
        parcel.Put(column, nullptr);
      parcel.Store();
    }
  }
}

}  // namespace kelvo::parcels
