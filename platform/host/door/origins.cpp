#include "host/door/origins.h"

#include <algorithm>

#include "base/text.h"

namespace kelvo {
namespace {

// Host and port. The scheme is left out, since a proxy in front may speak TLS.
std::string_view AuthorityOf(std::string_view url) { return SplitOnce(SplitOnce(url, "://").second, '/').first; }

}  // namespace

bool IsFromForeignPage(const HttpRequest& request, const HostConfiguration& host) {
  const std::string_view origin = request.Header("Origin");
  if (origin.empty()) {
    // Images, scripts and links name no origin. The same site is also another port of this machine.
    const std::string_view site = request.Header("Sec-Fetch-Site");
    return site == "cross-site" || site == "same-site";
  }
  if (std::ranges::count(host.allowedOrigins, origin) > 0) return false;
  const std::string_view authority = AuthorityOf(origin);
  return authority.empty() ||
         !(EqualNoCase(authority, request.Header("Host")) || EqualNoCase(authority, AuthorityOf(host.publicUrl)));
}

}  // namespace kelvo
