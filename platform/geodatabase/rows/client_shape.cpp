/*
 * Decides whether a shape sent by a client may be stored and brings it into the form its class
 * keeps. CheckClientShape only judges and fails with E_INVALID_GEOMETRY; FitClientShape changes
 * the shape: reference, dimensions, missing heights, place in the world, valid rings. Both look at
 * the stored row, because a shape that comes back as it was served is spared some of the rules.
 * ShapeColumn carries what they need to know of the class, with a projector to degrees that is
 * made on first use.
 */
#include "geodatabase/rows/client_shape.h"

#include <cmath>

#include "base/text.h"
#include "geodatabase/cursor.h"
#include "geodatabase/store/store.h"
#include "geodatabase/table.h"
#include "geometry/encoding/cells.h"
#include "geometry/overlay.h"
#include "geometry/projection.h"
#include "geometry/world.h"

namespace kelvo {
namespace {

[[noreturn]] void Unfit(std::string_view text) { Fail(E_INVALID_GEOMETRY, text); }

// The column's type decides, and the mapping's only where the column takes any. An envelope counts
// as a polygon, since FitClientShape makes one of it. If neither names a type, all but a Bag pass.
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
  // The part's end is tested against the vertex count before any vertex is read through it.
  if (end < begin + 2 || end > shape.VertexCount()) return false;
  const Vertex first = shape.VertexAt(begin);
  if (shape.type == GeometryType::Polygon && !SamePlace(first, shape.VertexAt(end - 1))) return false;
  for (size_t i = begin + 1; i < end; ++i) {
    const Vertex vertex = shape.VertexAt(i);
    // One vertex away from the first is enough. A line from (1, 1, 0) to (1, 1, 5) passes only
    // with heights; a missing height is NaN, whose comparison is false, and gives no extent. A
    // ring that runs to a point and straight back passes too, and is left to Simplify in
    // FitClientShape.
    if (!SamePlace(first, vertex) || (heights && std::abs(first.z - vertex.z) > 0)) return true;
  }
  return false;
}

// One coordinate beyond it would fail every PBF answer that holds the row.
bool LiesOnGrid(const Vertex& vertex, const Grid& grid) {
  const double values[] = {vertex.x, vertex.y, vertex.z, vertex.m};
  for (int axis = 0; axis < 4; ++axis) {
    // NaN fails this comparison and so gets through, as z and m may be missing. For x and y the
    // return below refuses it.
    if (std::abs(values[axis]) >= geo::kLargestCell * grid.scale[axis]) return false;
  }
  return !std::isnan(vertex.x) && !std::isnan(vertex.y);
}

// Empty for a corrupt one, which a client may well replace.
Shape ReplacedShape(IRow* stored) {
  try {
    return stored->GetShape().value_or(Shape());
  } catch (const HResultError& failure) {
    // Only a corrupt shape counts as empty; other failures of the read go on to the caller.
    if (failure.code != E_INVALID_GEOMETRY) throw;
    return {};
  }
}

// Whether a client sends back what it was served. An old fault must not hinder other edits of the row.
bool IsAsStored(const Shape& shape, IRow* stored) {
  if (!stored) return false;
  const Shape own = ReplacedShape(stored);
  if (own.VertexCount() != shape.VertexCount()) return false;
  const double tolerance = TolerancesOf(own.reference).xy;
  for (size_t i = 0; i < own.VertexCount(); ++i) {
    const Vertex before = own.VertexAt(i), after = shape.VertexAt(i);
    // Compares x and y in the order of the vertices. The test is negated so that a NaN distance
    // counts as a difference.
    if (!(std::hypot(after.x - before.x, after.y - before.y) <= tolerance)) return false;
  }
  return true;
}

// Wide maps show the world twice, but not more often.
bool HasPlace(const Vertex& vertex, const WorldSpan& world) {
  const double turn = world.Width();
  // With a world from -180 to 180, x may run from -540 to 540. North and south get only a sliver
  // for rounding. A reference without a width sets no limit here.
  return !(turn > 0) || !(vertex.x < world.west - turn || vertex.x > world.east + turn ||
                          vertex.y < world.south - turn * 1e-9 || vertex.y > world.north + turn * 1e-9);
}

// What no map could show.
bool LiesOnEarth(const Shape& shape, ISpatialReference* reference, const ShapeColumn& column) {
  // What comes from another reference finds its place or is refused when it is stored.
  if (!SameReference(reference, column.table->Entry()->reference)) return true;
  const Projector* const toDegrees = column.ToDegrees();
  // Without a way to degrees nothing can be said against the shape, so it passes.
  if (!toDegrees) return true;
  // The corners of its box save a large shape the way of each vertex.
  Shape places = shape.VertexCount() > 5 ? PolygonShape(shape.Bounds()) : shape;
  // Bare points are enough for this test, and they have no arcs.
  places.type = GeometryType::Multipoint;
  places.arcs.clear();
  if (toDegrees->Apply(&places)) return true;
  // Rounding puts vertices on the side of a world map beside it, which a whole line or area bears.
  places = shape;
  return toDegrees->Apply(&places);
}

[[noreturn]] void RefusePlace(ISpatialReference* reference) {
  Unfit(Format("The geometry lies beyond the ends of the earth. Are these %s? Then name their 'spatialReference'.",
               reference->Kind() == ReferenceKind::Geographic ? "metres" : "coordinates of another map"));
}

void CheckVertices(const Shape& shape, const ShapeColumn& column, bool needsZ, const RowMapping& how, IRow* stored) {
  ISpatialReference* const reference = shape.reference ? shape.reference : how.reference;
  // The grid and the world are those of the shape's own reference, or of the mapping's if it names
  // none, because the coordinates have not been projected yet.
  const Grid grid = GridOf(reference);
  const WorldSpan world = WorldSpanOf(reference);
  bool hasPlace = true;
  for (size_t i = 0; i < shape.VertexCount(); ++i) {
    const Vertex vertex = shape.VertexAt(i);
    if (!LiesOnGrid(vertex, grid)) Unfit("The geometry has an invalid coordinate.");
    // A bad place is only noted here, since an unchanged shape is forgiven below. A coordinate off
    // the grid is never forgiven.
    hasPlace = hasPlace && HasPlace(vertex, world);
    // A NaN default means that there is none. With a default the missing height passes, and
    // FitClientShape fills it in.
    if (needsZ && std::isnan(vertex.z) && std::isnan(how.defaultZ)) {
      Unfit(
          "The geometry needs z values, as returnZ=true gives them. See enableZDefaults among the service's "
          "properties.");
    }
  }
  // The projection is tried only if each vertex has passed the simpler test, and the stored shape
  // is read only when a place has failed.
  hasPlace = hasPlace && LiesOnEarth(shape, reference, column);
  if (!hasPlace && !IsAsStored(shape, stored)) RefusePlace(reference);
  if (shape.type != GeometryType::Polyline && shape.type != GeometryType::Polygon) return;
  const bool heights = needsZ && shape.type == GeometryType::Polyline;
  for (size_t part = 0; part < shape.PartCount(); ++part) {
    if (!IsSoundPart(shape, part, heights)) Unfit("The geometry has an open ring or a part without extent.");
  }
}

// Longitudes may also count from 0 to 360.
bool CountsFromZero(ITable* table) {
  // With a turn of 360, an extent from 0 to 359 counts from zero. One from 10 to 170 does not: it
  // stays within the eastern half and fits either way of counting.
  const Envelope extent = table->EstimateExtent();
  const double turn = WorldSpanOf(extent.reference).Width();
  return extent.xMin >= 0 && extent.xMax > turn / 2 && extent.xMax <= turn;
}

// Points go a turn back, what has edges is cut. A layer whose map does not repeat gets the shape whole.
void BringIntoWorld(const ShapeColumn& column, IRow* stored, Shape* shape) {
  const WorldSpan world = WorldSpanOf(shape->reference);
  const Envelope box = shape->Bounds();
  if (!(world.Width() > 0) || (box.xMin >= world.west && box.xMax <= world.east)) return;
  if (!(WorldSpanOf(column.table->Entry()->reference).Width() > 0)) return;
  // Comes after the tests of the box and the references, since it reads the stored shape and the
  // table's extent. An unchanged shape stays where it was.
  if (IsAsStored(*shape, stored) || CountsFromZero(column.table)) return;
  WrapAroundWorld(shape);
  if (shape->type != GeometryType::Point && shape->type != GeometryType::Multipoint) return;
  for (size_t i = 0; i < shape->VertexCount(); ++i) {
    Vertex place = shape->VertexAt(i);
    // A point at 190 goes to -170. One turn is enough, as HasPlace allows a changed shape no more
    // than that beyond either end. The vertex is written back whole, with its z and m.
    if (place.x < world.west) place.x += world.Width();
    if (place.x > world.east) place.x -= world.Width();
    shape->PutVertex(i, place);
  }
}

void CheckCurves(const Shape& shape, IRow* stored) {
  constexpr char kWayOut[] = "See allowTrueCurvesUpdates among the service's properties.";
  if (shape.HasArcs()) Unfit(Format("Geometries with curves are not allowed in updates. %s", kWayOut));
  // Even a straight shape is refused here, as it would wipe out the stored curves. A corrupt
  // stored shape reads as empty, has no arcs and may be replaced.
  if (stored && ReplacedShape(stored).HasArcs()) {
    Unfit(Format("A geometry with curves may not be replaced. %s", kWayOut));
  }
}

}  // namespace

