#pragma once

#include "com/hresult.h"

// Who makes the current request, and with which rights.
namespace kelvo {

struct Caller {
  // Empty for anonymous callers.
  String user;
  // Owner of the service or administrator; false when in doubt.
  bool isOwner = false;
  // The rights below count only with this.
  bool hasPrivileges = false;
  bool mayEdit = false;
  // Grants create, update and delete whenever the service offers one of them.
  bool mayEditFully = false;
  bool mayEditIndoors = false;
  bool mayManageVersions = false;
};

// Who asks on this thread; outside a request all is empty.
const Caller& CurrentCaller() noexcept;
// For RequestScope alone. The user "null" is nobody.
void SetCaller(Caller caller) noexcept;

}  // namespace kelvo
