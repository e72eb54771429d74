#pragma once

#include <memory>
#include <optional>

#include "base/files.h"
#include "com/stream.h"
#include "json/document.h"
#include "module/platform.h"

// The files that a request names by an upload id or a portal item.
namespace orvane {

// A file that a request names, ready to be read.
struct UploadedItemData {
  // As the client called it, without a directory.
  String fileName;
  String localPath;
  uint64_t size = 0;
  // Holds a file that was downloaded for this request, and takes it along when it goes.
  std::unique_ptr<TempFolder> folder;
};

// An upload of this service, in its place. E_FAIL for a URL, E_INVALIDARG for an unknown id.
UploadedItemData FetchUpload(std::string_view id);
// The same, but a URL is downloaded, as the caller, into a file with that extension. Check the caller's rights first.
UploadedItemData FetchUploadOrUrl(std::string_view id, std::string_view extension);
// E_INVALIDARG for an empty id, E_FAIL for an item without a usable name.
UploadedItemData FetchPortalItem(std::string_view id);

// Uploaded edits; `size` may be null. A file that is gone, or is no JSON object, fails: it never reads as "no edits".
ComPtr<IStream> OpenUpload(std::string_view id, uint64_t* size = nullptr);
ComPtr<IJSONObject> OpenUploadedJson(std::string_view id);

// Into a folder that the caller holds as long as it reads. E_FAIL unless the name ends in ".zip", and for an archive
// that swells beyond all reason.
void UnpackUploadedZip(const path& archive, const TempFolder& folder);
// The first entry with ".gdb" in its name.
std::optional<path> FindGdbFolder(const path& folder);

}  // namespace orvane
