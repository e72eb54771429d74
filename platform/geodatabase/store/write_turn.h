#pragma once

#include <chrono>

#include "com/hresult.h"
#include "com/unknown.h"

namespace kelvo {

// The writers of this process get at a file in the order in which they ask. SQLite alone lets those who wait sleep ever
// longer, so that under a steady stream of edits the newcomers win and the oldest request fails at last.
class WriteTurn {
 public:
  WriteTurn() = default;
  WriteTurn(const WriteTurn&) = delete;
  WriteTurn& operator=(const WriteTurn&) = delete;
  ~WriteTurn() { End(); }

  // False when the time is up. Who has his turn already keeps it.
  bool Await(const String& file, std::chrono::milliseconds limit);
  void End() noexcept;

 private:
  // Empty unless it waits or writes.
  String m_file;
};

}  // namespace kelvo
