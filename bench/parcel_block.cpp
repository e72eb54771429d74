/*
 * Computes a square grid of shifted corners, and the bent sides and the parcels between them.
 * Nothing is stored but the width: a vertex follows from corner numbers alone, so lines and
 * parcels that meet get exactly equal coordinates.
 */
#include "parcel_block.h"

#include <cmath>

namespace kelvo::bench {

// The nearest square counts: 1000 parcels give a width of 32, and so 1024 parcels.
ParcelBlock::ParcelBlock(int parcels) : m_width(static_cast<int>(std::round(std::sqrt(parcels)))) {}

Vertex ParcelBlock::Corner(int corner) const {
  const int column = corner % (m_width + 1), row = corner / (m_width + 1);
  return {500'000 + 30 * column + 4 * std::sin(1.7 * corner), 5'500'000 + 30 * row + 4 * std::sin(2.9 * corner)};
}

Vertex ParcelBlock::BendOf(const Side& side) const {
  // The sums do not depend on which end comes first. Parcel relies on this, as it walks two of its
  // sides against the direction that Sides gives them.
  const Vertex a = Corner(side.from), b = Corner(side.to);
  return {(a.x + b.x) / 2 + 2, (a.y + b.y) / 2 + 2};
}

std::vector<ParcelBlock::Side> ParcelBlock::Sides() const {
  std::vector<Side> sides;
  for (int corner = 0; corner < CornerCount(); ++corner) {
    // A corner adds the sides to its left and lower neighbours, where it has them, so no side
    // comes twice.
    if (corner % (m_width + 1) > 0) sides.push_back({corner - 1, corner});
    if (corner > m_width) sides.push_back({corner - m_width - 1, corner});
  }
  return sides;
}

Shape ParcelBlock::LineOf(const Side& side) const {
  Shape line{.type = GeometryType::Polyline};
  for (const Vertex& vertex : {Corner(side.from), BendOf(side), Corner(side.to)}) line.AddVertex(vertex);
  return line;
}

Shape ParcelBlock::Parcel(int parcel) const {
  // A row has one corner more than it has parcels. With a width of 3, parcel 4 starts at corner 5
  // and runs through 5, 6, 10, 9 and back to 5.
  const int first = parcel / m_width * (m_width + 1) + parcel % m_width;
  const int corners[] = {first, first + 1, first + m_width + 2, first + m_width + 1, first};
  Shape polygon{.type = GeometryType::Polygon};
  polygon.AddVertex(Corner(first));
  for (int i = 0; i < 4; ++i) {
    polygon.AddVertex(BendOf({corners[i], corners[i + 1]}));
    polygon.AddVertex(Corner(corners[i + 1]));
  }
  return polygon;
}

}  // namespace kelvo::bench
