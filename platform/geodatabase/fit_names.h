#pragma once

#include <string_view>

#include "sql/fields.h"

// Names that are valid and unique in a workspace: letters, digits and underscores, no digit in front, and "_1", "_2"
// behind one that is taken.
namespace kelvo {

struct IWorkspace;

// For a text file it is the name without the extension.
HRESULT FitTableName(IWorkspace* target, std::string_view name, String* fit);
// The same for a file whose names have at most that many bytes, their number included.
void FitFieldNames(size_t mostBytes, Fields* fields);

}  // namespace kelvo
