#pragma once

#include "module/platform.h"

// What the version management server and the validation server answer to clients in the same process.
namespace orvane {

// What a container may ask a server about its operations. Ours asks nothing.
struct IRESTCallback : IUnknown {
  static constexpr Guid kIids[] = {"5D203D0E-D444-4201-BA8F-4F60FE0E4998"_guid};

  virtual HRESULT HandleCallback() noexcept { return E_NOTIMPL; }
  // S_OK for those that take one.
  virtual HRESULT TakesCallback(std::string_view /*capabilities*/, std::string_view /*resource*/,
                                std::string_view /*operation*/) noexcept {
    return E_NOTIMPL;
  }
};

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
