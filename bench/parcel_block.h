#pragma once

#include <vector>

#include "geometry/shape.h"

// The land of the figures for topologies and fabrics.
namespace kelvo::bench {

// A square block of about so many parcels. No side runs along an axis, and each has a bend, so that parcels are concave
// and their boxes overlap those of all eight neighbours.
class ParcelBlock {
 public:
  static constexpr int32_t kReference = 25832;

  // A side between two corners.
  struct Side {
    int from, to;
  };

  explicit ParcelBlock(int parcels);

  int Width() const { return m_width; }
  int ParcelCount() const { return m_width * m_width; }
  int CornerCount() const { return (m_width + 1) * (m_width + 1); }
  Vertex Corner(int corner) const;
  std::vector<Side> Sides() const;
  Shape LineOf(const Side& side) const;
  Shape Parcel(int parcel) const;

 private:
  Vertex BendOf(const Side& side) const;

  int m_width;
};

}  // namespace kelvo::bench
