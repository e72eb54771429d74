#pragma once

#include <functional>
#include <string_view>

#include "com/hresult.h"

namespace kelvo {

class ITable;

// Gives a piece of some bytes; they are good until the next call.
using NextPiece = std::function<std::string_view()>;

// Writes a blob piece by piece into a row that was stored a moment ago, in the same change: handed over whole, SQLite
// has it in memory several times, for the row and for its image in the history. Until then the row holds any other
// value in that field, so that its change is seen.
void WriteLargeValue(ITable& table, int64_t id, std::string_view field, uint64_t size, const NextPiece& next);

}  // namespace kelvo
