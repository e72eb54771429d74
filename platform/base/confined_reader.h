#pragma once

#include <span>

#include "base/bundle.h"
#include "com/hresult.h"

namespace kelvo {

// Hostile files are read by kelvo-models, a process that may crash. It gets the files and the words of `command`, as
// base/bundle.h tells.
struct ConfinedReading {
  // 128 and more: the number of the signal that has ended it. Negative: it took too long.
  int32_t exitCode = 0;
  // The process may have been taken over, so this is trusted no more than the files.
  String answer;
};

// Throws when the time of the request is up.
ConfinedReading ReadConfined(std::span<const models::BundleEntry> files, std::span<const String> command,
                             const models::Limits& limits);

}  // namespace kelvo
