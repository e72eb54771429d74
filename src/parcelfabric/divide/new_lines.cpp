/*
 * Turns dividing lines into stored line rows of the parent's parcel type, with points at their
 * ends. The lines are cut to the parent polygon, turned to a common direction and stored; the
 * points follow, made only where no current one is within tolerance. Parcel and lines are first
 * projected to the reference of the points class, so that they can be compared.
 */
#include "parcelfabric/divide/new_lines.h"

#include <algorithm>
#include <array>
#include <cmath>

#include "geometry/indexes.h"
#include "geometry/linework.h"
#include "geometry/measure.h"
#include "geometry/overlay.h"
#include "geometry/snapping.h"
#include "networks/windows.h"
#include "parcelfabric/divide/rows.h"

namespace orvane::parcelfabric {
namespace {

using namespace parcelColumns;

// Null for a row that is no parcel of the fabric, and for a type without lines.
ComPtr<IFeatureClass> LineClassOf(IParcelFabric* fabric, IRow* parcel) {
  std::vector<ParcelType> types;
  CheckRead<IParcelFabric>(fabric->GetParcelTypes(&types));
  const ComPtr<ITable> table = TableOf(parcel);
  for (const ParcelType& type : types) {
    if (type.polygons && type.polygons->IsSame(table)) return type.lines;
  }
  return nullptr;
}

// Snapped first: a line that ends a hair outside a slanting boundary would else lose far more than that hair.
std::vector<Shape> PiecesIn(const Shape& parcel, const Shape& lines) {
  const std::vector<Shape> snapped = SnapTogether(std::array{&parcel, &lines});
  std::vector<Shape> pieces;
  // One line at a time, so the pieces keep the order of the lines. A line that leaves the parcel
  // and enters it again gives several pieces, one that misses it none.
  for (size_t line = 0; line < snapped[1].PartCount(); ++line) {
    Shape inside;
    ThrowIfFailed(Intersect(snapped[1].PartAt(line), snapped[0], kLineDimension, &inside));
    for (size_t part = 0; part < inside.PartCount(); ++part) pieces.push_back(inside.PartAt(part));
  }
  return pieces;
}

HRESULT AddMissingPoints(ITable* points, std::span<const Shape> lines, const Guid& record) {
  const ComPtr<ISpatialReference> reference = ReferenceOf(points);
  const Tolerances& tolerance = TolerancesOf(reference);
  Envelope window;
  for (const Shape& line : lines) window.Union(line.Bounds());
  PlaceIndex taken(tolerance.xy);
  // One read serves all the ends. The box is widened by the tolerance, else a point just outside
  // it would be missed and doubled.
  for (const ComPtr<IRow>& point : ReadRows(points, InBox(Widened(window, tolerance.xy)))) {
    if (ValueIn(point, kRetiredByRecord).IsNothing()) taken.Add(ShapeIn(point).VertexAt(0));
  }
  for (const Shape& line : lines) {
    for (const Vertex& end : EndsOf(line)) {
      // Where either has no height, the place alone decides.
      const auto isAboveOrBelow = [&](size_t i) { return std::abs(taken.Places()[i].z - end.z) >= tolerance.z; };
      // With no point near, all_of is true and a point is made. At a tolerance of 0.001, a point
      // at height 10 leaves room for an end at 12. A height of NaN makes the comparison false, so
      // the place counts as taken.
      if (!std::ranges::all_of(taken.Near(end), isAboveOrBelow)) continue;
      const ComPtr<IRow> point = NewFeature(points, PointShape(end, reference), record, nullptr);
      RETURN_IF_FAILED(point->Store());
      // Lines that share an end thus get one point between them.
      taken.Add(ShapeIn(point).VertexAt(0));
    }
  }
  return S_OK;
}

}  // namespace

HRESULT AddParcelLinesAndPoints(const Shape& lines, IParcelFabric* fabric, const Guid& record, IRow* parent,
                                double direction, double referenceAngle) {
  if (lines.type != GeometryType::Polyline) return Refuse(E_INVALIDARG, "The lines of a parcel are a polyline.");
  const ComPtr<IFeatureClass> lineClass = LineClassOf(fabric, parent);
  const Shape parcel = ShapeIn(parent);
  if (record == kNullGuid || !lineClass || parcel.IsEmpty()) return S_OK;
  ComPtr<ITable> points;
  RETURN_IF_FAILED(fabric->Prepare());
  RETURN_IF_FAILED(fabric->GetClass(ClassRole::ParcelPoints, points.Out()));
  const ComPtr<ISpatialReference> reference = ReferenceOf(points);

  std::vector<Shape> pieces = PiecesIn(Projected(parcel, reference), Projected(lines, reference));
  for (Shape& piece : pieces) {
    // A piece more than a quarter turn off is reversed: angle pi against reference 0 has the
    // cosine -1. A NaN reference compares false and leaves the piece as it is.
    if (std::cos(Angle(piece) - referenceAngle) < 0) piece.Reverse();
    const ComPtr<IRow> line = NewFeature(lineClass, piece, record, parent);
    if (!std::isnan(direction)) PutInto(line, kDirection, direction);
    RETURN_IF_FAILED(line->Store());
  }
  return pieces.empty() ? S_OK : AddMissingPoints(points, pieces, record);
}

}  // namespace orvane::parcelfabric
