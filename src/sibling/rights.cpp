/*
 * Decides whether a call is open to its caller, first by the service's capabilities and then by
 * the caller's privileges.
 */
#include "sibling/rights.h"

#include "base/caller.h"
#include "host/service_environment.h"

namespace orvane {

bool CallerMayEdit() {
  const Caller& caller = CurrentCaller();
  return !caller.hasPrivileges || caller.isOwner || caller.mayEdit || caller.mayEditFully;
}

HRESULT CheckCallRule(const CallRule& rule, std::string_view capabilities) {
  // Tested first, so a missing capability hides a missing right.
  if (!HasCapability(capabilities, rule.word)) return E_OPERATION_NOT_ENABLED;
  return rule.callers != Callers::Editors || CallerMayEdit() ? S_OK : E_OPERATION_NOT_PERMITTED;
}

}  // namespace orvane
