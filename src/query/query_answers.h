#pragma once

#include <optional>
#include <span>
#include <string_view>

#include "geodatabase/cursor.h"
#include "geodatabase/filter.h"
#include "map/result_sets.h"
#include "writers/feature_options.h"

// The four answers of a layer's query as bytes. Each charges the request for what it has written.
namespace orvane {

class GraphicFeatureLayer;
class GraphicOrvane;

inline constexpr char kProtobufType[] = "application/x-protobuf";
// How the log names the writing of features.
inline constexpr char kWriteFeatures[] = "GraphicOrvane::CreateResultServiceData2";

struct QueryAnswer {
  String bytes;
  // Of what was written, which for an extent is never PBF.
  String contentType;
};

QueryAnswer CreateCountResponse(GraphicOrvane& service, ResultFormat format, int64_t count);
QueryAnswer CreateExtentResponse(GraphicOrvane& service, ResultFormat format, const Envelope& extent,
                                 std::optional<int64_t> count);
QueryAnswer CreateIdsResponse(GraphicOrvane& service, ResultFormat format, const GraphicFeatureLayer& layer,
                              std::span<const int64_t> ids, bool exceeded);
// `filter` is the one that made the cursor.
QueryAnswer CreateFeaturesResponse(GraphicOrvane& service, ResultFormat format, const GraphicFeatureLayer& layer,
                                   ICursor* cursor, const QueryFilter& filter, FeatureOptions options);

}  // namespace orvane
