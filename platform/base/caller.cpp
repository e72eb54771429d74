/*
 * Keeps one caller for each thread, and stores the user name "null" as an empty one.
 */
#include "base/caller.h"

namespace kelvo {

namespace {

thread_local Caller t_caller;

}  // namespace

const Caller& CurrentCaller() noexcept { return t_caller; }

void SetCaller(Caller caller) noexcept {
  if (caller.user == "null") caller.user.clear();
  t_caller = std::move(caller);
}

}  // namespace kelvo
