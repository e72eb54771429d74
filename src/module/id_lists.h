#pragma once

#include <span>

#include "base/collections.h"
#include "module/platform.h"

// Object ids for callers in the same process, of whom the older ones know only 32 bits.
namespace orvane {

// E_ID_TOO_LARGE and -1 for what does not fit.
HRESULT Narrow(int64_t wide, int32_t* narrow);
HRESULT MakeIdList(std::span<const int64_t> ids, ILongArray** list);
HRESULT MakeIdList(std::span<const int64_t> ids, ILongLongArray** list);

}  // namespace orvane
