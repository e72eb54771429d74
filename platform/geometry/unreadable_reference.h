#pragma once

#include "geometry/reference.h"

// The reference of data whose definition cannot be read: their coordinates mean something, but nobody knows what.
namespace kelvo {

// Of the unknown kind, but nothing is projected from it or to it: that fails with E_INVALIDARG.
ComPtr<ISpatialReference> UnreadableReference(String name, String reason);
// Empty for all other references.
const String& ReasonUnreadable(ISpatialReference* reference);

}  // namespace kelvo
