#include <algorithm>

#include "base/text.h"
#include "host/configuration.h"
#include "host/environment.h"
#include "host/outbound/transfer.h"

namespace kelvo {
namespace {

constexpr int kMostRedirects = 8;
constexpr int32_t kLongestDownloadSeconds = 3600;

// Aims the transfer at that address.
void Aim(Transfer& transfer, const String& url, const DownloadRules& rules) {
  const String host = HostOfUrl(url);
  const bool isTrusted = std::any_of(rules.trustedHosts.begin(), rules.trustedHosts.end(),
                                     [&](const String& trusted) { return EqualNoCase(trusted, host); });
  const auto& [token, referer] = rules.caller;
  transfer.url = url;
  transfer.mayReachPrivateAddresses = isTrusted;
  transfer.headers.clear();
  if (isTrusted && !token.empty()) transfer.headers.push_back(Format("Authorization: Bearer %s", token));
  if (isTrusted && !referer.empty()) transfer.headers.push_back(Format("Referer: %s", referer));
}

}  // namespace

void Download(std::string_view url, const DownloadRules& rules, IStream* target) {
  int64_t size = 0;
  Transfer transfer{.timeoutSeconds = kLongestDownloadSeconds};
  transfer.receive = [&](std::string_view bytes) {
    size += static_cast<int64_t>(bytes.size());
    if (size > rules.limit) Fail(E_FAIL, Format("The download is larger than %d bytes.", rules.limit));
    ThrowIfFailed(WriteBytes(target, bytes));
  };
  TransferResult result{.redirect = String(url)};
  for (int redirects = 0; redirects <= kMostRedirects; ++redirects) {
    Aim(transfer, result.redirect, rules);
    result = Perform(transfer);
    if (result.status / 100 == 2) return;
    if (result.redirect.empty()) Fail(E_FAIL, Format("The download failed with status %d.", result.status));
  }
  Fail(E_FAIL, "The download was redirected too often.");
}

void DownloadUrl(std::string_view url, std::string_view path, const CallerIdentity& caller) {
  static const HostConfiguration kWithoutHost;
  const HostConfiguration& host = RequestScope::Host() ? *RequestScope::Host() : kWithoutHost;
  const ComPtr<IStream> file = CreateFile(path);
  Download(url, {host.downloadHosts, caller, host.maxUploadSize}, file);
  ThrowIfFailed(file->Commit());
}

}  // namespace kelvo