ShapeColumn ShapeColumn::Of(ITable* table) {
  const TableInfoPtr info = table->Info();
  ShapeColumn column;
  // A class without a shape gives a column whose table is null. ToDegrees and the checks use that
  // table, so the mapper asks for a shape field before it calls them.
  if (info->shape < 0) return column;
  column.Field::operator=(info->fields[info->shape]);
  column.optionalZ = table->Entry()->optionalZ;
  column.optionalM = table->Entry()->optionalM;
  column.table = table;
  return column;
}

const Projector* ShapeColumn::ToDegrees() const {
  // The outer optional tells whether the projector was sought, the inner pointer whether there is
  // one. It is set to null before the search, so a reference without a way to degrees is not tried
  // again for each shape. The column owns what is returned.
  if (m_toDegrees) return m_toDegrees->get();
  m_toDegrees.emplace();
  ISpatialReference* const own = table->Entry()->reference;
  if (!IsUsable(own) || own->Kind() != ReferenceKind::Projected || WorldSpanOf(own).Width() > 0) return nullptr;
  try {
    m_toDegrees = Projector::Create(own, FindReference(kWgs84));
  } catch (const HResultError&) {
    // Another planet, or a plan that lies nowhere.
  }
  return m_toDegrees->get();
}

void CheckClientShape(const Shape& shape, const ShapeColumn& column, const RowMapping& how, IRow* stored) {
  // Stands before the test for an empty shape, so that an empty one cannot replace curves either.
  if (!how.trueCurves) CheckCurves(shape, stored);
  if (shape.IsEmpty()) return;
  CheckKind(shape, column, how);
  // What is optional may be missing, but is not taken from a row that has it.
  Shape replaced;
  if (stored && (column.optionalZ || column.optionalM)) replaced = ReplacedShape(stored);
  // Where measures are optional, the replaced row decides: if it has them, an update must bring
  // them, unless the mapping allows their lack. Inserts are not held to this.
  const bool needsM = column.optionalM ? replaced.hasM : column.hasM;
  if (needsM && !shape.hasM && !how.insert && !how.allowNoM) {
    Unfit(
        "The geometry needs m values, as returnM=true gives them. See allowUpdateWithoutMValues among the "
        "service's properties.");
  }
  // With optional heights, either shape can call for them: the stored one because its heights
  // would be lost, the new one because it must then have them at each vertex or get the default.
  CheckVertices(shape, column, column.optionalZ ? replaced.hasZ || shape.hasZ : column.hasZ, how, stored);
}

