#include "request/uploads.h"

#include <algorithm>

#include "base/archive.h"
#include "com/stream.h"
#include "host/environment.h"
#include "host/uploads.h"
#include "json/document.h"
#include "json/vocabulary.h"
#include "module/log.h"
#include "request/request_values.h"

namespace orvane {
namespace {

// Data packs to a tenth or a twentieth; an archive made to fill the disk to a thousandth.
constexpr uint64_t kMostSwelling = 100;
constexpr uint64_t kAlwaysUnpacked = 256 << 20;

}  // namespace

HRESULT FetchUpload(std::string_view id, UploadedItemData* item) {
  if (IsUrl(id)) return Refuse(E_FAIL, "Upload id cannot be a URL.");
  UploadItem found;
  RETURN_IF_FAILED(FindUpload(id, &found));
  path file;
  RETURN_IF_FAILED(ResolveInside(found.folder, found.fileName, &file));
  *item = {.fileName = found.fileName, .localPath = file, .size = found.size};
  LogTrace("GraphicOrvaneUtil::UploadedItemData::Load", "The path for the item with Upload id: %s is file: %s.", id,
           item->localPath);
  return S_OK;
}

HRESULT FetchUploadOrUrl(std::string_view id, std::string_view extension, UploadedItemData* item) {
  if (!IsUrl(id)) return FetchUpload(id, item);
  constexpr char kMethod[] = "GraphicOrvaneUtil::DownloadUrlItem";
  UploadedItemData fetched{.fileName = Format("%s.%s", NewGuid(), extension), .folder = std::make_unique<TempFolder>()};
  fetched.localPath = fetched.folder->Path() / fetched.fileName;
  // The query of a signed address is a secret.
  const std::string_view address = SplitOnce(id, '?').first;
  LogTrace("GraphicOrvaneUtil::UploadedItemData::Load", "Item ID: %s is a Url. It is in folder: %s; the format is %s.",
           address, fetched.folder->Path().native(), extension);

  String token, referer;
  RETURN_IF_FAILED(RequestIdentity(&token, &referer));
  LogTrace(kMethod, "Downloading Url: %s in local file: %s; referer: %s.", address, fetched.localPath, referer);
  if (const HRESULT downloaded = DownloadUrl(id, fetched.localPath, token, referer); Failed(downloaded)) {
    LogMessage(kLogFailure, kMethod, LogCode::DownloadFailed, Msg::DownloadFailed, address, fetched.localPath);
    return downloaded;
  }
  RETURN_IF_FAILED(FileSize(fetched.localPath, &fetched.size));
  *item = std::move(fetched);
  return S_OK;
}

HRESULT FetchPortalItem(std::string_view id, UploadedItemData* item) {
  if (id.empty()) return E_INVALIDARG;
  ComPtr<IJSONObject> description;
  RETURN_IF_FAILED(GetPortalItem(id, description.Out()));
  const String name = PathOf(Member<String>(description, c_name).value_or("")).filename();
  if (name.empty() || name == "." || name == "..") return Refuse(E_FAIL, "The portal item has no file name.");

  UploadedItemData fetched{.fileName = name, .folder = std::make_unique<TempFolder>()};
  fetched.localPath = fetched.folder->Path() / SafeFileName(name);
  RETURN_IF_FAILED(DownloadPortalItem(id, fetched.localPath));
  RETURN_IF_FAILED(FileSize(fetched.localPath, &fetched.size));
  *item = std::move(fetched);
  return S_OK;
}

HRESULT OpenUpload(std::string_view id, IStream** stream, uint64_t* size) {
  UploadedItemData item;
  RETURN_IF_FAILED(FetchUpload(id, &item));
  if (Failed(OpenFile(item.localPath, stream))) return E_FAIL;
  if (size) *size = item.size;
  return S_OK;
}

HRESULT OpenUploadedJson(std::string_view id, IJSONObject** json, uint64_t* size) {
  ComPtr<IStream> stream;
  RETURN_IF_FAILED(OpenUpload(id, stream.Out(), size));
  return ReadJSON(stream, json);
}

HRESULT UnpackUploadedZip(const path& archive, const TempFolder& folder) {
  if (archive.empty()) return E_INVALIDARG;
  if (!EndsWithNoCase(archive.native(), ".zip")) return E_FAIL;
  uint64_t packed = 0;
  RETURN_IF_FAILED(FileSize(archive, &packed));
  return Unzip(archive, folder.Path(), std::max(kAlwaysUnpacked, kMostSwelling * packed));
}

HRESULT FindGdbFolder(const path& folder, path* found) {
  std::vector<path> entries;
  RETURN_IF_FAILED(ListFolder(folder, &entries));
  for (const path& entry : entries) {
    if (entry.filename().native().find(".gdb") == String::npos) continue;
    *found = entry;
    return S_OK;
  }
  return S_FALSE;
}

}  // namespace orvane
