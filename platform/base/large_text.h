#pragma once

#include <string>

namespace kelvo {

// Gives back the old pages as they are copied.
void MoveToDoubleRoom(std::string* text);

// A string that grows by itself is in memory twice while it moves. Whoever appends to one that may become very large
// calls this between the pieces.
inline void KeepRoom(std::string* text) {
  constexpr size_t kLarge = 16 << 20, kRoom = 1 << 20;
  if (text->size() >= kLarge && text->capacity() - text->size() < kRoom) [[unlikely]]
    MoveToDoubleRoom(text);
}

}  // namespace kelvo