void FitClientShape(const ShapeColumn& column, const RowMapping& how, IRow* stored, Shape* shape) {
  // Comes first, because finding the shape's place in the world below depends on its reference.
  shape->reference = shape->reference ? WithTransformationsOf(how.reference, shape->reference) : how.reference;
  if (shape->IsEmpty()) return;
  if (shape->type == GeometryType::Envelope) *shape = PolygonShape(shape->Bounds());
  // Without heights and without a default there is nothing to fill in, so the shape stays flat
  // where the class permits it.
  const bool staysFlat = column.optionalZ && !shape->hasZ && std::isnan(how.defaultZ);
  shape->SetDimensions(column.hasZ && !staysFlat, column.optionalM ? shape->hasM : column.hasM, how.defaultZ);
  // Heights stand third among a vertex's ordinates. With x, y, z and m the stride is 4, and they
  // are found at 2, 6, 10 and so on.
  for (size_t z = 2; shape->hasZ && z < shape->ordinates.size(); z += shape->Stride()) {
    if (std::isnan(shape->ordinates[z])) shape->ordinates[z] = how.defaultZ;
  }
  BringIntoWorld(column, stored, shape);
  if (shape->type != GeometryType::Polygon) return;
  // Runs after the cut at the world's edge, so the polygon is made valid in its final place. A
  // closed ring that encloses nothing can vanish here, hence the test that follows.
  Simplify(shape);
  if (shape->IsEmpty()) Unfit("The polygon has no area.");
}

}  // namespace kelvo
