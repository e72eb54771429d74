#pragma once

#include <string_view>

#include "com/hresult.h"

namespace kelvo {

// Who asks: the peer, or whom a proxy on this machine names last in X-Forwarded-For. Anybody else could name anyone. Of
// an IPv6 address only the network, all of which one client may have.
String ClientAddressOf(const String& peer, std::string_view forwardedFor);

}  // namespace kelvo
