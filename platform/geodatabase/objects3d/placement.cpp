// From the bounds of a model and the placement of its feature to the feature's shape.
#include <cmath>
#include <numbers>

#include "geodatabase/objects3d/layout.h"
#include "geodatabase/rows/client_shape.h"
#include "geometry/overlay.h"
#include "geometry/projection.h"

namespace kelvo {

using namespace objects3d;

namespace {

// Without a shape there is no x and no y.
Vector3D MiddleOfBottom(const Shape& shape) {
  // The height is 0 even without a shape, so a row whose own columns give x and y can still be
  // placed.
  if (shape.IsEmpty()) return {kNoOrdinate, kNoOrdinate, 0};
  // Starts as NaN, and fmin takes the other operand when one is NaN. Vertices without a height
  // therefore do not count: NaN, 12 and 9 give 9.
  double bottom = kNoOrdinate;
  for (size_t i = 0; i < shape.VertexCount(); ++i) bottom = std::fmin(bottom, shape.VertexAt(i).z);
  const Vertex middle = shape.Bounds().Center();
  return {middle.x, middle.y, std::isnan(bottom) ? 0 : bottom};
}

// Rodrigues' formula. An axis without length turns nothing.
Vector3D Turned(const Vector3D& point, const Vector3D& axis, double degrees) {
  const double length = std::hypot(axis[0], axis[1], axis[2]);
  if (length == 0) return point;
  const Vector3D unit = {axis[0] / length, axis[1] / length, axis[2] / length};
  const double angle = degrees * std::numbers::pi / 180;
  const double along = unit[0] * point[0] + unit[1] * point[1] + unit[2] * point[2];
  Vector3D turned;
  for (size_t i = 0; i < 3; ++i) {
    const size_t j = (i + 1) % 3, k = (i + 2) % 3;
    // Component i of the cross product of axis and point. The point (1, 0, 0) turned by 90 degrees
    // about (0, 0, 1) becomes (0, 1, 0): counterclockwise, seen from the tip of the axis.
    const double across = unit[j] * point[k] - unit[k] * point[j];
    turned[i] = point[i] * std::cos(angle) + across * std::sin(angle) + unit[i] * along * (1 - std::cos(angle));
  }
  return turned;
}

// In metres from the origin.
Shape PlacedCorners(const Bounds3D& bounds, const Placement& placement) {
  Shape corners{.type = GeometryType::Multipoint, .hasZ = true};
  for (unsigned corner = 0; corner < 8; ++corner) {
    Vector3D point;
    // Bit i of the number chooses high or low on axis i: corner 5, binary 101, has high x, low y
    // and high z. Scaling must come before the turn to work along the model's own axes.
    for (size_t i = 0; i < 3; ++i) point[i] = (corner >> i & 1 ? bounds.high : bounds.low)[i] * placement.scale[i];
    point = Turned(point, placement.axis, placement.angle);
    const Vector3D& shift = placement.translation;
    corners.AddVertex({point[0] + shift[0], point[1] + shift[1], point[2] + shift[2]});
  }
  return corners;
}

void ProjectWhole(Shape* shape, ISpatialReference* to) {
  if (!Project(shape, to)) Fail(E_INVALID_GEOMETRY, "The 3D object has no place on earth.");
}

// Degrees are no lengths, so the way leads over a plane that touches the earth at the origin.
void SetOnGlobe(const Vector3D& origin, ISpatialReference* reference, Shape* corners) {
  Shape centre = PointShape({origin[0], origin[1]}, reference);
  ProjectWhole(&centre, FindReference(kWgs84));
  const Vertex place = centre.VertexAt(0);
  try {
    // This only says what the metres refer to; the numbers change in the projection below.
    corners->reference = LocalReference(place.x, place.y);
  } catch (const HResultError&) {
    Fail(E_INVALID_GEOMETRY, "The origin of the 3D object has no place on earth.");
  }
  ProjectWhole(corners, reference);
}

// Turns offsets in metres into coordinates of `reference`. In a geographic one x and y come from
// SetOnGlobe; elsewhere the offset is divided by the unit, so that 3.048 m become 10 where a unit
// has 0.3048 m. The height is worked out from the metres in both cases.
void SetOnOrigin(const Vector3D& origin, ISpatialReference* reference, Shape* corners) {
  // SetOnGlobe overwrites the corners, but the heights are still needed in metres.
  const Shape inMetres = *corners;
  const bool isGeographic = reference->Kind() == ReferenceKind::Geographic;
  if (isGeographic) SetOnGlobe(origin, reference, corners);
  const double unit = GetMetersPerUnit(reference);
  const double heightUnit = reference->VerticalCode() != 0 ? reference->VerticalUnit().factor : unit;
  for (size_t i = 0; i < inMetres.VertexCount(); ++i) {
    const Vertex offset = inMetres.VertexAt(i);
    Vertex corner =
        isGeographic ? corners->VertexAt(i) : Vertex{origin[0] + offset.x / unit, origin[1] + offset.y / unit};
    corner.z = origin[2] + offset.z / heightUnit;
    corners->PutVertex(i, corner);
  }
  corners->reference = reference;
}

void PutBox(IRow* feature, const Bounds3D& bounds, const Placement& placement) {
  const ComPtr<ITable> table = feature->GetTable();
  RowMapping how;
  how.reference = table->GetSpatialReference();
  how.defaultZ = kNoOrdinate;
  how.allowNoM = true;
  Shape corners = PlacedCorners(bounds, placement);
  SetOnOrigin(placement.origin, how.reference, &corners);

  // Its numbers are a client's, like those of any shape.
  Shape box = BoundingBox(corners);
  const ShapeColumn column = ShapeColumn::Of(table);
  CheckClientShape(box, column, how, nullptr);
  FitClientShape(column, how, nullptr, &box);
  feature->PutShape(box);
}

}  // namespace

// The shape gives only a first origin, and a value in the row's placement columns goes before it.
// The box then replaces the shape.
void Place3DObject(IRow* feature, const Bounds3D& bounds) {
  const Fields& fields = feature->GetFields();
  Placement placement{.origin = MiddleOfBottom(feature->GetShape().value_or(Shape()))};
  ForEachPlacementColumn(placement, [&](const String& name, double& value) {
    const Variant stored = feature->GetValue(fields.Find(name));
    if (!stored.IsNothing()) value = stored.Number();
    // Columns that were null thus show the values that the box is made with; an unknown ordinate
    // stays null.
    feature->PutValue(fields.Find(name), std::isnan(value) ? Variant::Null() : Variant(value));
  });
  const bool hasOrigin = !std::isnan(placement.origin[0]) && !std::isnan(placement.origin[1]);
  // Without x or y the shape stays as it was, while the columns are stored all the same.
  if (hasOrigin) PutBox(feature, bounds, placement);
  feature->Store();
}

// Horizontal coordinates of a geographic reference are angles, so its vertical unit is the one
// that has a length.
double GetMetersPerUnit(ISpatialReference* reference) {
  return (reference->Kind() == ReferenceKind::Geographic ? reference->VerticalUnit() : reference->LinearUnit()).factor;
}

}  // namespace kelvo
