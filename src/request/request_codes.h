#pragma once

#include <cstdint>

#include "module/platform.h"

// The codes of parameters that are one of a few words, beside those of map/query_parameters.h.
namespace orvane {

// Their texts stand in json/vocabulary.h: `TextOf(multipatchOptions, static_cast<int32_t>(option))`.

enum class EditsUploadFormat : int32_t { None = 0, JSON = 1, PBF = 2 };
enum class AppendUploadFormat : int32_t { None = 0, FileGdb = 1, PBF = 2, CSV = 3 };
enum class ServiceEditsOption : int32_t { None = 0, OriginalAndCurrentFeatures = 1 };

}  // namespace orvane
