/*
 * Turns the Bézier and elliptic curves of a request into circular arcs and checks the resulting
 * shape. Each curve becomes a function from t, 0 to 1, to a point, and FitArcs gets it together
 * with the permitted deviation. FinishRequestShape checks the layout, sorts the curves and has the
 * shape rebuilt segment by segment; its last check comes after that, so it covers the fitted arcs
 * too.
 */
#include "geometry/encoding/curves.h"

#include <algorithm>
#include <cmath>
#include <numbers>

#include "geometry/detail/arcs.h"
#include "geometry/detail/structure.h"

namespace kelvo::geo {
namespace {

using Path = std::function<Vertex(double)>;

constexpr size_t kBezierNumbers = 4, kEllipseNumbers = 6;
// Clients round their numbers, so the ends of an elliptic arc may miss the ellipse by this share of its size.
constexpr double kEllipseSlack = 0.01;

Path BezierPath(const Vertex& from, const Vertex& to, const std::vector<double>& controls) {
  return [=](double t) {
    const double u = 1 - t, a = u * u * u, b = 3 * u * u * t, c = 3 * u * t * t, d = t * t * t;
    // Only x and y follow the cubic; anything else in the vertex stays as Between gives it.
    Vertex point = Between(from, to, t);
    point.x = a * from.x + b * controls[0] + c * controls[2] + d * to.x;
    point.y = a * from.y + b * controls[1] + c * controls[3] + d * to.y;
    return point;
  };
}

struct Ellipse {
  double x, y, major, minor, cosine, sine;

  Vertex At(double angle) const {
    const double along = major * std::cos(angle), across = minor * std::sin(angle);
    return {x + along * cosine - across * sine, y + along * sine + across * cosine};
  }
  // Undoes the rotation and divides by the half axes. The result, from -pi to pi, is the angle
  // that At takes, not the plain direction from the centre.
  double AngleOf(const Vertex& point) const {
    const double dx = point.x - x, dy = point.y - y;
    return std::atan2((dy * cosine - dx * sine) / minor, (dx * cosine + dy * sine) / major);
  }
};

// Null when the ends are not on the ellipse.
Path EllipsePath(const Vertex& from, const Vertex& to, const std::vector<double>& numbers) {
  const double rotation = numbers[4] * std::numbers::pi / 180, sign = numbers[5] != 0 ? -1 : 1;
  const Ellipse ellipse{numbers[0],         numbers[1],        numbers[2], numbers[2] * numbers[3],
                        std::cos(rotation), std::sin(rotation)};
  if (!(ellipse.major > 0 && ellipse.minor > 0)) return nullptr;
  const double start = ellipse.AngleOf(from);
  double sweep = ellipse.AngleOf(to) - start;
  // Counterclockwise from 170 to -170 degrees the difference is -340, and a full turn makes it 20.
  // Equal ends give 0 and so the whole ellipse.
  if (sign * sweep <= 0) sweep += sign * 2 * std::numbers::pi;
  const Vertex first = ellipse.At(start), last = ellipse.At(start + sweep);
  if (!(Separation(first, from) + Separation(last, to) <= kEllipseSlack * ellipse.major)) return nullptr;
  // The ellipse supplies only the offset from its own chord, which is added to the straight line
  // between the given ends. So the curve meets these ends, and their small misses fade out along
  // the way.
  return [=](double t) {
    Vertex point = Between(from, to, t);
    if (t == 1) return point;
    const Vertex onEllipse = ellipse.At(start + t * sweep), onChord = Between(first, last, t);
    point.x += onEllipse.x - onChord.x;
    point.y += onEllipse.y - onChord.y;
    return point;
  };
}

Path PathOf(const Curve& curve, const Segment& segment) {
  const auto finite = [](double number) { return std::isfinite(number); };
  if (segment.kind == kArcSegment || !std::all_of(curve.numbers.begin(), curve.numbers.end(), finite)) return nullptr;
  if (curve.numbers.size() == kBezierNumbers) return BezierPath(segment.from, segment.to, curve.numbers);
  return curve.numbers.size() == kEllipseNumbers ? EllipsePath(segment.from, segment.to, curve.numbers) : nullptr;
}

// Without a reference the numbers may be degrees, for which the default tolerance is far too coarse.
double DeviationFor(const Path& path, ISpatialReference* reference) {
  if (IsUsable(reference)) return ChordDeviation(reference);
  // The way over 0.3 keeps the size above zero for a closed curve, whose ends coincide. A full
  // circle of radius 1 gives about 3.2, thus a deviation of at most 0.0000032.
  const double size = Separation(path(0), path(0.3)) + Separation(path(0.3), path(1));
  return std::min(ChordDeviation(reference), size * 1e-6);
}

// The curves must be sorted, as one iterator follows the vertices. A curve behind the middle of an
// arc or the last vertex of a part, or a second one at the same vertex, matches no segment, so the
// iterator does not reach the end and the result is false.
bool ReplaceCurves(const std::vector<Curve>& curves, Shape* shape) {
  const int halvings = HalvingsFor(curves.size());
  Shape replaced = shape->EmptyCopy();
  auto curve = curves.begin();
  for (size_t part = 0; part < shape->PartCount(); ++part) {
    size_t from = shape->PartBegin(part);
    replaced.StartPart(shape->parts[part].kind);
    replaced.AddVertex(shape->VertexAt(from));
    for (const Segment& segment : shape->Segments(part)) {
      if (curve != curves.end() && curve->after == from) {
        const Path path = PathOf(*curve++, segment);
        if (!path) return false;
        FitArcs(path, DeviationFor(path, shape->reference), halvings, &replaced);
      } else {
        AddSegment(segment, &replaced);
      }
      // An arc takes up two vertices, its middle and its end.
      from += segment.kind == kArcSegment ? 2 : 1;
    }
  }
  *shape = std::move(replaced);
  return curve == curves.end();
}

}  // namespace

void FinishRequestShape(std::vector<Curve> curves, Shape* shape) {
  if (!curves.empty()) {
    if (const char* flaw = FindLayoutFlaw(*shape)) Fail(E_INVALIDARG, flaw);
    std::sort(curves.begin(), curves.end(), [](const Curve& a, const Curve& b) { return a.after < b.after; });
    if (!ReplaceCurves(curves, shape)) Fail(E_INVALIDARG, "A curve of the geometry does not fit its place.");
  }
  if (const char* flaw = FindFlaw(*shape)) Fail(E_INVALIDARG, flaw);
}

}  // namespace kelvo::geo
