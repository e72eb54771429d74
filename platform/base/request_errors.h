#pragma once

#include <string_view>

#include "com/guid.h"
#include "com/hresult.h"

// Failures that are the client's fault. Their answer has the status 400 where the code would give 500.
namespace kelvo {

// The label of their error information.
inline constexpr Guid kRequestErrorId = "5D0F3C52-7A1E-4B69-9C34-E2B81F6A47D0"_guid;

// As Refuse.
HRESULT RefuseRequest(HRESULT code, std::string_view text);
// With the text "Invalid value for parameter: <key>." `detail` says what would be valid, if anybody can.
HRESULT RefuseParameter(HRESULT code, std::string_view key, std::string_view detail = {});

}  // namespace kelvo
