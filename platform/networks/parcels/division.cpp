#include <algorithm>
#include <array>
#include <cmath>
#include <map>

#include "geometry/areas.h"
#include "geometry/linework.h"
#include "geometry/measure.h"
#include "geometry/overlay.h"
#include "geometry/snapping.h"
#include "networks/parcel_division.h"
#include "networks/parcels/ledger.h"
#include "networks/parcels/sweep.h"

namespace kelvo::parcels {
namespace {

using Stretch = Sweep::Stretch;

constexpr int32_t kMostParts = 1000;
// Of the XY tolerance: what the grid of the overlay may move a vertex.
constexpr double kGridShare = 0.1;

// One polygon under one sweep. Lines and pieces are made in its own reference, whatever plane the sweep measures in:
// only there do they meet the neighbours' boundaries.
class Divider {
 public:
  Divider(const Shape& polygon, const DivideValues& values)
      : m_polygon(polygon),
        m_values(values),
        m_sweep(polygon, values.angle, values.leftSide),
        m_area(m_sweep.AreaBefore(m_sweep.Extent())),
        m_roundingArea(kGridShare * m_sweep.Tolerance() * m_sweep.Perimeter()),
        m_narrowest(kTolerancesOfNarrowestStrip * m_sweep.Tolerance()) {}

  std::optional<Division> Divide() const {
    std::vector<Stretch> lines;
    const bool byWidth = m_values.method == DivideMethod::EqualWidth;
    for (const double mark : byWidth ? Offsets() : Areas()) {
      const std::optional<Stretch> line = byWidth ? LineAt(mark) : FindCutLineByArea(mark);
      if (!line) return std::nullopt;
      lines.push_back(*line);
    }
    if (lines.empty()) return Division();
    std::vector<Shape> pieces = AreApart(lines) ? PiecesBetween(lines) : std::vector<Shape>();
    if (pieces.size() != lines.size() + 1) FailRequest(E_INVALIDARG, "A part would be too narrow for the tolerance.");
    CheckSum(pieces);
    const Shape polyline = PolylineOf(lines);
    CheckBoundaries(pieces, polyline);
    const double rest = m_sweep.AreaOf(pieces.back());
    return Division{polyline, std::move(pieces), rest};
  }

 private:
  // Of the lines between strips.
  std::vector<double> Offsets() const {
    const double width = m_values.size, extent = m_sweep.Extent(), tolerance = m_sweep.Tolerance();
    std::vector<double> offsets;
    for (int32_t strips = 1; strips <= m_values.count && strips * width < extent - m_narrowest; ++strips)
      offsets.push_back(strips * width);
    if (!m_values.distributeRemainder || offsets.empty()) return offsets;
    // A last piece of the full width stands by itself only as one of the strips that were asked for.
    const double narrowest = std::ssize(offsets) < m_values.count ? width - tolerance : width + tolerance;
    if (extent - offsets.back() < narrowest) offsets.pop_back();
    return offsets;
  }

  // What lies before each line. Counted from the start, so that errors do not pile up in the last part.
  std::vector<double> Areas() const {
    const bool isProportional = m_values.method == DivideMethod::ProportionalArea;
    const double part = isProportional ? m_area / m_values.count : m_values.size;
    const double most = isProportional ? m_area : m_sweep.AreaBefore(m_sweep.Extent() - m_narrowest);
    std::vector<double> areas;
    for (int32_t parts = 1; parts <= m_values.count - isProportional && parts * part < most; ++parts)
      areas.push_back(parts * part);
    return areas;
  }

  std::optional<Stretch> LineAt(double offset) const {
    const std::vector<Stretch> stretches = m_sweep.StretchesAt(offset);
    return stretches.size() == 1 ? std::optional(stretches.front()) : std::nullopt;
  }

