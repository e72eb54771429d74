#pragma once

#include "layer/graphic_feature_layer.h"
#include "sql/date_ways.h"

// A layer's time and date fields, and their zones.
namespace orvane {

// The map's time settings and zones.
void InitializeTimeMetadata(GraphicFeatureLayer& layer);
// After the fields, the time settings and editor tracking.
void InitializeDateFields(GraphicFeatureLayer& layer);

// Whether it is the start or the end time field.
bool IsTimeField(const GraphicFeatureLayer& layer, std::string_view name);

// For rows with the columns `fields`: the table's, or a cursor's. `client` is the zone that the client names, for his
// own rows and for the answer; null is UTC. In an unknown zone dates stay as they are.
std::vector<DateWay> FindDateWays(const GraphicFeatureLayer& layer, std::span<const Field> fields,
                                  ITimeReference* client = nullptr);

// For answers that name their zone: the client's, else the one in which the dates are stored. Null is UTC.
ITimeReference* ZoneOfNativeAnswer(const GraphicFeatureLayer& layer, ITimeReference* client);

}  // namespace orvane
