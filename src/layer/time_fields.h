#pragma once

#include "geodatabase/time_transformer.h"
#include "layer/graphic_feature_layer.h"

// A layer's time and date fields, and their zones.
namespace orvane {

// The map's time settings and zones; `ofService` counts where the map names no zone for the layer.
void InitializeTimeMetadata(GraphicFeatureLayer& layer, ITimeReference* ofService);
// After the fields, the time settings and editor tracking.
void InitializeDateFields(GraphicFeatureLayer& layer);

// Whether it is the start or the end time field.
bool IsTimeField(const GraphicFeatureLayer& layer, std::string_view name);
// Whether date fields are stored in a zone that the layer knows.
bool RequiresDateFieldsTimeTransformation(const GraphicFeatureLayer& layer);

// In which the dates of data objects are told: the client's, else the one in which they are stored. Null is UTC.
ITimeReference* ZoneOfAnswer(const GraphicFeatureLayer& layer, ITimeReference* client);

enum class TimeDirection { ToClient, FromClient };

using TimeTransformer = ComPtr<ITimeValueTransformer>;

// Between the layer's zone and `client`, for rows with the columns `fields`: the table's, or a cursor's. Null when
// there is nothing to convert, also for a null `client`. The start and end time fields.
TimeTransformer CreateTimeAwareTimeTransformer(const GraphicFeatureLayer& layer, const Fields& fields,
                                               ITimeReference* client, TimeDirection direction);
// The date fields.
TimeTransformer CreateDateFieldsTransformer(const GraphicFeatureLayer& layer, const Fields& fields,
                                            ITimeReference* client, TimeDirection direction);
// Whichever of the two fits the field, from `client` into the zone in which it is stored; for rows of that one column.
TimeTransformer CreateStoringTransformer(const GraphicFeatureLayer& layer, const Field& field, ITimeReference* client);

}  // namespace orvane
