#pragma once

#include "com/hresult.h"

namespace kelvo {

// The frame of an interface method that hands out an object: `out` is checked, and null unless `work` sets it.
template <class Interface, class F>
HRESULT GuardedOut(Interface** out, F&& work) noexcept {
  if (!out) return E_POINTER;
  *out = nullptr;
  return Guarded(work);
}

}  // namespace kelvo
