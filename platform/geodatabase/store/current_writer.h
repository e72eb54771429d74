#pragma once

#include "com/hresult.h"

namespace kelvo {

// Who of the other processes holds the write lock of a database in WAL mode: "A job of this server" or "'ogr2ogr'".
// Empty when there is none, or the system does not tell.
String CurrentWriter(const String& file);

}  // namespace kelvo
