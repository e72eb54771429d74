#pragma once

#include <cstdint>

#include "base/files.h"

// What is no edit may fill a disk only up to its last tenth, in which edits are still saved.
namespace kelvo {

// Many small files use up a disk, too.
struct DiskShortage {
  uint64_t bytes = 0, files = 0;

  explicit operator bool() const { return bytes > 0 || files > 0; }
};

// What is lacking on the disk of that folder when so many tenths of it are to stay free after so many more bytes.
DiskShortage ShortageOf(const path& folder, uint64_t tenths, uint64_t bytes);
// Whether so many bytes more would reach into it, on the disk of that folder.
bool ReachesLastTenth(const path& folder, uint64_t bytes = 0);

// While it lives, a statement of this thread fails when it sorts more than there is room for.
class SortingLimit {
 public:
  SortingLimit();
  SortingLimit(const SortingLimit&) = delete;
  ~SortingLimit();

  // Of this thread; false without one.
  static bool IsSet();
  static bool HasStruck();
  // Looks at the disk.
  static bool Strikes();

 private:
  SortingLimit* const m_outer;
  bool m_hasStruck = false;
};

}  // namespace kelvo
