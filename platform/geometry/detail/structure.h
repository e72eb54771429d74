#pragma once

#include "geometry/shape.h"

// Checks that the parts and rings of a shape fit its type.
namespace kelvo::geo {

inline bool HasRings(GeometryType type) { return type == GeometryType::Polygon || type == GeometryType::MultiPatch; }
inline bool HasSegments(GeometryType type) { return type == GeometryType::Polyline || HasRings(type); }

// What is wrong with the parts, arcs or ordinates of a shape, in words for the user; null when nothing is.
const char* FindFlaw(const Shape& shape);
// Only what makes it unsafe to walk: short and open rings pass.
const char* FindLayoutFlaw(const Shape& shape);

// The part behind the last hole of the ring at that index.
size_t PolygonEnd(const Shape& shape, size_t ring);

// Appends one part of another shape as a part of that kind.
void CopyPart(const Shape& from, size_t part, PartKind kind, Shape* to);
// The box as a counter-clockwise outer ring.
void AddRing(const Envelope& box, Shape* polygon);
void ReversePart(Shape* shape, size_t part);
// Outer rings counter-clockwise, holes clockwise.
void OrientRings(Shape* polygon);

// An envelope as polygon, in `storage`; every other shape as it is.
const Shape& WithoutEnvelope(const Shape& shape, Shape* storage);

// Shape::Bounds without the reference, whose count all threads share.
Envelope PlainBounds(const Shape& shape);

}  // namespace kelvo::geo
