#pragma once

// Stored shapes as the files of other programs take them.

#include <string_view>

#include "geometry/projection.h"

namespace kelvo {

// Projected (`projector` may be null), arcs as chords, outer rings counter-clockwise and holes clockwise. It reads into
// the memory of `shape`, whose reference says how fine the chords are. No bytes, or a shape without a place in the
// projector's target, give an empty shape.
void ReadPlainShape(std::string_view stored, const Projector* projector, Shape* shape);

}  // namespace kelvo
