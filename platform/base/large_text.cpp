#include "base/large_text.h"

#include <malloc.h>
#include <sys/mman.h>
#include <unistd.h>

#include <algorithm>
#include <cstdint>

namespace kelvo {

void GiveLargeBlocksBack() {
  mallopt(M_MMAP_THRESHOLD, 1 << 20);
  mallopt(M_TRIM_THRESHOLD, 2 << 20);
}

void MoveToLargerRoom(std::string* text) {
  // Most large answers fit in without another move, and pages that nobody has touched cost nothing.
  constexpr size_t kLeast = 64 << 20;
  constexpr size_t kPiece = 1 << 20;
  const auto pageSize = static_cast<uintptr_t>(sysconf(_SC_PAGESIZE));
  std::string larger;
  larger.reserve(std::max(kLeast, 2 * text->capacity()));

  // Only whole pages inside the text are given back: those at its ends hold the allocator's own records too.
  const auto start = reinterpret_cast<uintptr_t>(text->data());
  uintptr_t released = (start + pageSize - 1) / pageSize * pageSize;
  while (larger.size() < text->size()) {
    larger.append(*text, larger.size(), kPiece);
    const uintptr_t copied = (start + larger.size()) / pageSize * pageSize;
    if (copied <= released) continue;
    madvise(reinterpret_cast<void*>(released), copied - released, MADV_DONTNEED);
    released = copied;
  }
  text->swap(larger);
}

}  // namespace kelvo
