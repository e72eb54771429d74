#pragma once

#include <vector>

#include "module/platform.h"

namespace kelvo {
class IJSONObject;
struct QueryFilter;
struct TextSearch;
}  // namespace kelvo

namespace orvane {

class GraphicFeatureLayer;

// Adds the entries of "fullText" to the filter. A search that would touch a hidden or unindexed field is E_FAIL with
// its words in the error information and the log.
void AddTextSearch(std::vector<TextSearch> entries, const GraphicFeatureLayer& layer, QueryFilter& filter);

// "fullTextSearchableFields": the indexed fields that are not hidden.
void AddFullTextSearchableFields(IJSONObject* json, const GraphicFeatureLayer& layer);

}  // namespace orvane
