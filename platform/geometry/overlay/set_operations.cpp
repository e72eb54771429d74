/*
 * Combines shapes into new ones: union, intersection, difference, the faces that lines enclose and
 * the ground plan of a multipatch. An Operation made from the operands supplies the slack, does
 * the GEOS work and gives shapes back through Result or Restore. Areas are united by GEOS, while
 * points and lines are united by comparing their ordinates as keys. Points met with another shape
 * are judged by distance instead of by overlay.
 */
#include <cmath>
#include <set>

#include "geometry/detail/structure.h"
#include "geometry/measure.h"
#include "geometry/overlay.h"
#include "geometry/overlay/operation.h"

namespace kelvo {
namespace {

using geo::DimensionOf;
using geo::Geom;
using geo::Geos;
using geo::Operation;
using geo::ToGeos;

std::vector<const Shape*> PointersTo(std::span<const Shape> shapes) {
  std::vector<const Shape*> pointers;
  for (const Shape& shape : shapes) pointers.push_back(&shape);
  return pointers;
}

// Reduces an area to its outline, so that two polygons meet in points where their outlines cross
// and polygons can serve as lines in Polygonise.
Shape WithoutArea(const Shape& shape) { return DimensionOf(shape) == kAreaDimension ? Boundary(shape) : shape; }

// GEOS rounds a point to the grid but does not bend a line to meet it, so points are judged by their distance.
Shape PointsBy(const Shape& points, const Shape& other, double slack, bool near) {
  const Geom geometry = ToGeos(other);
  const geo::Prepared prepared = geo::Prepare(geometry);
  Shape chosen = points.EmptyCopy();
  for (size_t i = 0; i < points.VertexCount(); ++i) {
    const Geom point = geo::PointToGeos(points.VertexAt(i));
    // Nothing is near an empty shape: with `near` false every point stays, as a difference with
    // nothing demands.
    const bool isNear =
        !other.IsEmpty() && geo::IsTrue(GEOSPreparedDistanceWithin_r(Geos(), prepared.get(), point.get(), slack));
    if (isNear == near) chosen.AddVertex(points.VertexAt(i));
  }
  return chosen;
}

// The grid can make two neighbouring cells of one crossing.
Shape WithoutTwins(const Shape& points, double reach) {
  Shape single = points.EmptyCopy();
  std::set<std::pair<double, double>> taken;
  for (size_t i = 0; i < points.VertexCount(); ++i) {
    const Vertex point = points.VertexAt(i);
    // Cells are `reach` wide, so two points closer than that lie in the same or adjoining cells.
    // With a reach of 2, x = 1.9 and x = 2.1 fall in columns 0 and 1, and the later one is dropped
    // if their rows are as close.
    const double column = std::floor(point.x / reach), row = std::floor(point.y / reach);
    bool hasTwin = false;
    for (int n = 0; n < 9; ++n) hasTwin = hasTwin || taken.contains({column + n % 3 - 1, row + n / 3 - 1});
    if (hasTwin) continue;
    // Only kept points take a cell. In columns 0, 1 and 2 of one row the second point goes but the
    // third stays, so a chain of near points does not vanish behind its first.
    taken.emplace(column, row);
    single.AddVertex(point);
  }
  return single;
}

Shape Crossings(Operation& operation, const Shape& a, const Shape& b) {
  Shape found{.type = GeometryType::Multipoint};
  if (DimensionOf(a) == kPointDimension) {
    found.AddPart(PointsBy(a, b, operation.Slack(), true));
  } else if (DimensionOf(b) == kPointDimension) {
    found.AddPart(PointsBy(b, a, operation.Slack(), true));
  } else {
    const Geom common = operation.Intersection(ToGeos(a), ToGeos(b));
    found = geo::FromGeos(common.get(), GeometryType::Multipoint);
    // Lines that run along each other share a stretch, not a point, so its first and last vertex
    // stand for it.
    const Shape shared = operation.Result(common, GeometryType::Polyline);
    for (size_t part = 0; part < shared.PartCount(); ++part) {
      found.AddVertex(shared.VertexAt(shared.PartBegin(part)));
      found.AddVertex(shared.VertexAt(shared.parts[part].end - 1));
    }
  }
  return operation.Restore(WithoutTwins(found, 2 * operation.Slack()));
}

// Equal for parts that pass through the same places, in whichever direction.
std::vector<double> KeyOf(Shape part) {
  // Only x and y count: of parts that differ just in z or m, the first one seen is kept.
  part.SetDimensions(false, false);
  const std::vector<double> forward = part.ordinates;
  part.Reverse();
  // The lesser of both directions is the key: 0,0 to 5,5 and 5,5 to 0,0 both give {0, 0, 5, 5}.
  return std::min(forward, part.ordinates);
}

void AddDistinctParts(const Shape& shape, std::set<std::vector<double>>* seen, Shape* joined) {
  const bool points = DimensionOf(shape) == kPointDimension;
  for (size_t i = 0; i < (points ? shape.VertexCount() : shape.PartCount()); ++i) {
    const Shape part = points ? PointShape(shape.VertexAt(i)) : shape.PartAt(i);
    // `seen` outlives the call, so a part is added once across all operands as well as within one.
    if (seen->insert(KeyOf(part)).second) joined->AddPart(part);
  }
}

}  // namespace

Shape Union(std::span<const Shape> shapes) {
  std::vector<const Shape*> operands = PointersTo(shapes);
  // Empty shapes go first, or one of them could set the dimension that the others must share.
  std::erase_if(operands, [](const Shape* shape) { return shape->IsEmpty(); });
  if (operands.empty()) return shapes.empty() ? Shape() : shapes[0].EmptyCopy();
  Operation operation(operands, operands.size());
  const int32_t dimension = DimensionOf(*operands[0]);
  Shape joined = operation.Restore({.type = geo::TypeOfDimension(dimension)});
  std::vector<Geom> polygons;
  std::set<std::vector<double>> seen;
  for (const Shape* shape : operands) {
    if (DimensionOf(*shape) != dimension) Fail(E_INVALIDARG, "Points, lines and areas do not unite.");
    if (dimension == kAreaDimension) {
      polygons.push_back(ToGeos(*shape));
    } else {
      AddDistinctParts(*shape, &seen, &joined);
    }
  }
  return polygons.empty() ? joined : operation.Result(operation.UnionOf(std::move(polygons)), GeometryType::Polygon);
}

Shape Intersect(const Shape& a, const Shape& b, int32_t dimension) {
  if (dimension != kPointDimension && dimension != kLineDimension && dimension != kAreaDimension) {
    Fail(E_INVALIDARG, "The dimension of an intersection is 1, 2 or 4.");
  }
  Operation operation({&a, &b});
  // Points come from outlines alone: an area well inside another gives none, though the two
  // overlap.
  return dimension == kPointDimension
             ? Crossings(operation, WithoutArea(a), WithoutArea(b))
             : operation.Result(operation.Intersection(ToGeos(a), ToGeos(b)), geo::TypeOfDimension(dimension));
}

Shape Difference(const Shape& a, const Shape& b) {
  Operation operation({&a, &b});
  const int32_t dimension = DimensionOf(a);
  return dimension <= kPointDimension
             ? PointsBy(a, b, operation.Slack(), false)
             : operation.Result(operation.Difference(ToGeos(a), ToGeos(b)), geo::TypeOfDimension(dimension));
}

std::vector<Shape> Polygonise(std::span<const Shape> lines) {
  Operation operation(PointersTo(lines), lines.size());
  std::vector<Geom> geometries;
  for (const Shape& line : lines) geometries.push_back(ToGeos(WithoutArea(line)));
  std::vector<Shape> faces = operation.Faces(std::move(geometries));
  for (Shape& face : faces) face = operation.Restore(std::move(face));
  return faces;
}

Shape Footprint(const Shape& multipatch) {
  Operation operation({&multipatch}, 0);
  std::vector<Geom> faces;
  // PolygonEnd leads past the holes of a face to the next outer ring.
  for (size_t ring = 0; ring < multipatch.PartCount(); ring = geo::PolygonEnd(multipatch, ring)) {
    const Shape face = multipatch.PolygonOf(ring);
    // A face without area adds nothing to the plan. The others are mended first, because GEOS can
    // fail to unite invalid polygons.
    if (Area(face) > 0) faces.push_back(geo::Mended(ToGeos(face), false));
  }
  return operation.Result(operation.UnionOf(std::move(faces)), GeometryType::Polygon);
}

}  // namespace kelvo
