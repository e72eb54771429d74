#include <algorithm>

#include "base/text.h"
#include "com/error_info.h"
#include "host/configuration.h"
#include "host/environment.h"
#include "host/outbound/transfer.h"

namespace kelvo {
namespace {

constexpr int kMostRedirects = 8;
constexpr int32_t kLongestDownloadSeconds = 3600;

HRESULT Address(const String& url, const DownloadRules& rules, Transfer* transfer) {
  String host;
  RETURN_IF_FAILED(HostOfUrl(url, &host));
  const bool isTrusted = std::any_of(rules.trustedHosts.begin(), rules.trustedHosts.end(),
                                     [&](const String& trusted) { return EqualNoCase(trusted, host); });
  transfer->url = url;
  transfer->mayReachPrivateAddresses = isTrusted;
  transfer->headers.clear();
  if (isTrusted && !rules.token.empty()) transfer->headers.push_back(Format("Authorization: Bearer %s", rules.token));
  if (isTrusted && !rules.referer.empty()) transfer->headers.push_back(Format("Referer: %s", rules.referer));
  return S_OK;
}

}  // namespace

HRESULT Download(std::string_view url, const DownloadRules& rules, IStream* target) {
  int64_t size = 0;
  Transfer transfer{.timeoutSeconds = kLongestDownloadSeconds};
  transfer.receive = [&](std::string_view bytes) {
    size += static_cast<int64_t>(bytes.size());
    if (size > rules.limit) return Refuse(E_FAIL, Format("The download is larger than %d bytes.", rules.limit));
    return WriteBytes(target, bytes);
  };
  TransferResult result{.redirect = String(url)};
  for (int redirects = 0; redirects <= kMostRedirects; ++redirects) {
    RETURN_IF_FAILED(Address(result.redirect, rules, &transfer));
    RETURN_IF_FAILED(Perform(transfer, &result));
    if (result.status / 100 == 2) return S_OK;
    if (result.redirect.empty()) return Refuse(E_FAIL, Format("The download failed with status %d.", result.status));
  }
  return Refuse(E_FAIL, "The download was redirected too often.");
}

HRESULT DownloadUrl(std::string_view url, std::string_view path, std::string_view token, std::string_view referer) {
  static const HostConfiguration kWithoutHost;
  const HostConfiguration& host = RequestScope::Host() ? *RequestScope::Host() : kWithoutHost;
  ComPtr<IStream> file;
  RETURN_IF_FAILED(CreateFile(path, file.Out()));
  RETURN_IF_FAILED(Download(url, {host.downloadHosts, token, referer, host.maxUploadSize}, file));
  return file->Commit();
}

}  // namespace kelvo
