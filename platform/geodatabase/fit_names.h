#pragma once

#include <string_view>

#include "sql/fields.h"

// Names as other formats take them: letters, digits and underscores, and no digit in front.
namespace kelvo {

// For the files of a layer, without an extension.
String FitFileName(std::string_view name);
// For a file whose names have at most that many bytes. One that is taken gets "_1", "_2" behind it.
void FitFieldNames(size_t mostBytes, Fields* fields);

}  // namespace kelvo
