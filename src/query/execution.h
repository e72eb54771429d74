#pragma once

#include <vector>

#include "layer/queries.h"
#include "module/table_descriptions.h"

// One read of one layer, for REST, SOAP and COM alike: each traces the call, checks the version, asks as the request's
// caller (whatever `query.userName` holds) and logs a failure. An unknown layer is E_INVALIDARG with its words.
namespace orvane {

class GraphicOrvane;

// Rows are always the newest committed, so all that is left to do before a read is to see that the caller may have the
// version. E_NO_SUCH_VERSION with words for the client; S_OK for a past moment and where no data has versions.
HRESULT RefreshVersion(const GraphicOrvane& service, std::string_view version, Moment moment = -1);

HRESULT GetCount_Internal(const GraphicOrvane& service, int32_t layerId, LayerQuery query, int64_t* count);
HRESULT QueryIDs_Internal(const GraphicOrvane& service, int32_t layerId, LayerQuery query, std::vector<int64_t>* ids,
                          bool* exceeded);
HRESULT QueryExtent_Internal(const GraphicOrvane& service, int32_t layerId, LayerQuery query, int64_t* count,
                             Envelope* extent);

// The rows as objects, as many as GetRecordLimit allows in place of `options.maxRecordCount`.
HRESULT Query_Internal(const GraphicOrvane& service, int32_t layerId, LayerQuery query, DataObjectOptions options,
                       DataObjects* objects, bool* exceeded);
// The rows as a cursor, which gives one beyond the filter's page.
HRESULT QueryCursor_Internal(const GraphicOrvane& service, int32_t layerId, LayerQuery query, ICursor** cursor);

// The sum over the layers, each under its own definition expression. `geometry` may be null.
HRESULT GetServiceObjectCount_Internal(const GraphicOrvane& service, std::string_view version,
                                       const ZRNTableDescriptions& layers, const Shape* geometry, int64_t* count);

// Codes of the table `queryResultTypes`.
inline constexpr int32_t kStandardResult = 1, kTileResult = 2;

// How many features one answer may hold: the filter's page, else the map service's limit for that kind of result.
HRESULT GetRecordLimit(const GraphicOrvane& service, int32_t layerId, const QueryFilter& filter, int32_t resultType,
                       bool returnGeometry, int32_t* limit);

}  // namespace orvane
