#pragma once

#include "geometry/shape.h"

// Areas, lengths, bearings and positions of shapes.
namespace kelvo {

// In square units of the reference, holes taken off, never negative; 0 for points and lines.
double Area(const Shape& polygon);
// Right in every reference, degrees included.
double AreaInSquareMetres(const Shape& polygon);
// Of a polygon: the length of its rings.
double Length(const Shape& line);
// Radians from the first to the last vertex, in (-pi, pi]; NaN below two vertices.
double Angle(const Shape& line);

// Of any type of shape; NaN for an empty one. Only the interior point is sure to lie inside.
Vertex Centroid(const Shape& polygon);
Vertex InteriorPoint(const Shape& polygon);
// In units of the reference; NaN when one of them is empty.
double Distance(const Shape& a, const Shape& b);

// Before its start and beyond its end the line goes on straight.
Vertex PointAlong(const Shape& line, double distance, bool ratio);

// The nearest place on a line; `rightSide` as seen in the line's direction.
struct Position {
  double x = kNoOrdinate, y = kNoOrdinate, along = 0, ratio = 0, distance = kNoOrdinate;
  bool rightSide = false;
};
Position Locate(const Shape& line, const Vertex& point);

// The angle is in radians, counter-clockwise from east.
Vertex Offset(const Vertex& from, double angle, double distance);
// From degrees clockwise from north to such an angle in [0, 2 pi); E_INVALIDARG for NaN and infinity.
double BearingToAngle(double degrees);

}  // namespace kelvo
