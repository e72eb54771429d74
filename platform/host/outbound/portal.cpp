#include "base/url_text.h"
#include "com/error_info.h"
#include "host/configuration.h"
#include "host/environment.h"
#include "host/outbound/transfer.h"
#include "host/uploads.h"
#include "json/document.h"
#include "json/vocabulary.h"

namespace kelvo {
namespace {

// <portal>/items/<id> describes an item, <portal>/items/<id>/data is its file.
HRESULT FetchItem(std::string_view id, std::string_view suffix, IStream* target) {
  const HostConfiguration* host = RequestScope::Host();
  if (!host || host->portalUrl.empty()) return Refuse(E_NOTIMPL, "No portal is configured.");
  if (id.empty() || id.starts_with('.') || PercentEncode(id) != id) return Refuse(E_INVALIDARG, "Invalid item id.");
  String portal, token, referer;
  RETURN_IF_FAILED(HostOfUrl(host->portalUrl, &portal));
  RETURN_IF_FAILED(RequestIdentity(&token, &referer));
  const String url = host->portalUrl + "/items/" + String(id) + String(suffix);
  return Download(url, {{&portal, 1}, token, referer, host->maxUploadSize}, target);
}

}  // namespace

HRESULT GetPortalItem(std::string_view id, IJSONObject** item) {
  if (!item) return E_POINTER;
  *item = nullptr;
  ComPtr<IMemoryStream> text;
  ComPtr<IJSONObject> json;
  RETURN_IF_FAILED(CreateMemoryStream(text.Out()));
  RETURN_IF_FAILED(FetchItem(id, "?f=json", text));
  RETURN_IF_FAILED(ParseJSON(text->Bytes(), json.Out()));
  return json->Kind(c_name) == JSONKind::text ? json.CopyTo(item) : Refuse(E_FAIL, "The portal knows no such item.");
}

HRESULT DownloadPortalItem(std::string_view id, std::string_view path) {
  ComPtr<IStream> file;
  RETURN_IF_FAILED(CreateFile(path, file.Out()));
  RETURN_IF_FAILED(FetchItem(id, "/data", file));
  return file->Commit();
}

}  // namespace kelvo
