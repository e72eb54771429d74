#pragma once

#include <limits>
#include <optional>
#include <string_view>
#include <vector>

#include "geometry/reference.h"

// A geometry as a plain value.
namespace kelvo {

// Path and Line are read as Polyline, Ring as Polygon; no shape has one of them, nor Any or a curve, as its type.
enum class GeometryType : int32_t {
  None = 0,
  Point = 1,
  Multipoint = 2,
  Polyline = 3,
  Polygon = 4,
  Envelope = 5,
  Path = 6,
  Any = 7,
  Bag = 8,
  MultiPatch = 9,
  Ring = 11,
  Line = 13,
  CircularArc = 14,
  Bezier3Curve = 15,
  EllipticArc = 16,
};

// Of the filter to the row: Contains finds the rows that the filter contains.
enum class SpatialRelation : int32_t {
  Intersects = 1,
  EnvelopeIntersects = 2,
  Contains = 3,
  Within = 4,
  Touches = 5,
  Overlaps = 6,
  Crosses = 7,
};

// Null for a code without a text. Texts are read with and without their prefix, in any case.
const char* TypeText(GeometryType type);
const char* TypeText(SpatialRelation relation);
std::optional<GeometryType> GeometryTypeOf(std::string_view text);
std::optional<SpatialRelation> SpatialRelationOf(std::string_view text);

// An ordinate that is not set.
inline constexpr double kNoOrdinate = std::numeric_limits<double>::quiet_NaN();

struct Vertex {
  double x = 0, y = 0, z = kNoOrdinate, m = kNoOrdinate;
};

enum class PartKind { path, outerRing, hole };

struct Part {
  uint32_t end = 0;  // the index behind its last vertex
  PartKind kind = PartKind::path;

  friend bool operator==(const Part&, const Part&) = default;
};

inline constexpr int32_t kStraightSegment = 13;
inline constexpr int32_t kArcSegment = 14;

// An arc runs through `middle`; with equal ends it is the whole circle, counter-clockwise.
struct Segment {
  Vertex from, to, middle;
  int32_t kind = kStraightSegment;

  double Length() const;
};

// An axis-aligned box; a new one is empty.
struct Envelope {
  double xMin = kNoOrdinate, yMin = kNoOrdinate, xMax = kNoOrdinate, yMax = kNoOrdinate;
  ComPtr<ISpatialReference> reference;

  bool IsEmpty() const { return !(xMin <= xMax && yMin <= yMax); }
  double Width() const { return IsEmpty() ? 0 : xMax - xMin; }
  double Height() const { return IsEmpty() ? 0 : yMax - yMin; }
  Vertex Center() const { return {xMin / 2 + xMax / 2, yMin / 2 + yMax / 2}; }
  // Touching counts; an empty box meets nothing.
  bool Intersects(const Envelope& other) const {
    return xMin <= other.xMax && other.xMin <= xMax && yMin <= other.yMax && other.yMin <= yMax;
  }
  bool Contains(const Envelope& other) const {
    return xMin <= other.xMin && other.xMax <= xMax && yMin <= other.yMin && other.yMax <= yMax;
  }

  void Include(double x, double y);
  // Takes over the reference when it has none; an empty other changes nothing.
  void Union(const Envelope& other);
  // With `ratio` about the centre by the factors, else by the distances on each side.
  void Expand(double dx, double dy, bool ratio);
  // By the same distance on each side.
  Envelope Widened(double reach) const;
  // The box of the densified edges. False and empty when nothing of it has a place in the target.
  bool Project(ISpatialReference* to);
};

// A geometry as a value. Rings repeat their first vertex and holes follow their outer ring. A point and a multipoint
// have one part; an envelope is its two corners; each face of a multipatch is a polygon.
struct Shape {
  GeometryType type = GeometryType::None;
  bool hasZ = false, hasM = false;
  std::vector<double> ordinates;  // x, y[, z][, m] vertex by vertex
  std::vector<Part> parts;
  std::vector<uint32_t> arcs;  // the vertices that are middles of circular arcs, rising
  ComPtr<ISpatialReference> reference;

  bool IsEmpty() const { return ordinates.empty(); }
  bool HasArcs() const { return !arcs.empty(); }
  // Keeps type, flags and reference.
  void Clear();
  // Without vertices, but of this type, flags and reference.
  Shape EmptyCopy() const;

  size_t Stride() const { return 2 + hasZ + hasM; }
  size_t VertexCount() const { return ordinates.size() / Stride(); }
  Vertex VertexAt(size_t i) const;
  void PutVertex(size_t i, const Vertex& vertex);

  size_t PartCount() const { return parts.size(); }
  size_t PartBegin(size_t part) const { return part == 0 ? 0 : parts[part - 1].end; }
  // A shape of the same type; a hole becomes an outer ring. Empty for an index outside.
  Shape PartAt(size_t i) const;

  // The vertices added from now on go to a new part.
  void StartPart(PartKind kind);
  // To the last part; makes the first one when there is none. Rings are not closed for the caller.
  void AddVertex(const Vertex& vertex);
  // An arc from the last vertex.
  void AddArc(const Vertex& middle, const Vertex& to);
  // Appends every part of the other.
  void AddPart(const Shape& part);

  size_t OuterRingCount() const;
  // The outer ring at that part index with its holes; empty for a hole or an index outside.
  Shape PolygonOf(size_t ring) const;

  // Its straight pieces and arcs; none for a part outside.
  std::vector<Segment> Segments(size_t part) const;

  // Every part runs the other way; those of a polyline also change their order.
  void Reverse();
  void Move(double dx, double dy);
  // Drops or adds ordinates; new z values get the default.
  void SetDimensions(bool z, bool m, double defaultZ = kNoOrdinate);
  // Arcs bulge: their extent counts.
  Envelope Bounds() const;
};

// The same type, flags, parts, arcs and ordinates (unset ones are equal); references aside.
bool SameCoordinates(const Shape& a, const Shape& b);
// The same, where ordinates may differ by no more than this.
bool SameCoordinates(const Shape& a, Shape b, double xy, double z, double m);

// It has z and m where the vertex has.
Shape PointShape(const Vertex& vertex, ISpatialReference* reference = nullptr);
// Of type Envelope.
Shape EnvelopeShape(const Envelope& box);
// Of type Polygon: one counter-clockwise ring.
Shape PolygonShape(const Envelope& box);

}  // namespace kelvo
