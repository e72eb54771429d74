#pragma once

#include "base/bundle.h"

// What keeps a hostile file from harming the machine. Both throw what they cannot bring about.
namespace kelvo::models {

// Memory, time and the size of the answer.
void LimitResources(const Limits& limits);
// From now on the process can compute and write to the files that it has open, and nothing else.
void GiveUpSystemCalls();

}  // namespace kelvo::models
