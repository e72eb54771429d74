#pragma once

#include <vector>

#include "geometry/indexes.h"
#include "geometry/shape.h"

// Lines and boundaries, judged by the XY tolerance: the overlay knows only its grid, a tenth of it, and takes a line
// that runs half a millimetre beside another for a different one. These throw HResultError.
namespace kelvo {

// The segments of many polylines or polygons, which go by the number of their adding.
class Linework {
 public:
  // Where a segment comes nearest to a place.
  struct Touch {
    size_t shape = 0, part = 0;
    size_t segment = 0;   // counted over all parts of the shape
    double fraction = 0;  // of the segment
    double along = 0;     // from the start of the part
    double distance = 0;
    Vertex place;
  };

  explicit Linework(double tolerance) : m_tolerance(tolerance) {}

  void Add(const Shape& shape);

  // One for each segment within the tolerance, in their order.
  std::vector<Touch> Near(const Vertex& place) const;
  // Those that share more than a point with the shape's line or boundary, ascending.
  std::vector<size_t> ShapesAlong(const Shape& shape) const;
  // The connected stretches of the shape's line or boundary that run along these, and the rest: a polyline each.
  // No place of a gap of twice the tolerance is further than that from a line, so it counts as covered.
  std::vector<Shape> Covered(const Shape& shape) const { return Stretches(shape, true, 2 * m_tolerance); }
  std::vector<Shape> Uncovered(const Shape& shape) const { return Stretches(shape, false, 2 * m_tolerance); }
  // As Uncovered, with the short gaps that would keep a loop from closing.
  std::vector<Shape> Gaps(const Shape& shape) const { return Stretches(shape, false, m_tolerance / 2); }

  // Both are for a linework of that one line. The stretches on which it runs along an earlier part of itself.
  std::vector<Shape> Repeats(const Shape& line) const { return Stretches(line, true, 2 * m_tolerance, true); }
  // Where it crosses or touches itself, but neither with an end nor on such a stretch.
  std::vector<Vertex> OwnCrossings(const Shape& line) const;

 private:
  struct Entry {
    Segment segment;
    uint32_t shape, part, number;
    double along;
  };

  std::vector<Shape> Stretches(const Shape& shape, bool covered, double longestGap, bool isOwn = false) const;
  // Whether that place of an entry is near the earlier one other than by following it closely on the line.
  bool ComesBack(const Entry& entry, double fraction, const Entry& earlier) const;
  // How often the line goes through the place without ending there.
  int CountPasses(const Shape& line, const Vertex& place) const;

  double m_tolerance;
  std::vector<double> m_lengths;  // by shape
  std::vector<Entry> m_entries;
  BoxIndex m_index;
};

// The stretches of a's line or boundary that run along b's, and those that do not.
std::vector<Shape> StretchesAlong(const Shape& a, const Shape& b);
std::vector<Shape> StretchesOff(const Shape& a, const Shape& b);
// Where two lines cross or touch, but neither with an end nor on a stretch that they share.
std::vector<Vertex> Crossings(const Shape& a, const Shape& b);

// The start and the end of each part of a polyline; of a closed part only the start.
std::vector<Vertex> EndsOf(const Shape& line);
// The stretch between two distances from its start.
Shape StretchOf(const Shape& line, double from, double to);
// An arc bulges: its extent counts.
Envelope BoxOf(const Segment& segment);
// A polyline for each straight piece or arc.
std::vector<Shape> SegmentsOf(const Shape& line);
// In x and y.
double Distance(const Vertex& a, const Vertex& b);

}  // namespace kelvo