  // The sweep's answer is checked on the real piece, and corrected for as long as that helps: in degrees the stored
  // line is not the straight one of the plane.
  std::optional<Stretch> FindCutLineByArea(double area) const {
    std::optional<Stretch> best;
    double leastError = std::numeric_limits<double>::infinity();
    for (double aim = area;;) {
      const std::optional<Stretch> line = LineAt(m_sweep.OffsetOfArea(aim));
      const std::vector<Shape> sides = line ? PiecesBetween({&*line, 1}) : std::vector<Shape>();
      if (sides.size() != 2) return std::nullopt;
      const double error = m_sweep.AreaOf(sides.front()) - area;
      if (std::abs(error) <= kGridShare * m_sweep.Tolerance() * line->length) return line;
      if (std::abs(error) >= leastError) break;
      best = line;
      leastError = std::abs(error);
      aim -= error;
    }
    if (best && leastError <= m_sweep.Tolerance() * best->length + m_roundingArea) return best;
    Fail(E_FAIL, "No line cuts off that area within the tolerance.");
  }

  bool AreApart(std::span<const Stretch> lines) const {
    std::vector<double> offsets{0};
    for (const Stretch& line : lines) offsets.push_back(m_sweep.OffsetOf(line.from));
    return std::ranges::adjacent_find(offsets, [&](double a, double b) { return b - a < m_narrowest; }) ==
           offsets.end();
  }

  Shape PolylineOf(std::span<const Stretch> lines) const {
    Shape polyline = m_polygon.EmptyCopy();
    polyline.type = GeometryType::Polyline;
    for (const Stretch& line : lines) {
      polyline.StartPart(PartKind::path);
      polyline.AddVertex(line.from);
      polyline.AddVertex(line.to);
    }
    return polyline;
  }

  // In the order of the sweep. All are cut at once: cut after cut, the rounded corners would drift off the boundary.
  std::vector<Shape> PiecesBetween(std::span<const Stretch> lines) const {
    const Shape cutter = PolylineOf(lines);
    const std::vector<Shape> snapped = SnapTogether(std::array{&m_polygon, &cutter});
    const auto faces = snapped[1].IsEmpty() ? std::nullopt : Cut(snapped[0], snapped[1]);
    if (!faces) return {};
    std::multimap<double, Shape> byOffset;
    for (const std::vector<Shape>* side : {&faces->left, &faces->right}) {
      for (const Shape& face : *side) {
        for (Shape& piece : ThickPieces(face)) {
          const double offset = m_sweep.OffsetOf(InteriorPoint(piece));
          byOffset.emplace(offset, std::move(piece));
        }
      }
    }
    std::vector<Shape> pieces;
    for (auto& [offset, piece] : byOffset) pieces.push_back(std::move(piece));
    return pieces;
  }

  void CheckSum(std::span<const Shape> pieces) const {
    double missing = m_area;
    for (const Shape& piece : pieces) missing -= m_sweep.AreaOf(piece);
    if (std::abs(missing) > m_sweep.Tolerance() * m_sweep.Perimeter() / 2)
      Fail(E_FAIL, "The parts do not add up to the parcel.");
  }

  // Beside an edge that runs a millimetre or two from a line, snapping may pull a piece away from both.
  void CheckBoundaries(std::span<const Shape> pieces, const Shape& lines) const {
    Linework drawn(TolerancesOf(m_polygon.reference).xy);
    drawn.Add(m_polygon);
    drawn.Add(lines);
    if (!std::ranges::all_of(pieces, [&](const Shape& piece) { return drawn.Uncovered(piece).empty(); }))
      FailRequest(E_INVALIDARG, "A dividing line would run too close to the boundary.");
  }

  const Shape& m_polygon;
  const DivideValues& m_values;
  const Sweep m_sweep;
  const double m_area, m_roundingArea, m_narrowest;
};

}  // namespace

std::optional<Division> ComputeDivideLines(const Shape& polygon, const DivideValues& values) {
  if (values.count > kMostParts)
    FailRequest(E_INVALIDARG, "A parcel is divided into at most %d parts at once.", kMostParts);
  const bool hasSize = values.method == DivideMethod::ProportionalArea || values.size > 0;
  if (polygon.type != GeometryType::Polygon || values.count < 1 || !hasSize) return Division();
  Shape valid = polygon;
  Simplify(&valid);
  if (valid.OuterRingCount() > 1) FailRequest(E_INVALIDARG, "A parcel of several separate areas cannot be divided.");
  return valid.IsEmpty() ? Division() : Divider(valid, values).Divide();
}

}  // namespace kelvo::parcels
