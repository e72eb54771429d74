#include "host/outbound/transfer.h"

#include <curl/curl.h>
#include <netinet/in.h>

#include <algorithm>
#include <cstring>
#include <memory>

#include "base/text.h"
#include "base/url_text.h"

namespace kelvo {
namespace {

struct Network {
  uint32_t address;
  int bits;
};

// This machine, private and shared networks, link-local (where clouds keep their credentials), multicast, reserved.
constexpr Network kPrivateNetworks[] = {{0x00000000, 8},  {0x0A000000, 8},  {0x64400000, 10}, {0x7F000000, 8},
                                        {0xA9FE0000, 16}, {0xAC100000, 12}, {0xC0000000, 24}, {0xC0A80000, 16},
                                        {0xC6120000, 15}, {0xE0000000, 3}};

bool IsPublic(const curl_sockaddr& target) {
  if (target.family == AF_INET) {
    const uint32_t address = ntohl(reinterpret_cast<const sockaddr_in*>(&target.addr)->sin_addr.s_addr);
    return std::none_of(std::begin(kPrivateNetworks), std::end(kPrivateNetworks), [&](const Network& network) {
      return (address ^ network.address) >> (32 - network.bits) == 0;
    });
  }
  if (target.family != AF_INET6) return false;
  // Global unicast, but not the range that wraps an IPv4 address.
  const uint8_t* bytes = reinterpret_cast<const uint8_t*>(&target.addr) + offsetof(sockaddr_in6, sin6_addr);
  return (bytes[0] & 0xE0) == 0x20 && !(bytes[0] == 0x20 && bytes[1] == 0x02);
}

struct Running {
  const Transfer& transfer;
  CURL* curl;
  bool refusedAddress = false;
  HRESULT received = S_OK;

