#pragma once

#include "host/routes.h"
#include "module/platform.h"

// What the gates of the sibling servers ask. Whether the caller may see and write one version is the geodatabase's
// question, which it asks itself.
namespace orvane {

inline constexpr HRESULT E_OPERATION_NOT_ENABLED = ResultOf(0x80040502);
inline constexpr HRESULT E_OPERATION_NOT_PERMITTED = ResultOf(0x80040505);

// Administrators may, and so does everybody where the host hands out no privileges.
bool CallerMayEdit();

// The rule's word must be among the capabilities, and for editors the caller must have the right to edit.
HRESULT CheckCallRule(const CallRule& rule, std::string_view capabilities);

}  // namespace orvane
