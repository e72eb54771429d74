#pragma once

#include "geometry/projection.h"
#include "geometry/shape.h"
#include "json/parameters.h"

// Shapes, references and transformations as the parameters of a request.
namespace kelvo {

// What the objects of ReadShape, ReadReference and ReadTransformation may have.
extern const ParameterName kShapeNames[9], kReferenceNames[6], kTransformationNames[3];

// Of any type, as JSON, "x,y" or a box.
bool Take(IJSONObject* input, std::string_view key, Shape* value);
// Null for the unknown reference.
bool Take(IJSONObject* input, std::string_view key, ComPtr<ISpatialReference>* value);
bool Take(IJSONObject* input, std::string_view key, ComPtr<IGeoTransformation>* value);
bool Take(IJSONObject* input, std::string_view key, std::vector<ComPtr<IGeoTransformation>>* value);
// Their words, with and without prefix.
bool Take(IJSONObject* input, std::string_view key, GeometryType* value);
bool Take(IJSONObject* input, std::string_view key, SpatialRelation* value);

constexpr std::string_view MustBe(const ComPtr<ISpatialReference>*) {
  return "It must be an EPSG code, like 4326, or an object with 'code' or 'definition'.";
}
constexpr std::string_view MustBe(const SpatialRelation*) {
  return "It must be one of: intersects, envelopeIntersects, contains, within, touches, overlaps, crosses.";
}

// As Take, but of the expected type, and a failure says what is wrong with the shape.
Shape ReadShapeParameter(IJSONObject* input, std::string_view key, GeometryType expected);

}  // namespace kelvo
