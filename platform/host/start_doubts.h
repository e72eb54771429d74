#pragma once

#include <vector>

#include "com/unknown.h"

namespace kelvo {

// What is not right with a service that runs all the same. The hosted map service collects it while the extensions
// start, and the host tells it to whoever starts the program.
struct IStartDoubts : IUnknown {
  static constexpr Guid kIids[] = {"8D2F60B7-41C9-4E3A-9B15-6A7E0C93D2F4"_guid};

  virtual std::vector<String>& StartDoubts() noexcept = 0;
};

}  // namespace kelvo
