#pragma once

#include <span>

#include "base/collections.h"
#include "module/platform.h"

// Object ids for callers in the same process, of whom the older ones know only 32 bits.
namespace orvane {

// E_ID_TOO_LARGE and -1 for what does not fit.
HRESULT Narrow(int64_t wide, int32_t* narrow);
// An ILongArray, which throws E_ID_TOO_LARGE too, or an ILongLongArray.
template <class List>
ComPtr<List> MakeIdList(std::span<const int64_t> ids);
template <>
ComPtr<ILongArray> MakeIdList(std::span<const int64_t> ids);
template <>
ComPtr<ILongLongArray> MakeIdList(std::span<const int64_t> ids);

}  // namespace orvane
