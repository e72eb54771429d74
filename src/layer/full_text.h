#pragma once

#include "module/platform.h"

namespace kelvo {
struct IJSONObject;
struct QueryFilter;
}  // namespace kelvo

namespace orvane {

class GraphicFeatureLayer;

// Adds the entries of "fullText" to the filter; S_OK also when absent, S_FALSE for no entries. A search that would
// touch a hidden or unindexed field, or cannot be read, is E_FAIL with its words in the error information and the log.
HRESULT AddFullTextSearchExpressionToQueryFilter(IJSONObject* input, const GraphicFeatureLayer& layer,
                                                 QueryFilter* filter);

// "fullTextSearchableFields": the indexed fields that are not hidden.
void AddFullTextSearchableFields(IJSONObject* json, const GraphicFeatureLayer& layer);

}  // namespace orvane
