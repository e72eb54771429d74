#pragma once

#include <string>

namespace kelvo {

// For the start of a program. Left alone, the allocator raises its first limit with each large block that is freed,
// keeps what follows in its pools, and never gives it back: after thirty requests of 30 MB these held 2 GB.
void GiveLargeBlocksBack();

// Gives back the old pages as they are copied.
void MoveToLargerRoom(std::string* text);

// A string that grows by itself is in memory twice while it moves, and each time its pages are new. Whoever appends to
// one that may become very large calls this between the pieces.
inline void KeepRoom(std::string* text) {
  constexpr size_t kLarge = 1 << 20, kRoom = 1 << 20;
  if (text->size() >= kLarge && text->capacity() - text->size() < kRoom) [[unlikely]]
    MoveToLargerRoom(text);
}

}  // namespace kelvo
