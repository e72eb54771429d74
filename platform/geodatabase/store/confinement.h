#pragma once

#include <cstdint>

#include "base/sqlite.h"

namespace kelvo {

// Keeps a connection to a stranger's file to the stored rows. Before its first statement; `stepsLeft` must outlive it.
void Confine(SqliteConnection& connection, const String& file, int64_t* stepsLeft);

}  // namespace kelvo
