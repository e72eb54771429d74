#pragma once

#include <string_view>

#include "geodatabase/table.h"

// Pieces that the descriptions of services and layers share.
namespace kelvo {

class IMap;

void AddRESTCurrentVersion(IJSONObject* json, std::string_view key);
// A code of the table `units`; 0 for none.
int32_t LookupUnitCode(ISpatialReference* reference);
// "datumTransformations", left out when the map has none.
void AddJSONDatumTransformations(IMap* map, IJSONObject* json);
// "bbox", before it "crs" unless that is WGS 84. Both are left out when the extent is empty.
void AddGeoJSONExtent(const Envelope& extent, IJSONObject* json);
void AddJSONExtent(const Envelope& extent, std::string_view key, IJSONObject* json);
void AddJSONReference(ISpatialReference* reference, std::string_view key, IJSONObject* json);

struct RelationshipClassWithLayerIDs {
  ComPtr<IRelationshipClass> relationship;
  int32_t originLayerId = -1, destinationLayerId = -1, tableId = -1;
};
void QueryRelationship(int32_t id, const RelationshipClassWithLayerIDs& ends, IJSONObject* json);

// `units` is a name of the table `units` in any case, or empty for the unit of the shape's reference (metres where that
// has none). An unknown unit or a negative distance: E_INVALIDARG.
Shape BufferOf(const Shape& shape, double distance, std::string_view units);

}  // namespace kelvo
