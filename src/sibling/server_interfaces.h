#pragma once

#include "module/platform.h"

// The own interfaces of the version management server and of the validation server, for clients in the same process.
namespace orvane {

struct IVersionManagementServer : IUnknown {
  static constexpr Guid kIids[] = {"F42A7713-F4F3-44F0-9954-5076EB6844C4"_guid};

  // Learns the layers of a map server, which must outlive it.
  virtual HRESULT Connect(IUnknown* mapServer) noexcept = 0;
};

struct IValidationServer : IUnknown {
  static constexpr Guid kIids[] = {"78CFAFB9-6542-4EDC-BF3F-A5E1CF02C87D"_guid};

  virtual HRESULT Connect(IUnknown* mapServer) noexcept = 0;
};

}  // namespace orvane
