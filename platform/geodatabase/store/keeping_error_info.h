#pragma once

#include <optional>
#include <utility>

#include "base/deadline.h"
#include "com/error_info.h"

namespace kelvo {

// What is undone because of a failure must not hide that failure's words, nor be broken off by the deadline.
template <class F>
void KeepingErrorInfo(F&& work) noexcept {
  const DeadlineScope unhurried({});
  std::optional<ErrorInfo> kept = TakeErrorInfo();
  Ignore(Guarded(work));
  kept ? SetErrorInfo(std::move(*kept)) : ClearErrorInfo();
}

}  // namespace kelvo
