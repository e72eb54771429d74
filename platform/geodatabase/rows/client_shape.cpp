#include "geodatabase/rows/client_shape.h"

#include <cmath>

#include "base/text.h"
#include "geodatabase/cursor.h"
#include "geodatabase/store/store.h"
#include "geodatabase/table.h"
#include "geometry/encoding/cells.h"
#include "geometry/overlay.h"
#include "geometry/projection.h"

namespace kelvo {
namespace {

[[noreturn]] void Unfit(std::string_view text) { Fail(E_INVALID_GEOMETRY, text); }

void CheckKind(const Shape& shape, const Field& column, const RowMapping& how) {
  const GeometryType wanted = column.geometryType == GeometryType::Any ? how.geometryType : column.geometryType;
  const GeometryType given = shape.type == GeometryType::Envelope ? GeometryType::Polygon : shape.type;
  if (given == wanted || (wanted == GeometryType::Any && given != GeometryType::Bag)) return;
  Unfit(Format("The geometry must be of the type %s.", TypeText(wanted)));
}

bool SamePlace(const Vertex& a, const Vertex& b) { return a.x == b.x && a.y == b.y; }

// With heights an upright line has an extent.
bool IsSoundPart(const Shape& shape, size_t part, bool heights) {
  const size_t begin = shape.PartBegin(part), end = shape.parts[part].end;
  if (end < begin + 2 || end > shape.VertexCount()) return false;
  const Vertex first = shape.VertexAt(begin);
  if (shape.type == GeometryType::Polygon && !SamePlace(first, shape.VertexAt(end - 1))) return false;
  for (size_t i = begin + 1; i < end; ++i) {
    const Vertex vertex = shape.VertexAt(i);
    if (!SamePlace(first, vertex) || (heights && std::abs(first.z - vertex.z) > 0)) return true;
  }
  return false;
}

// One coordinate beyond it would fail every PBF answer that holds the row.
bool LiesOnGrid(const Vertex& vertex, const Grid& grid) {
  const double values[] = {vertex.x, vertex.y, vertex.z, vertex.m};
  for (int axis = 0; axis < 4; ++axis) {
    if (std::abs(values[axis]) >= geo::kLargestCell * grid.scale[axis]) return false;
  }
  return !std::isnan(vertex.x) && !std::isnan(vertex.y);
}

void CheckVertices(const Shape& shape, bool needsZ, const RowMapping& how) {
  const Grid grid = GridOf(shape.reference ? shape.reference : how.reference);
  for (size_t i = 0; i < shape.VertexCount(); ++i) {
    const Vertex vertex = shape.VertexAt(i);
    if (!LiesOnGrid(vertex, grid)) Unfit("The geometry has an invalid coordinate.");
    if (needsZ && std::isnan(vertex.z) && std::isnan(how.defaultZ)) Unfit("The geometry needs z values.");
  }
  if (shape.type != GeometryType::Polyline && shape.type != GeometryType::Polygon) return;
  const bool heights = needsZ && shape.type == GeometryType::Polyline;
  for (size_t part = 0; part < shape.PartCount(); ++part) {
    if (!IsSoundPart(shape, part, heights)) Unfit("The geometry has an open ring or a part without extent.");
  }
}

// Empty for a corrupt one, which a client may well replace.
Shape ReplacedShape(IRow* stored) {
  try {
    return stored->GetShape().value_or(Shape());
  } catch (const HResultError& failure) {
    if (failure.code != E_INVALID_GEOMETRY) throw;
    return {};
  }
}

void CheckCurves(const Shape& shape, IRow* stored) {
  if (shape.HasArcs()) Unfit("Geometries with curves are not allowed.");
  if (stored && ReplacedShape(stored).HasArcs()) Unfit("A geometry with curves may not be replaced.");
}

}  // namespace

ShapeColumn ShapeColumn::Of(ITable* table) {
  const TableInfoPtr info = table->Info();
  if (info->shape < 0) return {};
  return {info->fields[info->shape], table->Entry()->optionalZ, table->Entry()->optionalM};
}

void CheckClientShape(const Shape& shape, const ShapeColumn& column, const RowMapping& how, IRow* stored) {
  if (!how.trueCurves) CheckCurves(shape, stored);
  if (shape.IsEmpty()) return;
  CheckKind(shape, column, how);
  // What is optional may be missing, but is not taken from a row that has it.
  Shape replaced;
  if (stored && (column.optionalZ || column.optionalM)) replaced = ReplacedShape(stored);
  const bool needsM = column.optionalM ? replaced.hasM : column.hasM;
  if (needsM && !shape.hasM && !how.insert && !how.allowNoM) Unfit("The geometry needs m values.");
  CheckVertices(shape, column.optionalZ ? replaced.hasZ || shape.hasZ : column.hasZ, how);
}

void FitClientShape(const ShapeColumn& column, const RowMapping& how, Shape* shape) {
  shape->reference = shape->reference ? WithTransformationsOf(how.reference, shape->reference) : how.reference;
  if (shape->IsEmpty()) return;
  if (shape->type == GeometryType::Envelope) *shape = PolygonShape(shape->Bounds());
  const bool staysFlat = column.optionalZ && !shape->hasZ && std::isnan(how.defaultZ);
  shape->SetDimensions(column.hasZ && !staysFlat, column.optionalM ? shape->hasM : column.hasM, how.defaultZ);
  for (size_t z = 2; shape->hasZ && z < shape->ordinates.size(); z += shape->Stride()) {
    if (std::isnan(shape->ordinates[z])) shape->ordinates[z] = how.defaultZ;
  }
  if (shape->type != GeometryType::Polygon) return;
  Simplify(shape);
  if (shape->IsEmpty()) Unfit("The polygon has no area.");
}

}  // namespace kelvo
