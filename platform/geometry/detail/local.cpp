/*
 * Picks a reference in metres near the middle of a shape and moves the shape there, refusing
 * through Fail what cannot be projected.
 */
#include "geometry/detail/local.h"

#include <cmath>

#include "geometry/detail/arcs.h"
#include "geometry/detail/outline.h"
#include "geometry/overlay.h"
#include "geometry/projection.h"

namespace kelvo::geo {
namespace {

constexpr double kLongestEdgeMetres = 1000;

void ProjectOrRefuse(Shape* shape, ISpatialReference* to) {
  if (!Project(shape, to)) Fail(E_INVALIDARG, "The geometry has no place on the globe.");
}

}  // namespace

void ToLocal(Shape* shape) {
  Shape centre = PointShape(shape->Bounds().Center(), shape->reference);
  ProjectOrRefuse(&centre, FindReference(kWgs84));
  // To a tenth of a degree, so that neighbours share a reference: making one takes milliseconds.
  const auto rounded = [&](size_t axis) { return centre.IsEmpty() ? 0 : std::round(centre.ordinates[axis] * 10) / 10; };
  const ComPtr<ISpatialReference> local = LocalReference(rounded(0), rounded(1));
  // As a polygon the box has sides that can be split and bent.
  if (shape->type == GeometryType::Envelope) *shape = PolygonShape(shape->Bounds());
  // Split before projecting: only vertices are moved, so a long edge would stay straight where its
  // true course bends.
  Densify(shape, kLongestEdgeMetres * UnitsOfMetre(shape->reference), ChordDeviation(shape->reference));
  ProjectOrRefuse(shape, local);
}

}  // namespace kelvo::geo