  int32_t Status() const {
    long status = 0;
    curl_easy_getinfo(curl, CURLINFO_RESPONSE_CODE, &status);
    return static_cast<int32_t>(status);
  }
};

// The address is judged here, after the name was resolved, so that no name can point elsewhere in between.
curl_socket_t OpenSocket(void* context, curlsocktype, curl_sockaddr* target) {
  auto& running = *static_cast<Running*>(context);
  if (running.transfer.mayReachPrivateAddresses || IsPublic(*target)) {
    return socket(target->family, target->socktype | SOCK_CLOEXEC, target->protocol);
  }
  running.refusedAddress = true;
  return CURL_SOCKET_BAD;
}

size_t Receive(char* bytes, size_t, size_t size, void* context) {
  auto& running = *static_cast<Running*>(context);
  if (running.Status() / 100 != 2 || !running.transfer.receive) return 0;
  running.received = Guarded([&] { running.transfer.receive({bytes, size}); });
  return Succeeded(running.received) ? size : 0;
}

int ShallStop(void* context, curl_off_t, curl_off_t, curl_off_t, curl_off_t) {
  const std::atomic<bool>* stop = static_cast<Running*>(context)->transfer.stop;
  return stop && *stop;
}

void SetOptions(Running& running, curl_slist* headers) {
  CURL* curl = running.curl;
  const Transfer& transfer = running.transfer;
  curl_easy_setopt(curl, CURLOPT_URL, transfer.url.c_str());
  curl_easy_setopt(curl, CURLOPT_PROTOCOLS_STR, "http,https");
  curl_easy_setopt(curl, CURLOPT_PROXY, "");  // Behind a proxy we would judge its address, not the target's.
  curl_easy_setopt(curl, CURLOPT_NOSIGNAL, 1L);
  curl_easy_setopt(curl, CURLOPT_HTTPHEADER, headers);
  curl_easy_setopt(curl, CURLOPT_TIMEOUT, long{transfer.timeoutSeconds});
  curl_easy_setopt(curl, CURLOPT_CONNECTTIMEOUT, 15L);
  curl_easy_setopt(curl, CURLOPT_LOW_SPEED_LIMIT, 1L);
  curl_easy_setopt(curl, CURLOPT_LOW_SPEED_TIME, 60L);
  curl_easy_setopt(curl, CURLOPT_OPENSOCKETFUNCTION, OpenSocket);
  curl_easy_setopt(curl, CURLOPT_OPENSOCKETDATA, &running);
  curl_easy_setopt(curl, CURLOPT_WRITEFUNCTION, Receive);
  curl_easy_setopt(curl, CURLOPT_WRITEDATA, &running);
  curl_easy_setopt(curl, CURLOPT_XFERINFOFUNCTION, ShallStop);
  curl_easy_setopt(curl, CURLOPT_XFERINFODATA, &running);
  curl_easy_setopt(curl, CURLOPT_NOPROGRESS, 0L);
  if (transfer.body) {
    curl_easy_setopt(curl, CURLOPT_POSTFIELDSIZE_LARGE, static_cast<curl_off_t>(transfer.body->size()));
    curl_easy_setopt(curl, CURLOPT_POSTFIELDS, transfer.body->data());
  }
}

String RedirectOf(CURL* curl) {
  const char* url = nullptr;
  curl_easy_getinfo(curl, CURLINFO_REDIRECT_URL, &url);
  if (url) return url;
  // A transfer that we broke off has not worked it out.
  curl_header* location = nullptr;
  curl_easy_getinfo(curl, CURLINFO_EFFECTIVE_URL, &url);
  if (curl_easy_header(curl, "Location", 0, CURLH_HEADER, -1, &location) != CURLHE_OK) return {};
  const std::unique_ptr<CURLU, decltype(&curl_url_cleanup)> parts(curl_url(), curl_url_cleanup);
  char* text = nullptr;
  if (curl_url_set(parts.get(), CURLUPART_URL, url, 0) ||
      curl_url_set(parts.get(), CURLUPART_URL, location->value, 0) ||
      curl_url_get(parts.get(), CURLUPART_URL, &text, 0)) {
    return {};
  }
  const std::unique_ptr<char, decltype(&curl_free)> owner(text, curl_free);
  return text;
}

}  // namespace

TransferResult Perform(const Transfer& transfer) {
  static const CURLcode started = curl_global_init(CURL_GLOBAL_DEFAULT);
  const std::unique_ptr<CURL, decltype(&curl_easy_cleanup)> curl(curl_easy_init(), curl_easy_cleanup);
  if (started != CURLE_OK || !curl) Fail(E_OUTOFMEMORY);
  std::unique_ptr<curl_slist, decltype(&curl_slist_free_all)> headers(nullptr, curl_slist_free_all);
  for (const String& header : transfer.headers) {
    if (HasControlCharacter(header)) Fail(E_INVALIDARG, "A header must not hold control characters.");
    headers.reset(curl_slist_append(headers.release(), header.c_str()));
  }

  Running running{transfer, curl.get()};
  SetOptions(running, headers.get());
  const CURLcode code = curl_easy_perform(curl.get());
  ThrowIfFailed(running.received);
  // A body that nobody wants is broken off, which shows as a write error.
  if (code != CURLE_OK && code != CURLE_WRITE_ERROR) {
    if (running.refusedAddress) Fail(E_ACCESSDENIED, "The address lies in a private network.");
    Fail(E_FAIL, Format("The transfer failed: %s.", curl_easy_strerror(code)));
  }
  const int32_t status = running.Status();
  return {status, status / 100 == 3 ? RedirectOf(curl.get()) : ""};
}

String HostOfUrl(std::string_view url) {
  const std::unique_ptr<CURLU, decltype(&curl_url_cleanup)> parts(curl_url(), curl_url_cleanup);
  char* text = nullptr;
  if ((!StartsWithNoCase(url, "http://") && !StartsWithNoCase(url, "https://")) || HasControlCharacter(url) ||
      curl_url_set(parts.get(), CURLUPART_URL, String(url).c_str(), 0) ||
      curl_url_get(parts.get(), CURLUPART_HOST, &text, 0)) {
    Fail(E_INVALIDARG, "Only http and https addresses can be fetched.");
  }
  const std::unique_ptr<char, decltype(&curl_free)> owner(text, curl_free);
  return text;
}

}  // namespace kelvo
