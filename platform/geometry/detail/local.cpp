#include "geometry/detail/local.h"

#include <cmath>

#include "com/error_info.h"
#include "geometry/detail/arcs.h"
#include "geometry/detail/outline.h"
#include "geometry/overlay.h"
#include "geometry/projection.h"

namespace kelvo::geo {
namespace {

constexpr double kLongestEdgeMetres = 1000;

HRESULT ProjectOrRefuse(Shape* shape, ISpatialReference* to) {
  const HRESULT result = Project(shape, to);
  return result == S_FALSE ? Refuse(E_INVALIDARG, "The geometry has no place on the globe.") : result;
}

}  // namespace

HRESULT ToLocal(Shape* shape) {
  ComPtr<ISpatialReference> globe, local;
  RETURN_IF_FAILED(FindReference(kWgs84, 0, globe.Out()));
  Shape centre = PointShape(shape->Bounds().Center(), shape->reference);
  RETURN_IF_FAILED(ProjectOrRefuse(&centre, globe));
  // To a tenth of a degree, so that neighbours share a reference: making one takes milliseconds.
  const auto rounded = [&](size_t axis) { return centre.IsEmpty() ? 0 : std::round(centre.ordinates[axis] * 10) / 10; };
  RETURN_IF_FAILED(LocalReference(rounded(0), rounded(1), local.Out()));
  if (shape->type == GeometryType::Envelope) *shape = PolygonShape(shape->Bounds());
  Densify(shape, kLongestEdgeMetres * UnitsOfMetre(shape->reference), ChordDeviation(shape->reference));
  return ProjectOrRefuse(shape, local);
}

}  // namespace kelvo::geo
