#pragma once

#include <string_view>

#include "com/hresult.h"

// How the host logs its own failures.
namespace kelvo {

inline constexpr int32_t kHostFailureCode = 16000;
inline constexpr int32_t kHostWarningCode = 16001;
inline constexpr int32_t kHostInformationCode = 16002;
inline constexpr int32_t kHostAccessCode = 16010;

// The thread's error text, which is taken away, else that of the code.
String TakeFailureText(HRESULT failure);

// For work that goes on without what failed: one warning, "<what>: <why>". Nothing for a success.
void WarnIfFailed(HRESULT result, std::string_view what);

}  // namespace kelvo
