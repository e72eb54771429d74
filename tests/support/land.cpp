/*
 * Places test shapes on a stretch of earth, reads shapes back from tables, cuts polygons into
 * random pieces and lists the errors of a topology as text. Validated runs the validation and
 * hands over to ErrorsOf, which reads one error class for each geometry type through ShapeIn. The
 * cuts draw their angles from the caller's generator, whose state therefore decides the pieces.
 */
#include "support/land.h"

#include <algorithm>

#include "base/text.h"
#include "geometry/geometry.h"
#include "geometry/measure.h"
#include "geometry/overlay.h"
#include "networks/windows.h"

namespace kelvo::test {

// With a slope, heights are switched on before the vertices bring them. On kHillside the vertex
// (10, 0) becomes (500010, 5500000) with the height 101.
Shape Ground::Place(Shape shape) const {
  if (slope != 0) shape.SetDimensions(true, false);
  for (size_t i = 0; i < shape.VertexCount(); ++i) shape.PutVertex(i, At(shape.VertexAt(i).x, shape.VertexAt(i).y));
  shape.reference = Reference(code);
  return shape;
}

Variant AsValue(const Shape& shape) { return MakeGeometry(shape); }

std::vector<Shape> ShapesIn(ITable* table, std::string_view where) {
  std::vector<Shape> shapes;
  ForEachRow(table, {.where = String(where), .orderBy = "object_id"},
             [&](IRow* row) { shapes.push_back(ShapeIn(row)); });
  return shapes;
}

std::vector<Shape> CutUp(const Shape& polygon, size_t count, std::mt19937& random) {
  // Longer than any diagonal, so that both ends of a cutter lie outside: a square of 10 by 10 has
  // a diagonal of about 14.1 and a reach of 40.
  const double reach = 2 * (polygon.Bounds().Width() + polygon.Bounds().Height());
  std::vector<Shape> pieces{polygon};
  while (pieces.size() < count) {
    const auto largest = std::ranges::max_element(pieces, {}, [](const Shape& piece) { return Area(piece); });
    const double angle = std::uniform_real_distribution(0.0, 3.14)(random);
    const Vertex middle = InteriorPoint(*largest);
    Shape cutter = ShapeOf(Line({Offset(middle, angle, -reach), Offset(middle, angle, reach)}));
    const CutPieces cut = Cut(*largest, cutter).value();
    // The cut holds its own shapes by now, and erasing ends the life of `largest`. A piece that is
    // not convex can fall into more than two, so the result may exceed `count`.
    pieces.erase(largest);
    for (const auto& side : {cut.left, cut.right}) pieces.insert(pieces.end(), side.begin(), side.end());
  }
  return pieces;
}

ComPtr<ITopology> TopologyOf(ITable* member) {
  const ComPtr<IControllerDataset> controller = FindController(member, DatasetType::Topology);
  return query<ITopology>(controller);
}

std::vector<String> ErrorsOf(ITopology* topology) {
  std::vector<String> errors;
  for (const GeometryType type : {GeometryType::Point, GeometryType::Polyline, GeometryType::Polygon}) {
    ForEachRow(topology->GetErrorClass(type), {}, [&](IRow* row) {
      const Shape shape = ShapeIn(row);
      const String measure = type == GeometryType::Point
                                 ? Format("at %.3f %.3f", shape.VertexAt(0).x, shape.VertexAt(0).y)
                             : type == GeometryType::Polyline ? Format("length %.3f", Length(shape))
                                                              : Format("area %.3f", Area(shape));
      errors.push_back(Format("%d %d %d %s", ValueIn(row, "RuleKind").Integer(), ValueIn(row, "OriginId").Integer(),
                              ValueIn(row, "DestinationId").Integer(), measure));
    });
  }
  // Sorted as text, not by number: "10 ..." comes before "9 ...".
  std::ranges::sort(errors);
  return errors;
}

std::vector<String> Validated(ITopology* topology) {
  topology->Validate({});
  return ErrorsOf(topology);
}

}  // namespace kelvo::test
