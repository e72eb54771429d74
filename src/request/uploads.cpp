/*
 * Turns an upload id, a URL or a portal item into a local file with its name and size. An upload
 * is used where it lies, while a download goes into a temporary folder owned by the returned
 * UploadedItemData, so its path is good only as long as that object lives. OpenUpload and
 * OpenUploadedJson build on FetchUpload; archives are unpacked into a folder that the caller
 * supplies.
 */
#include "request/uploads.h"

#include <algorithm>

#include "base/archive.h"
#include "host/environment.h"
#include "host/uploads.h"
#include "json/vocabulary.h"
#include "module/log.h"
#include "request/request_values.h"

namespace orvane {
namespace {

// Data packs to a tenth or a twentieth; an archive made to fill the disk to a thousandth.
constexpr uint64_t kMostSwelling = 100;
// 256 MiB, granted however small the archive is, so that a tiny file that packs very well is not
// refused for its ratio alone.
constexpr uint64_t kAlwaysUnpacked = 256 << 20;

}  // namespace

UploadedItemData FetchUpload(std::string_view id) {
  // OpenUpload relies on this too: of the functions that take an upload id, only FetchUploadOrUrl
  // downloads from a URL.
  if (IsUrl(id)) Fail(E_FAIL, "Upload id cannot be a URL.");
  const UploadItem found = FindUpload(id);
  const path file = ResolveInside(found.folder, found.fileName);
  LogTrace("GraphicOrvaneUtil::UploadedItemData::Load", "The path for the item with Upload id: %s is file: %s.", id,
           file.native());
  return {.fileName = found.fileName, .localPath = file, .size = found.size};
}

UploadedItemData FetchUploadOrUrl(std::string_view id, std::string_view extension) {
  if (!IsUrl(id)) return FetchUpload(id);
  constexpr char kDownloadUrlItem[] = "GraphicOrvaneUtil::DownloadUrlItem";
  // The name is a new GUID with the given extension, so no part of the URL gets into the local
  // path.
  UploadedItemData fetched{.fileName = Format("%s.%s", NewGuid(), extension), .folder = std::make_unique<TempFolder>()};
  fetched.localPath = fetched.folder->Path() / fetched.fileName;
  // The query of a signed address is a secret.
  const std::string_view address = SplitOnce(id, '?').first;
  LogTrace("GraphicOrvaneUtil::UploadedItemData::Load", "Item ID: %s is a Url. It is in folder: %s; the format is %s.",
           address, fetched.folder->Path().native(), extension);

  const CallerIdentity caller = IdentityOfCaller();
  LogTrace(kDownloadUrlItem, "Downloading Url: %s in local file: %s; referer: %s.", address, fetched.localPath,
           caller.referer);
  // The download needs the whole URL with its query, while the log gets only the shortened
  // address. Guarded holds the error back until it is logged; Fail then throws it, and the
  // temporary folder goes with `fetched`.
  if (const HRESULT downloaded = Guarded([&] { DownloadUrl(id, fetched.localPath, caller); }); Failed(downloaded)) {
    LogMessage(kLogFailure, kDownloadUrlItem, LogCode::DownloadFailed, Msg::DownloadFailed, address, fetched.localPath);
    Fail(downloaded);
  }
  fetched.size = FileSize(fetched.localPath);
  return fetched;
}

UploadedItemData FetchPortalItem(std::string_view id) {
  if (id.empty()) Fail(E_INVALIDARG);
  const ComPtr<IJSONObject> description = GetPortalItem(id);
  // Directories are dropped: "a/b.zip" gives "b.zip", and "a/" gives an empty name, which is
  // refused below.
  const String name = PathOf(Member<String>(description, c_name).value_or("")).filename();
  if (name.empty() || name == "." || name == "..") Fail(E_FAIL, "The portal item has no file name.");

  UploadedItemData fetched{.fileName = name, .folder = std::make_unique<TempFolder>()};
  // The file on disk may be named differently from fileName, which keeps the item's own name; open
  // it by localPath.
  fetched.localPath = fetched.folder->Path() / SafeFileName(name);
  DownloadPortalItem(id, fetched.localPath);
  fetched.size = FileSize(fetched.localPath);
  return fetched;
}

ComPtr<IStream> OpenUpload(std::string_view id, uint64_t* size) {
  const UploadedItemData item = FetchUpload(id);
  ComPtr<IStream> stream;
  // Whatever kept the file from opening, the caller sees E_FAIL. `item` may go when this returns,
  // as an upload has no temporary folder that would take the file along.
  if (Failed(GuardedOut(&stream, [&] { return OpenFile(item.localPath); }))) Fail(E_FAIL);
  if (size) *size = item.size;
  return stream;
}

ComPtr<IJSONObject> OpenUploadedJson(std::string_view id) { return ReadJSON(OpenUpload(id)); }

void UnpackUploadedZip(const path& archive, const TempFolder& folder) {
  if (archive.empty()) Fail(E_INVALIDARG);
  if (!EndsWithNoCase(archive.native(), ".zip")) Fail(E_FAIL);
  const uint64_t packed = FileSize(archive);
  // The larger limit holds: 1 MiB packed may swell to 256 MiB, 10 MiB to 1000 MiB.
  Unzip(archive, folder.Path(), std::max(kAlwaysUnpacked, kMostSwelling * packed));
}

std::optional<path> FindGdbFolder(const path& folder) {
  const std::vector<path> entries = ListFolder(folder);
  // Only the name is tested, with case: "roads.gdb" matches, "roads.GDB" does not.
  const auto found = std::ranges::find_if(
      entries, [](const path& entry) { return entry.filename().native().find(".gdb") != String::npos; });
  return found == entries.end() ? std::nullopt : std::optional(*found);
}

}  // namespace orvane
