#pragma once

#include "geodatabase/feature_writers.h"

// The results of an analysis as feature sets without geometry, in the forms of a layer's query.
namespace kelvo {

enum class ResultFormat { Json, GeoJson, Pbf };

// Case is ignored; what is neither "geojson" nor "pbf" is JSON.
ResultFormat ResultFormatOf(std::string_view format);

// At most `pageSize` rows, and a mark when the cursor has more. `described` gives its columns their names and aliases.
String WriteResultSet(ResultFormat format, ICursor& rows, const Fields& described, int64_t pageSize, RowHook hook);
// One row with one whole number.
String WriteResultNumber(ResultFormat format, const String& name, int32_t number);
String WriteResultCount(ResultFormat format, int64_t count);

}  // namespace kelvo
