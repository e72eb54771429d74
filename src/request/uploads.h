#pragma once

#include <memory>

#include "base/files.h"
#include "module/platform.h"

namespace kelvo {
struct IJSONObject;
struct IStream;
}  // namespace kelvo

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
HRESULT FetchUpload(std::string_view id, UploadedItemData* item);
// The same, but a URL is downloaded, as the caller, into a file with that extension. Check the caller's rights first.
HRESULT FetchUploadOrUrl(std::string_view id, std::string_view extension, UploadedItemData* item);
// E_INVALIDARG for an empty id, E_FAIL for an item without a usable name.
HRESULT FetchPortalItem(std::string_view id, UploadedItemData* item);

// Uploaded edits; `size` may be null. A file that is gone, or is no JSON object, fails: it never reads as "no edits".
HRESULT OpenUpload(std::string_view id, IStream** stream, uint64_t* size = nullptr);
HRESULT OpenUploadedJson(std::string_view id, IJSONObject** json, uint64_t* size = nullptr);

// Into a folder that the caller holds as long as it reads. E_FAIL unless the name ends in ".zip", and for an archive
// that swells beyond all reason.
HRESULT UnpackUploadedZip(const path& archive, const TempFolder& folder);
// The first entry with ".gdb" in its name; S_FALSE when there is none.
HRESULT FindGdbFolder(const path& folder, path* found);

}  // namespace orvane
