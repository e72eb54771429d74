/*
 * Translates geometry types and spatial relations into their long texts and back, from two
 * constant tables. Writing goes from code to text through FindText, reading from text to code
 * through FindCode; both walk a table from the top and stop at the first match, so the order of
 * rows decides which of several texts is written for one code. A code without a row gives a null
 * pointer and an unknown text an empty optional, so callers must check both.
 */
#include <span>

#include "base/text.h"
#include "geometry/shape.h"

namespace kelvo {
namespace {

template <class Code>
struct Row {
  Code code;
  const char* text;
};

// Every text in kTypes must begin with this prefix, because FindCode skips its 13 characters
// without comparing them. A row with a shorter text would be read beyond its end.
constexpr std::string_view kTypePrefix = "kelvoGeometry";
// The last three rows are never found by their code: other words for lines and polygons, read but not written.
constexpr Row<GeometryType> kTypes[] = {
    {GeometryType::Point, "kelvoGeometryPoint"},
    {GeometryType::Multipoint, "kelvoGeometryMultipoint"},
    {GeometryType::Polyline, "kelvoGeometryPolyline"},
    {GeometryType::Polygon, "kelvoGeometryPolygon"},
    {GeometryType::Envelope, "kelvoGeometryEnvelope"},
    {GeometryType::Any, "kelvoGeometryAny"},
    {GeometryType::MultiPatch, "kelvoGeometryMultiPatch"},
    {GeometryType::CircularArc, "kelvoGeometryCircularArc"},
    {GeometryType::Bezier3Curve, "kelvoGeometryBezier3Curve"},
    {GeometryType::EllipticArc, "kelvoGeometryEllipticArc"},
    {GeometryType::Polyline, "kelvoGeometryPath"},
    {GeometryType::Polyline, "kelvoGeometryLine"},
    {GeometryType::Polygon, "kelvoGeometryRing"},
};

constexpr std::string_view kRelationPrefix = "kelvoSpatialRel";
constexpr Row<SpatialRelation> kRelations[] = {
    {SpatialRelation::Intersects, "kelvoSpatialRelIntersects"},
    {SpatialRelation::EnvelopeIntersects, "kelvoSpatialRelEnvelopeIntersects"},
    {SpatialRelation::Contains, "kelvoSpatialRelContains"},
    {SpatialRelation::Within, "kelvoSpatialRelWithin"},
    {SpatialRelation::Touches, "kelvoSpatialRelTouches"},
    {SpatialRelation::Overlaps, "kelvoSpatialRelOverlaps"},
    {SpatialRelation::Crosses, "kelvoSpatialRelCrosses"},
};

template <class Code>
const char* FindText(std::span<const Row<Code>> rows, Code code) {
  for (const auto& row : rows) {
    if (row.code == code) return row.text;
  }
  return nullptr;
}

template <class Code>
std::optional<Code> FindCode(std::span<const Row<Code>> rows, std::string_view prefix, std::string_view text) {
  for (const auto& row : rows) {
    // Both the full text and the part behind the prefix are accepted: "kelvoGeometryPath" and
    // "path" give Polyline, which TypeText then writes as "kelvoGeometryPolyline".
    if (EqualNoCase(text, row.text) || EqualNoCase(text, row.text + prefix.size())) return row.code;
  }
  return std::nullopt;
}

}  // namespace

const char* TypeText(GeometryType type) { return FindText<GeometryType>(kTypes, type); }
const char* TypeText(SpatialRelation relation) { return FindText<SpatialRelation>(kRelations, relation); }

std::optional<GeometryType> GeometryTypeOf(std::string_view text) {
  return FindCode<GeometryType>(kTypes, kTypePrefix, text);
}

std::optional<SpatialRelation> SpatialRelationOf(std::string_view text) {
  return FindCode<SpatialRelation>(kRelations, kRelationPrefix, text);
}

}  // namespace kelvo
