#include <cmath>

#include "com/error_info.h"
#include "geometry/detail/coordinate_system.h"
#include "geometry/detail/geos.h"
#include "geometry/detail/local.h"
#include "geometry/detail/structure.h"
#include "geometry/overlay.h"

namespace kelvo {
namespace {

constexpr int kChordsOfQuarter = 32;

// Longitudes come back between -180 and 180: a ring across that line would seem to run round the world instead. One
// that does run round it holds a pole.
HRESULT DivideAtDateLine(Shape* polygon) {
  const double turn = 360 / geo::SystemOf(polygon->reference)->degreesOfUnit;
  if (polygon->reference->Kind() != ReferenceKind::Geographic || polygon->Bounds().Width() < turn / 2) return S_OK;
  Shape unwound = polygon->EmptyCopy();
  for (size_t part = 0; part < polygon->PartCount(); ++part) {
    const size_t begin = polygon->PartBegin(part);
    unwound.StartPart(polygon->parts[part].kind);
    Vertex last = polygon->VertexAt(begin);
    const Vertex first = last;
    for (size_t i = begin; i < polygon->parts[part].end; ++i) {
      const Vertex next = polygon->VertexAt(i);
      last = {next.x + turn * std::round((last.x - next.x) / turn), next.y};
      unwound.AddVertex(last);
    }
    if (last.x == first.x) continue;
    const double pole = std::copysign(turn / 4, last.x - first.x);
    for (const Vertex& vertex : {Vertex{last.x, pole}, Vertex{first.x, pole}, first}) unwound.AddVertex(vertex);
  }
  RETURN_IF_FAILED(Simplify(&unwound));
  Shape pieces[3];
  for (int i = 0; i < 3; ++i) {
    const double shift = (i - 1) * turn;
    const Shape world = PolygonShape({shift - turn / 2, -turn / 4, shift + turn / 2, turn / 4});
    RETURN_IF_FAILED(Intersect(unwound, world, kAreaDimension, &pieces[i]));
    pieces[i].Move(-shift, 0);
  }
  return Union(pieces, polygon);
}

}  // namespace

HRESULT Buffer(const Shape& shape, double metres, Shape* out) {
  if (!out) return E_POINTER;
  // Half the equator: nothing on the globe is farther away.
  if (!(std::abs(metres) <= 2.1e7)) return Refuse(E_INVALIDARG, "The distance of the buffer is out of range.");
  return Guarded([&] {
    if (const char* flaw = geo::FindLayoutFlaw(shape)) return Refuse(E_INVALIDARG, flaw);
    const bool onGlobe = IsUsable(shape.reference) && !shape.IsEmpty();
    Shape local = shape;
    if (onGlobe) RETURN_IF_FAILED(geo::ToLocal(&local));
    const geo::Geom area = geo::Own(GEOSBuffer_r(geo::Geos(), geo::ToGeos(local).get(), metres, kChordsOfQuarter));
    Shape buffer = geo::FromGeos(area.get(), GeometryType::Polygon);
    buffer.reference = local.reference;
    if (onGlobe) RETURN_IF_FAILED(geo::ProjectFinely(&buffer, shape.reference));
    if (onGlobe) RETURN_IF_FAILED(DivideAtDateLine(&buffer));
    *out = std::move(buffer);
    return S_OK;
  });
}

}  // namespace kelvo
