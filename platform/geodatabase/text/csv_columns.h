#pragma once

#include "base/files.h"
#include "sql/fields.h"

namespace kelvo {

// Reads the whole file: the names from its header, the types from all its values.
HRESULT SurveyColumns(const path& file, Fields* fields, int64_t* rowCount);

}  // namespace kelvo
