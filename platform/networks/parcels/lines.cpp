#include <algorithm>
#include <numbers>
#include <set>

#include "geometry/areas.h"
#include "geometry/measure.h"
#include "geometry/overlay.h"
#include "geometry/projection.h"
#include "networks/parcel_operations.h"
#include "networks/parcels/boundaries.h"

namespace kelvo::parcels {
namespace {

constexpr int32_t kLabelLeft = 1, kLabelRight = 2;
// In tolerances: clear of a boundary that runs beside the line, and of the chords of an arc.
constexpr double kStepAside = 3;

bool LiesLeftOf(const Shape& line, const Shape& parcel, double tolerance) {
  const std::vector<Shape> shared = SegmentsOf(Gather(StretchesAlong(line, parcel)));
  const Shape& longest =
      shared.empty() ? line : *std::ranges::max_element(shared, {}, [](const Shape& s) { return Length(s); });
  // At its middle an arc runs as its chord does.
  const Vertex before = PointAlong(longest, 0.4, true), behind = PointAlong(longest, 0.6, true);
  const double left = std::atan2(behind.y - before.y, behind.x - before.x) + std::numbers::pi / 2;
  return Contains(parcel, Offset(PointAlong(longest, 0.5, true), left, kStepAside * tolerance));
}

// The distances along the line at which it is cut, rising, from 0 to its length. Beside a corner it is cut at that: the
// short stretch between would go with the wrong parcel.
std::vector<double> CutsOf(const Shape& line, const Shape& cutters, const PlaceIndex& corners, double tolerance) {
  const Shape crossings = Intersect(line, cutters, kPointDimension);
  // A cutter that was clipped to the parcel may end a hair before the line.
  std::vector<Vertex> places = EndsOf(cutters);
  for (size_t i = 0; i < crossings.VertexCount(); ++i) places.push_back(crossings.VertexAt(i));
  std::vector<double> cuts{0};
  std::vector<Position> positions;
  for (const Vertex& place : places) {
    Position at = Locate(line, place);
    for (const size_t corner : corners.Near(place)) {
      const Position beside = Locate(line, corners.Places()[corner]);
      if (beside.distance > tolerance) continue;
      at = beside;
      break;
    }
    positions.push_back(at);
  }
  std::ranges::sort(positions, {}, &Position::along);
  const double length = Length(line);
  for (const Position& at : positions) {
    if (at.distance <= tolerance && at.along - cuts.back() > tolerance && length - at.along > tolerance) {
      cuts.push_back(at.along);
    }
  }
  cuts.push_back(length);
  return cuts;
}

}  // namespace

void SetParcelLineLabelPositions(const Ledger& ledger, const Parcels& named) {
  for (const auto& [polygons, parcels] : ByClass(ledger.FindParcels(named))) {
    const LineSet lines = LinesAround(ledger, *polygons, parcels);
    std::set<const Feature*> done;
    for (const Feature& parcel : parcels) {
      for (const Feature* line : lines.Along(parcel.shape)) {
        if (!done.insert(line).second) continue;
        line->Put(kLabelPosition, LiesLeftOf(line->shape, parcel.shape, ledger.Tolerance()) ? kLabelLeft : kLabelRight);
        line->Store();
      }
    }
  }
}

void SplitLines(const Ledger& ledger, const Parcels& named, const Shape& cutters, const Guid& record) {
  ledger.CheckRecord(record, false);
  const Features lines = LinesOf(ledger, ledger.FindParcels(named));
  PlaceIndex corners(2 * ledger.Tolerance());
  for (const auto& [of, own] : ByClass(lines)) {
    for (const Feature& parcel : ledger.Around(ledger.Partner(*of), BoxesOf(own), IsParcel)) {
      for (size_t i = 0; i < parcel.shape.VertexCount(); ++i) corners.Add(parcel.shape.VertexAt(i));
    }
  }
  Features pieces;
  for (const Feature& line : lines) {
    const std::vector<double> cuts = CutsOf(line.shape, cutters, corners, ledger.Tolerance());
    if (cuts.size() == 2) continue;
    for (size_t i = 1; i < cuts.size(); ++i) {
      pieces.push_back(PieceOf(line, StretchOf(line.shape, cuts[i - 1], cuts[i]), *line.of, record));
      pieces.back().Store();
    }
    Retire(line, record);
  }
  EnsurePoints(ledger, EndsOf(pieces), record);
}

}  // namespace kelvo::parcels
