#pragma once

#include <cstdio>
#include <cstdlib>
#include <string_view>

#include "com/error_info.h"

namespace kelvo {

// Each program defines it: hands the bytes to its reader, and checks what must hold of whatever the reader takes.
void Feed(std::string_view bytes);

inline void Require(bool holds, const char* promise) {
  if (holds) return;
  std::fprintf(stderr, "Broken: %s\n", promise);
  std::abort();
}

}  // namespace kelvo

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  kelvo::Feed({reinterpret_cast<const char*>(data), size});
  kelvo::ClearErrorInfo();
  return 0;
}
