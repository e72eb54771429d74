#pragma once

#define GEOS_USE_ONLY_R_API
#include <geos_c.h>

#include <memory>
#include <vector>

#include "geometry/shape.h"

// GEOS sees x and y only, and chords in place of arcs. When it gives up, these throw HResultError with its words.
namespace kelvo::geo {

inline constexpr char kTooIntricate[] =
    "The geometry is too intricate: it has too many edges that cross or crowd each other.";

// That of the calling thread.
GEOSContextHandle_t Geos();

// A call of GEOS is given up after some seconds. While this lives, all calls of the thread together have that time.
class OneCall {
 public:
  OneCall();
  OneCall(const OneCall&) = delete;
  OneCall& operator=(const OneCall&) = delete;
  ~OneCall();
};

// While this lives, a call has time also for so many vertices, if few of their edges cross: a town has a million.
class Patience {
 public:
  explicit Patience(size_t vertices);
  Patience(const Patience&) = delete;
  Patience& operator=(const Patience&) = delete;
  ~Patience();

 private:
  const double m_before;
};

struct GeosDeleter {
  void operator()(GEOSGeometry* geometry) const { GEOSGeom_destroy_r(Geos(), geometry); }
  void operator()(const GEOSPreparedGeometry* prepared) const { GEOSPreparedGeom_destroy_r(Geos(), prepared); }
};

using Geom = std::unique_ptr<GEOSGeometry, GeosDeleter>;
using Prepared = std::unique_ptr<const GEOSPreparedGeometry, GeosDeleter>;

// For the results of GEOS's functions: a new geometry, and the answer of a predicate.
Geom Own(GEOSGeometry* result);
bool IsTrue(char answer);
Prepared Prepare(const Geom& geometry);

// Short and open rings are padded and closed.
Geom ToGeos(const Shape& shape);
Geom PointToGeos(const Vertex& point);
Geom Collect(int geosType, std::vector<Geom> members);
// The members of the geometry that are of that type (Multipoint, Polyline or Polygon), with oriented rings.
Shape FromGeos(const GEOSGeometry* geometry, GeometryType type);

// Overlapping polygons are dissolved, holes are taken off. With `keepCollapsed` one without area becomes a line.
Geom Mended(Geom geometry, bool keepCollapsed);

}  // namespace kelvo::geo
