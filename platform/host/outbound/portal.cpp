#include "base/url_text.h"
#include "host/configuration.h"
#include "host/environment.h"
#include "host/outbound/transfer.h"
#include "host/uploads.h"
#include "json/document.h"
#include "json/vocabulary.h"

namespace kelvo {
namespace {

// <portal>/items/<id> describes an item, <portal>/items/<id>/data is its file.
void FetchItem(std::string_view id, std::string_view suffix, IStream* target) {
  const HostConfiguration* host = RequestScope::Host();
  if (!host || host->portalUrl.empty()) Fail(E_NOTIMPL, "No portal is configured.");
  if (id.empty() || id.starts_with('.') || PercentEncode(id) != id) Fail(E_INVALIDARG, "Invalid item id.");
  const String portal = HostOfUrl(host->portalUrl);
  const String url = host->portalUrl + "/items/" + String(id) + String(suffix);
  Download(url, {{&portal, 1}, IdentityOfCaller(), host->maxUploadSize}, target);
}

}  // namespace

ComPtr<IJSONObject> GetPortalItem(std::string_view id) {
  const ComPtr<IMemoryStream> text = CreateMemoryStream();
  FetchItem(id, "?f=json", text);
  ComPtr<IJSONObject> item = ParseJSON(text->Bytes());
  if (item->Kind(c_name) != JSONKind::text) Fail(E_FAIL, "The portal knows no such item.");
  return item;
}

void DownloadPortalItem(std::string_view id, std::string_view path) {
  const ComPtr<IStream> file = CreateFile(path);
  FetchItem(id, "/data", file);
  ThrowIfFailed(file->Commit());
}

}  // namespace kelvo
