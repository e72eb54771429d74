#pragma once

#include <atomic>
#include <optional>
#include <span>
#include <string_view>
#include <vector>

#include "com/stream.h"
#include "com/work.h"
#include "host/environment.h"

// The HTTP requests that the host itself makes, and where they may go.
namespace kelvo {

// One http or https request of ours. Redirects are told, not followed.
struct Transfer {
  String url;
  std::vector<String> headers;
  std::optional<std::string_view> body;  // Makes it a POST.
  bool mayReachPrivateAddresses = false;
  int32_t timeoutSeconds = 0;
  const std::atomic<bool>* stop = nullptr;
  // Takes the body of a successful answer; what it throws breaks off and is the transfer's failure.
  Work<void(std::string_view bytes)> receive;
};

struct TransferResult {
  int32_t status = 0;
  String redirect;
};

// Fails only when no whole answer came.
TransferResult Perform(const Transfer& transfer);

// E_INVALIDARG unless it is an http or https address.
String HostOfUrl(std::string_view url);

struct DownloadRules {
  std::span<const String> trustedHosts;  // May be private, and are told who asks.
  const CallerIdentity& caller;
  int64_t limit;
};

// Follows redirects, each under the same rules. It does not commit the stream.
void Download(std::string_view url, const DownloadRules& rules, IStream* target);

}  // namespace kelvo
