#pragma once

#include <memory>
#include <vector>

#include "geometry/projection.h"

namespace kelvo::parcels {

// A straight line of one direction that moves across a polygon. Its offset is the distance from the side where it
// starts. It moves in a plane: that of the polygon's reference, and for degrees an azimuthal one round the polygon.
// Lengths and areas are in metres and square metres there. Throws HResultError.
class Sweep {
 public:
  // `angle` is counter-clockwise from east; the line starts on the side to the left of that direction, or to the right.
  Sweep(const Shape& polygon, double angle, bool fromLeft);

  // The offset at which it leaves the polygon.
  double Extent() const { return m_extent; }
  // The XY tolerance.
  double Tolerance() const { return m_tolerance; }
  double Perimeter() const;

  // How much of the polygon it has passed.
  double AreaBefore(double offset) const;
  double OffsetOfArea(double area) const;

  // A piece of the line that has the polygon on both its sides.
  struct Stretch {
    Vertex from, to;  // in the polygon's reference and on its boundary, in the direction of the angle
    double length = 0;
  };
  // A corner within the tolerance counts as lying on the line.
  std::vector<Stretch> StretchesAt(double offset) const;

  // For places and polygons in the polygon's reference.
  double OffsetOf(const Vertex& place) const;
  double AreaOf(const Shape& piece) const;

 private:
  struct Corner {
    Vertex place;
    double along = 0, offset = 0;
  };
  using Ring = std::vector<Corner>;

  std::vector<Ring> RingsOf(Shape polygon) const;
  std::vector<Corner> CornersOf(const Shape& shape) const;
  std::vector<Corner> CrossingsAt(double offset, bool touchingCountsAsBefore) const;
  static double AreaBefore(const std::vector<Ring>& rings, double offset);

  ComPtr<ISpatialReference> m_reference;
  std::shared_ptr<const Projector> m_toPlane;  // null where the reference is a plane itself
  Vertex m_origin;
  double m_metresOfUnit = 1, m_tolerance = 0;
  double m_cosine, m_sine, m_side;
  double m_start = 0, m_extent = 0;
  std::vector<Ring> m_rings;
};

}  // namespace kelvo::parcels
