#include "networks/parcels/seeds.h"

#include <algorithm>

#include "geometry/areas.h"
#include "geometry/measure.h"
#include "networks/parcel_operations.h"

namespace kelvo::parcels {
namespace {

constexpr double kTolerancesOfSeed = 100;

std::vector<Shape> PartsOf(const Shape& polygon) {
  std::vector<Shape> parts;
  for (size_t part = 0; part < polygon.PartCount(); ++part) {
    if (Shape piece = polygon.PolygonOf(part); !piece.IsEmpty()) parts.push_back(std::move(piece));
  }
  return parts;
}

}  // namespace

std::vector<Vertex> PlacesIn(const Shape& polygon) {
  std::vector<Vertex> places;
  for (const Shape& part : PartsOf(polygon)) places.push_back(WidePlaceIn(part));
  return places;
}

Shape SeedIn(const Shape& polygon) {
  Shape seed;
  std::vector<Vertex> places;
  for (const Shape& part : PartsOf(polygon)) std::ranges::copy(WidePlacesIn(part), std::back_inserter(places));
  for (const Vertex& inside : places) {
    // With half the room to the boundary even its corners stay clear of it.
    const double half =
        std::min(kTolerancesOfSeed * TolerancesOf(polygon.reference).xy, Locate(polygon, inside).distance) / 2;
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

void ShrinkToSeed(const Ledger& ledger, const Parcels& features) {
  for (Feature& parcel : ledger.FindParcels(features)) {
    parcel.Reshape(SeedIn(parcel.shape));
    parcel.Put(kIsSeed, 1);
    for (const std::string_view column : {kCalculatedArea, kMiscloseRatio, kMiscloseDistance})
      parcel.Put(column, nullptr);
    parcel.Store();
  }
}

}  // namespace kelvo::parcels
