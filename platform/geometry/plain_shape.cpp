/*
 * Turns stored bytes into a shape of straight segments, projected on request.
 */
#include "geometry/plain_shape.h"

#include "geometry/detail/structure.h"
#include "geometry/overlay.h"
#include "geometry/stored.h"

namespace kelvo {

void ReadPlainShape(std::string_view stored, const Projector* projector, Shape* shape) {
  shape->Clear();
  if (stored.empty()) return;
  ReadStored(stored, shape->reference, shape);
  if (projector) projector->Apply(shape);
  // Arcs become chords only after projecting, so the chords follow the projected curve.
  if (shape->HasArcs()) Densify(shape, 0, 0);
  if (shape->type == GeometryType::Polygon) geo::OrientRings(shape);
}

}  // namespace kelvo
