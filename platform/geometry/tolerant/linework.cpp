/*
 * Tells where lines run along, touch and cross each other within a tolerance. Linework::Add cuts
 * shapes into segments whose entries and boxes share one numbering; questions ask the box index
 * first and then compare segment with segment. Stretches splits segments into covered and
 * uncovered pieces, joins these into runs, lets the short ones go and draws the rest as lines. The
 * functions for crossings take the points of an intersection and drop those that belong to shared
 * stretches or to line ends.
 */
#include "geometry/linework.h"

#include <algorithm>
#include <map>

#include "geometry/detail/arcs.h"
#include "geometry/detail/structure.h"
#include "geometry/measure.h"
#include "geometry/overlay.h"

namespace kelvo {
namespace {

using geo::DistanceTo;
using geo::PointOn;

// Of a segment, as fractions.
struct Span {
  double from, to;
};

// A span of one of a part's segments.
struct Piece {
  size_t segment;
  Span span;
  double length;
  bool covered;
};
using Run = std::span<Piece>;

Shape EmptyLine(const Shape& like) {
  Shape line = like.EmptyCopy();
  line.type = GeometryType::Polyline;
  return line;
}

// Its start is the line's last vertex.
void AddSpan(const Segment& segment, const Span& span, Shape* line) {
  if (segment.kind != kArcSegment) return line->AddVertex(PointOn(segment, span.to));
  line->AddArc(PointOn(segment, (span.from + span.to) / 2), PointOn(segment, span.to));
}

// Two segments begin and cease to run together only where one of them ends.
void AddSharedSpans(const Segment& segment, const Segment& other, double tolerance, std::vector<Span>* spans) {
  const auto isNear = [&](double fraction) { return DistanceTo(other, PointOn(segment, fraction)) <= tolerance; };
  double stops[4];
  size_t count = 0;
  for (const double end : {0.0, 1.0}) {
    if (isNear(end)) stops[count++] = end;
  }
  for (const Vertex* end : {&other.from, &other.to}) {
    const double fraction = geo::NearestFraction(segment, *end);
    if (Distance(PointOn(segment, fraction), *end) <= tolerance) stops[count++] = fraction;
  }
  std::ranges::stable_sort(stops, stops + count);
  // Between two straight segments the distance cannot rise above its values at both stops, so the
  // stops suffice. An arc can bulge away in between, so three inner points are tested too.
  const bool bends = segment.kind == kArcSegment || other.kind == kArcSegment;
  for (size_t i = 1; i < count; ++i) {
    const double from = stops[i - 1], quarter = (stops[i] - from) / 4;
    if (quarter > 0 &&
        (!bends || (isNear(from + quarter) && isNear(from + 2 * quarter) && isNear(from + 3 * quarter)))) {
      spans->push_back({from, stops[i]});
    }
  }
}

// The whole segment, piece by piece.
void AddPieces(size_t segment, double length, std::vector<Span> covered, std::vector<Piece>* pieces) {
  // Spans from different segments may overlap; sorted by start, each adds only what lies beyond
  // `reached`. Spans 0.2 to 0.5 and 0.4 to 0.7 leave pieces ending at 0.2, 0.5, 0.7 and 1, of
  // which the middle two are covered.
  std::ranges::sort(covered, {}, &Span::from);
  double reached = 0;
  const auto reach = [&](double to, bool isCovered) {
    if (to <= reached) return;
    pieces->push_back({segment, {reached, to}, (to - reached) * length, isCovered});
    reached = to;
  };
  for (const Span& span : covered) {
    reach(span.from, false);
    reach(span.to, true);
  }
  reach(1, false);
}

// A closed part is first turned so that no run goes over its start.
std::vector<Run> RunsOf(std::vector<Piece>& pieces, bool isClosed) {
  const auto differ = [](const Piece& a, const Piece& b) { return a.covered != b.covered; };
  if (isClosed && !pieces.empty() && !differ(pieces.front(), pieces.back())) {
    // Turns the pieces to begin just after the first change of kind. Covered flags 1 1 0 0 1
    // become 0 0 1 1 1, two runs instead of three. Without a change there is one run and nothing
    // to turn.
    const auto last = std::ranges::adjacent_find(pieces, differ);
    if (last != pieces.end()) std::ranges::rotate(pieces, last + 1);
  }
  std::vector<Run> runs;
  for (size_t begin = 0, end = 1; begin < pieces.size(); begin = end++) {
    while (end < pieces.size() && !differ(pieces[begin], pieces[end])) ++end;
    runs.push_back(Run(pieces).subspan(begin, end - begin));
  }
  return runs;
}

// Runs of that kind which are no longer than `shortest` become part of those around them.
void AbsorbShortRuns(std::vector<Piece>& pieces, bool isClosed, bool covered, double shortest) {
  const std::vector<Run> runs = RunsOf(pieces, isClosed);
  for (const Run run : runs) {
    double length = 0;
    for (const Piece& piece : run) length += piece.length;
    // A lone run has no neighbour to join and keeps its kind. All decisions rest on the runs as
    // they were at the start; flipped pieces merge with their neighbours at the next call of
    // RunsOf.
    if (runs.size() == 1 || run.front().covered != covered || length > shortest) continue;
    for (Piece& piece : run) piece.covered = !covered;
  }
}

Shape LineOf(Run run, const std::vector<Segment>& segments, const Shape& like) {
  Shape line = EmptyLine(like);
  line.AddVertex(PointOn(segments[run.front().segment], run.front().span.from));
  for (size_t i = 0; i < run.size(); ++i) {
    Span span = run[i].span;
    // Joins spans that a stop had split, so that an arc is drawn as one arc. Comparing the
    // fractions keeps apart the end and the beginning of the same segment, which can be neighbours
    // after a turn of the pieces.
    while (i + 1 < run.size() && run[i + 1].segment == run[i].segment && run[i + 1].span.from == span.to) {
      span.to = run[++i].span.to;
    }
    AddSpan(segments[run[i].segment], span, &line);
  }
  return line;
}

Shape LineOf(const Segment& segment, const Shape& like) {
  Shape line = EmptyLine(like);
  line.AddVertex(segment.from);
  geo::AddSegment(segment, &line);
  return line;
}

Linework LineworkOf(const Shape& shape) {
  Linework linework(TolerancesOf(shape.reference).xy);
  linework.Add(shape);
  return linework;
}

}  // namespace

Envelope BoxOf(const Segment& segment) {
  Envelope box;
  // An arc can reach beyond the box of its two ends, so its bounds are taken from a shape that
  // holds it.
  if (segment.kind == kArcSegment) {
    Shape arc{.type = GeometryType::Polyline};
    arc.AddVertex(segment.from);
    geo::AddSegment(segment, &arc);
    return arc.Bounds();
  }
  box.Include(segment.from.x, segment.from.y);
  box.Include(segment.to.x, segment.to.y);
  return box;
}

void Linework::Add(const Shape& shape) {
  // Every shape takes a number, even one without segments, so that m_lengths stays in step with
  // the numbers callers count.
  const auto owner = static_cast<uint32_t>(m_lengths.size());
  uint32_t number = 0;
  for (uint32_t part = 0; geo::HasSegments(shape.type) && part < shape.PartCount(); ++part) {
    double along = 0;
    geo::ForEachSegment(shape, part, [&](const Segment& segment) {
      // `number` runs on through all parts of the shape, while `along` starts again at 0 with each
      // part. The entry and its box must be added together, as the index answers with positions in
      // m_entries.
      m_entries.push_back({segment, owner, part, number++, along});
      m_index.Add(BoxOf(segment));
      along += segment.Length();
    });
  }
  m_lengths.push_back(Length(shape));
}

// The touches come in the order of the entries, thus by shape, part and way along the part;
// CountPasses relies on it.
std::vector<Linework::Touch> Linework::Near(const Vertex& place) const {
  std::vector<Touch> touches;
  for (const size_t i : m_index.Meeting({place.x, place.y, place.x, place.y}, m_tolerance)) {
    const Entry& entry = m_entries[i];
    const double fraction = geo::NearestFraction(entry.segment, place);
    const Vertex nearest = PointOn(entry.segment, fraction);
    const double distance = Distance(nearest, place);
    if (distance > m_tolerance) continue;
    const double along = entry.along + fraction * entry.segment.Length();
    touches.push_back({entry.shape, entry.part, entry.number, fraction, along, distance, nearest});
  }
  return touches;
}

std::vector<size_t> Linework::ShapesAlong(const Shape& shape) const {
  std::map<size_t, double> lengths;
  for (size_t part = 0; part < shape.PartCount(); ++part) {
    geo::ForEachSegment(shape, part, [&](const Segment& segment) {
      for (const size_t i : m_index.Meeting(BoxOf(segment), m_tolerance)) {
        std::vector<Span> spans;
        AddSharedSpans(segment, m_entries[i].segment, m_tolerance, &spans);
        for (const Span& span : spans) lengths[m_entries[i].shape] += (span.to - span.from) * segment.Length();
      }
    });
  }
  std::vector<size_t> shapes;
  for (const auto& [number, length] : lengths) {
    // A line that ends at a corner may lie within the tolerance of both sides.
    if (length > std::min(2 * m_tolerance, m_lengths[number] / 2)) shapes.push_back(number);
  }
  return shapes;
}

// With `isOwn` the shape is compared with itself, so this linework must hold that shape alone:
// `before + i` is then the entry of segment i.
std::vector<Shape> Linework::Stretches(const Shape& shape, bool covered, double longestGap, bool isOwn) const {
  std::vector<Shape> stretches;
  size_t before = 0;  // the segments of the earlier parts
  for (size_t part = 0; part < shape.PartCount(); ++part) {
    const std::vector<Segment> segments = shape.Segments(part);
    std::vector<Piece> pieces;
    for (size_t i = 0; i < segments.size(); ++i) {
      const double length = segments[i].Length();
      // Such a segment has no stretch to give, but it still counts in `i` and `before`, which must
      // match the entries.
      if (length == 0) continue;
      std::vector<Span> spans;
      for (const size_t other : m_index.Meeting(BoxOf(segments[i]), m_tolerance)) {
        // The numbers ascend, so only earlier segments can cover. The first drawing of a repeated
        // stretch thus stays uncovered and the later one is covered.
        if (isOwn && other >= before + i) break;
        const size_t known = spans.size();
        AddSharedSpans(segments[i], m_entries[other].segment, m_tolerance, &spans);
        // Near a common corner, neighbouring segments are always within the tolerance of each
        // other; that is no repeat unless the line has gone some way in between.
        if (isOwn && spans.size() > known && !ComesBack(m_entries[before + i], spans.back().to, m_entries[other]))
          spans.resize(known);
      }
      AddPieces(i, length, std::move(spans), &pieces);
    }
    before += segments.size();
    const bool isClosed = !segments.empty() && geo::SamePlace(segments.front().from, segments.back().to);
    // What merely touches covers nothing.
    AbsorbShortRuns(pieces, isClosed, true, 2 * m_tolerance);
    AbsorbShortRuns(pieces, isClosed, false, longestGap);
    for (const Run run : RunsOf(pieces, isClosed)) {
      if (run.front().covered == covered) stretches.push_back(LineOf(run, segments, shape));
    }
  }
  return stretches;
}

bool Linework::ComesBack(const Entry& entry, double fraction, const Entry& earlier) const {
  const double there = geo::NearestFraction(earlier.segment, PointOn(entry.segment, fraction));
  // The way along the line between the two spots. If a line goes 10 out and 4 back, the end of the
  // second segment is at 14 and its spot on the first at 6, so the way is 8.
  const double way = entry.along + fraction * entry.segment.Length() - earlier.along - there * earlier.segment.Length();
  return entry.part != earlier.part || way > 2 * m_tolerance;
}

int Linework::CountPasses(const Shape& line, const Vertex& place) const {
  int passes = 0;
  std::optional<Touch> last;
  for (const Touch& touch : Near(place)) {
    // A corner touches the segments on both sides of it at the same way along, which is one pass.
    // A line that returns to the place touches it again much further along, which is another.
    const bool isSamePass = last && last->part == touch.part && touch.along - last->along <= 2 * m_tolerance;
    // Where a part begins or ends, the line does not pass through, so neither end counts.
    const bool isEnd = touch.along <= m_tolerance || touch.along >= Length(line.PartAt(touch.part)) - m_tolerance;
    passes += !isSamePass && !isEnd;
    last = touch;
  }
  return passes;
}

std::vector<Vertex> Linework::OwnCrossings(const Shape& line) const {
  PlaceIndex crossings(m_tolerance);
  for (size_t i = 0; i < m_entries.size(); ++i) {
    const Entry& entry = m_entries[i];
    for (const size_t other : m_index.Meeting(BoxOf(entry.segment), 0)) {
      // Takes each pair of segments once, by its later member.
      if (other >= i) break;
      const Entry& earlier = m_entries[other];
      const bool bends = entry.segment.kind == kArcSegment || earlier.segment.kind == kArcSegment;
      // Straight neighbours meet at their common corner or run back over each other, which Repeats
      // deals with. Arcs may meet again elsewhere.
      if (other + 1 == i && earlier.part == entry.part && !bends) continue;
      if (entry.segment.Length() == 0 || earlier.segment.Length() == 0) continue;
      const Shape found = Intersect(LineOf(entry.segment, line), LineOf(earlier.segment, line), kPointDimension);
      for (size_t vertex = 0; vertex < found.VertexCount(); ++vertex) {
        const Vertex place = found.VertexAt(vertex);
        // The place must be passed twice; an end that only touches the line gives one pass. Places
        // within the tolerance of a known one are dropped.
        if (!crossings.Nearest(place) && CountPasses(line, place) > 1) crossings.Add(place);
      }
    }
  }
  std::vector<Vertex> places = crossings.Places();
  if (places.empty()) return places;
  // Where the line runs over itself, the intersection also yields points at the ends of the
  // stretch; these are not crossings.
  Linework repeated(m_tolerance);
  for (const Shape& stretch : Repeats(line)) repeated.Add(stretch);
  std::erase_if(places, [&](const Vertex& place) { return !repeated.Near(place).empty(); });
  return places;
}

std::vector<Shape> StretchesAlong(const Shape& a, const Shape& b) { return LineworkOf(b).Covered(a); }

std::vector<Shape> StretchesOff(const Shape& a, const Shape& b) { return LineworkOf(b).Uncovered(a); }

std::vector<Vertex> Crossings(const Shape& a, const Shape& b) {
  const Shape found = Intersect(a, b, kPointDimension);
  if (found.IsEmpty()) return {};
  const Linework first = LineworkOf(a), second = LineworkOf(b);
  const auto isOnBoth = [&](const Vertex& place) { return !first.Near(place).empty() && !second.Near(place).empty(); };
  Linework shared(TolerancesOf(a.reference).xy);
  for (const Shape& stretch : second.Covered(a)) shared.Add(stretch);
  std::vector<Vertex> ends = EndsOf(a), crossings;
  std::ranges::copy(EndsOf(b), std::back_inserter(ends));
  // Only an end that is near both lines can account for a crossing.
  std::erase_if(ends, [&](const Vertex& end) { return !isOnBoth(end); });
  for (size_t i = 0; i < found.VertexCount(); ++i) {
    const Vertex place = found.VertexAt(i);
    // At a flat angle an end that overshoots by less than the tolerance crosses far from itself.
    const auto belongsTo = [&](const Vertex& end) {
      // The place belongs to the end if both lines cover the whole way between them. A place right
      // at the end makes a way of no length, which has no uncovered stretch and so belongs too.
      const Shape way = LineOf({place, end}, a);
      return first.Uncovered(way).empty() && second.Uncovered(way).empty();
    };
    if (shared.Near(place).empty() && std::ranges::none_of(ends, belongsTo)) crossings.push_back(place);
  }
  return crossings;
}

std::vector<Vertex> EndsOf(const Shape& line) {
  std::vector<Vertex> ends;
  for (size_t part = 0; part < line.PartCount(); ++part) {
    if (line.PartBegin(part) == line.parts[part].end) continue;
    ends.push_back(line.VertexAt(line.PartBegin(part)));
    const Vertex end = line.VertexAt(line.parts[part].end - 1);
    // A closed part gives its start alone.
    if (Distance(ends.back(), end) > TolerancesOf(line.reference).xy) ends.push_back(end);
  }
  return ends;
}

// `from` and `to` are lengths counted through all parts together, and each part that is reached
// gives a part of the result. Segments of 4 and 6 cut from 3 to 7 give the spans 0.75 to 1 and 0
// to 0.5.
Shape StretchOf(const Shape& line, double from, double to) {
  const double shortest = TolerancesOf(line.reference).xyResolution;
  Shape stretch = EmptyLine(line);
  double along = 0;
  for (size_t part = 0; part < line.PartCount(); ++part) {
    bool hasBegun = false;
    geo::ForEachSegment(line, part, [&](const Segment& segment) {
      const double length = segment.Length(), start = std::exchange(along, along + length);
      // This skips slivers and also segments without length, which the next line would divide by.
      // `along` has already moved on by then.
      if (std::min(to, along) - std::max(from, start) <= shortest) return;
      const Span span{from <= start ? 0 : (from - start) / length, to >= along ? 1 : (to - start) / length};
      if (!std::exchange(hasBegun, true)) {
        stretch.StartPart(PartKind::path);
        stretch.AddVertex(PointOn(segment, span.from));
      }
      AddSpan(segment, span, &stretch);
    });
  }
  return stretch;
}

std::vector<Shape> SegmentsOf(const Shape& line) {
  std::vector<Shape> pieces;
  for (size_t part = 0; part < line.PartCount(); ++part) {
    geo::ForEachSegment(line, part, [&](const Segment& segment) { pieces.push_back(LineOf(segment, line)); });
  }
  return pieces;
}

double Distance(const Vertex& a, const Vertex& b) { return geo::Separation(a, b); }

}  // namespace kelvo
