/*
 * Supplies the geometry tests with short ways to build shapes and to turn them into comparable
 * text or stored bytes. Json composes the text, ShapeOf parses it, and Line, Polygon and Circle
 * build on these two. TextOf and Stored go the other way, and Specimens lists the texts that the
 * round-trip tests run through.
 */
#pragma once

#include <gtest/gtest.h>

#include "geometry/encoding.h"
#include "geometry/stored.h"

namespace kelvo::test {
// Apart from the fixtures of tests/support, whose Box the linker would take for this one.
inline namespace shapes {

inline ComPtr<ISpatialReference> Reference(int32_t code, int32_t verticalCode = 0) {
  return FindReference(code, verticalCode);
}

// `more` is further members, with a comma in front.
inline String Json(const String& type, const String& coordinates, const String& more = "") {
  return R"({"type":")" + type + R"(","coordinates":)" + coordinates + more + "}";
}

// Takes bare numbers as well as JSON: two make a point and four an envelope. A code of 0 leaves
// the reference as the parser set it.
inline Shape ShapeOf(const String& json, int32_t code = 0) {
  Shape shape = ParseShape(json, GeometryType::Any);
  if (code != 0) shape.reference = Reference(code);
  return shape;
}

inline Shape Line(const String& coordinates, const String& more = "") {
  return ShapeOf(Json("LineString", coordinates, more));
}

inline Shape Polygon(const String& rings, const String& more = "") { return ShapeOf(Json("Polygon", rings, more)); }

inline Shape Box(double xMin, double yMin, double xMax, double yMax) { return PolygonShape({xMin, yMin, xMax, yMax}); }

// Of radius 10 around the origin.
inline Shape Circle() { return Polygon("[[[10,0],[0,10],[-10,0],[0,-10],[10,0]]]", R"(,"arcs":[1,3])"); }

inline String TextOf(const Shape& shape) {
  String json;
  AppendShape(shape, false, &json);
  return json;
}

// Writes 25832 as the system whatever reference the shape carries, and tests of the header count
// on that number.
inline String Stored(const Shape& shape, StoredForm form = StoredForm::multi) {
  String bytes;
  WriteStored(shape, 25832, &bytes, form);
  return bytes;
}

// One of each kind, spelt as the encoder spells them.
inline std::vector<String> Specimens() {
  // Tests compare these texts literally with the encoder's output, so spacing and number format
  // matter. A null is a missing z, or a missing measure where `hasZ` is false. In the lines, arcs
  // 4 and 6 share vertex 5 as end and start. The ring of three vertices with arc 1 is a full
  // circle, its middle vertex lying opposite the start.
  return {
      Json("Point", "[500000.25,-2]"),
      Json("Point", "[1,2,3,4]"),
      Json("Point", "[]"),
      Json("MultiPoint", "[[1,2,7],[3,4,null]]", R"(,"hasZ":false)"),
      Json("LineString", "[[0,0,1],[0.3,1,null],[2,0,3]]"),
      Json("LineString", "[]"),
      Json("MultiLineString", "[[[0,0],[1,0]],[[0,0],[1,0],[2,1],[3,0],[4,-1],[5,0],[6,0],[7,1],[8,0]]]",
           R"(,"arcs":[4,6,9])"),
      Json("Polygon", "[[[0,0],[9,0],[9,9],[0,0]],[[5,1],[8,4],[8,1],[5,1]]]"),
      Json("Polygon", "[[[1,0],[-1,0],[1,0]]]", R"(,"arcs":[1])"),
      Json("MultiPolygon", "[[[[0,0],[9,0],[9,9],[0,0]]],[[[20,0],[21,1],[22,0],[20,0]]]]", R"(,"arcs":[5])"),
      Json("MultiPatch", "[[[[0,0,0],[1,0,0],[1,0,1],[0,0,0]]],[[[0,0,0],[1,1,0],[1,0,0],[0,0,0]]]]"),
  };
}

}  // namespace shapes
}  // namespace kelvo::test
