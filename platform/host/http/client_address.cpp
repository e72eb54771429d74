/*
 * Reduces the address of a client to one comparable text, and believes a forwarded one only from a
 * loopback peer.
 */
#include "host/http/client_address.h"

#include <arpa/inet.h>

#include <algorithm>

#include "base/text.h"

namespace kelvo {
namespace {

// Empty for what is no address.
String NetworkOf(const String& address) {
  in_addr four{};
  if (inet_pton(AF_INET, address.c_str(), &four) == 1) return address;
  in6_addr six{};
  if (inet_pton(AF_INET6, address.c_str(), &six) != 1) return {};
  char text[INET6_ADDRSTRLEN] = {};
  if (IN6_IS_ADDR_V4MAPPED(&six)) return inet_ntop(AF_INET, six.s6_addr + 12, text, sizeof text);
  std::fill(six.s6_addr + 8, six.s6_addr + 16, uint8_t{0});
  return inet_ntop(AF_INET6, &six, text, sizeof text);
}

}  // namespace

String ClientAddressOf(const String& peer, std::string_view forwardedFor) {
  const String own = NetworkOf(peer);
  // NetworkOf has turned "::1" into "::", so the peer itself is compared.
  if (!own.starts_with("127.") && peer != "::1") return own;
  // Without a comma, npos + 1 wraps to 0 and the whole text is taken.
  const String named = NetworkOf(String(Trim(forwardedFor.substr(forwardedFor.rfind(',') + 1))));
  return named.empty() ? own : named;
}

}  // namespace kelvo
