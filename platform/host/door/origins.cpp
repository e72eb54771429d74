#include "host/door/origins.h"

#include <arpa/inet.h>

#include <algorithm>

#include "base/text.h"

namespace kelvo {
namespace {

// Host and port. The scheme is left out, since a proxy in front may speak TLS.
std::string_view AuthorityOf(std::string_view url) { return SplitOnce(SplitOnce(url, "://").second, '/').first; }

std::string_view WithoutPort(std::string_view authority) {
  return authority.ends_with(']') ? authority : authority.substr(0, authority.rfind(':'));
}

bool IsAddress(const String& name) {
  in_addr parsed{};
  return name.starts_with('[') || inet_pton(AF_INET, name.c_str(), &parsed) == 1;
}

bool IsOnlyLocal(std::string_view address) {
  return address.starts_with("127.") || address == "::1" || EqualNoCase(address, "localhost");
}

}  // namespace

bool IsOpenedLink(const HttpRequest& request) {
  return request.Method() == "GET" && request.Header("Sec-Fetch-Mode") == "navigate";
}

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

bool IsUnderForeignName(const HttpRequest& request, const HostConfiguration& host) {
  // A browser always sends one.
  const String name(WithoutPort(request.Header("Host")));
  if (!IsOnlyLocal(host.address) || name.empty() || EqualNoCase(name, "localhost") || IsAddress(name)) return false;
  const auto isName = [&](std::string_view url) { return EqualNoCase(WithoutPort(AuthorityOf(url)), name); };
  return !isName(host.publicUrl) && std::ranges::none_of(host.allowedOrigins, isName);
}

}  // namespace kelvo
