#pragma once

#include <string>

#include "base/bundle.h"

namespace kelvo::models {

// The picture at this width, in its own format, which its name tells. Empty when it is no wider. Failures are thrown,
// or end the process.
std::string ShrinkPicture(const BundleEntry& picture, int width);

}  // namespace kelvo::models
