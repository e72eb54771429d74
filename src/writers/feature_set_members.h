#pragma once

#include "json/writer.h"
#include "map/query_parameters.h"
#include "module/data_object.h"

// The members that stand round the features of a JSON answer. Each kind of answer has its own order of them.
namespace orvane {

class GraphicFeatureLayer;

// "objectIdFieldName" and "globalIdFieldName".
void WriteIdFieldNames(JSONWriter& writer, const GraphicFeatureLayer& layer);
// "geometryType" and "spatialReference".
void WriteShapeKind(JSONWriter& writer, GeometryType type, ISpatialReference* reference);
// "hasM" and "hasZ", each where the layer has such values.
void WriteDimensions(JSONWriter& writer, const GraphicFeatureLayer& layer, const ShapeParameters& shapes);
// Nothing without one.
void WriteDatumTransformation(JSONWriter& writer, const ShapeParameters& shapes);
// One element of "fields".
void WriteAnswerField(JSONWriter& writer, const Field& field);
void WriteAssetMappings(JSONWriter& writer, const char* key, std::span<const AssetMapping> mappings);

std::string_view GetFieldTypeName(FieldType type);
// Null when no object has a geometry.
IGeometry* FirstGeometry(const DataObjectArray& objects);
// Null when all groups are empty.
const DataObjectArray* FirstRecords(const DataObjectGroups& groups);

}  // namespace orvane
