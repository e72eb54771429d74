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
HRESULT FindCode(std::span<const Row<Code>> rows, std::string_view prefix, std::string_view text, Code* code) {
  if (!code) return E_POINTER;
  for (const auto& row : rows) {
    if (EqualNoCase(text, row.text) || EqualNoCase(text, row.text + prefix.size())) {
      *code = row.code;
      return S_OK;
    }
  }
  return E_INVALIDARG;
}

}  // namespace

const char* TypeText(GeometryType type) { return FindText<GeometryType>(kTypes, type); }
const char* TypeText(SpatialRelation relation) { return FindText<SpatialRelation>(kRelations, relation); }

HRESULT ParseType(std::string_view text, GeometryType* type) {
  return FindCode<GeometryType>(kTypes, kTypePrefix, text, type);
}

HRESULT ParseType(std::string_view text, SpatialRelation* relation) {
  return FindCode<SpatialRelation>(kRelations, kRelationPrefix, text, relation);
}

}  // namespace kelvo
