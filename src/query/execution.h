#pragma once

#include "module/log.h"
#include "query/layer_read.h"

// What the REST, SOAP and COM forms of a layer's query have in common.
namespace orvane {

inline constexpr ReadMethod kGetCount{"GraphicOrvane::GetCount_Internal", "GetCount", LogCode::GetCountBegin,
                                      LogCode::GetCountEnd, kLogStep};
inline constexpr ReadMethod kQueryIDs{"GraphicOrvane::QueryIDs_Internal", "QueryIDs", LogCode::QueryIDsBegin,
                                      LogCode::QueryIDsEnd, kLogStep};
inline constexpr ReadMethod kQueryExtent{"GraphicOrvane::QueryExtent_Internal", "QueryExtent",
                                         LogCode::QueryExtentBegin, LogCode::QueryExtentEnd, kLogStep};
inline constexpr ReadMethod kQuery{"GraphicOrvane::Query_Internal", "Query", LogCode::QueryBegin, LogCode::QueryEnd,
                                   kLogStep};

// Codes of the table `queryResultTypes`.
inline constexpr int32_t kStandardResult = 1, kTileResult = 2;

// How many features one answer may hold: the filter's page, else the map service's limit for that kind of result.
HRESULT GetRecordLimit(const GraphicFeatureLayer& layer, const QueryFilter& filter, int32_t* limit,
                       int32_t resultType = 0, bool returnGeometry = true);

}  // namespace orvane
