#pragma once

#include <string_view>

#include "com/unknown.h"

namespace kelvo {

class IWorkspace;

// Opens a GeoPackage or a geodatabase folder that a client sent, for reading the rows of its tables. Nothing is
// written, no file beside it is read, and none of the SQL in it runs: it has no views and no spatial or full-text
// search. Reading fails once it has taken far more steps than a sound file of that size needs.
ComPtr<IWorkspace> OpenUntrustedWorkspace(std::string_view path);

}  // namespace kelvo
