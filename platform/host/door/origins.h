#pragma once

#include "host/configuration.h"
#include "host/http/exchange.h"

namespace kelvo {

// Whether somebody has opened the address in a browser. It may have come in a mail.
bool IsOpenedLink(const HttpRequest& request);

// Whether a browser sent the request for a page that is neither of this server nor of an origin that the configuration
// names. Any page can make a browser do so, with the reach of the machine that it runs on.
bool IsFromForeignPage(const HttpRequest& request, const HostConfiguration& host);

// Whether the request came under a name that a page may have bound to this machine, to pass for one of ours: any but
// the configured ones, when only this machine reaches the host.
bool IsUnderForeignName(const HttpRequest& request, const HostConfiguration& host);

}  // namespace kelvo
