#pragma once

#include <string_view>

#include "com/unknown.h"

// Files that clients have sent ahead of the request that uses them.
namespace kelvo {

class IJSONObject;

// A file that a client sent ahead. It belongs to the service that took it and goes after a day.
struct UploadItem {
  String id;
  String folder;
  String fileName;  // Without a directory.
  String info;      // The item as clients see it, in JSON.
  uint64_t size = 0;
};

// E_INVALIDARG for an id that the running request's service does not know.
UploadItem FindUpload(std::string_view id);
// Moves a file that came with a request to the uploads, under a new id.
UploadItem StoreUpload(std::string_view path, std::string_view fileName);
void DeleteUpload(std::string_view id);

// With the caller's token, from the configured portal only; E_NOTIMPL when there is none. The item has a "name".
ComPtr<IJSONObject> GetPortalItem(std::string_view id);
void DownloadPortalItem(std::string_view id, std::string_view path);

}  // namespace kelvo
