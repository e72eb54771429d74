#pragma once

#include <cstdint>
#include <filesystem>
#include <string_view>
#include <vector>

#include "com/hresult.h"

// Files and folders, and paths that must stay in their folder.
namespace kelvo {

using path = std::filesystem::path;

// Takes both slashes as separators.
path PathOf(std::string_view text);

// The real path, links followed; it need not exist. Outside the folder: E_ACCESSDENIED. Every path or name that comes
// from a client, an archive or a document goes through it.
HRESULT ResolveInside(const path& folder, std::string_view name, path* result);
// One harmless name of at most 200 bytes, never empty.
String SafeFileName(std::string_view text);

// With its parents; S_FALSE when it exists.
HRESULT CreateFolder(const path& folder);
// The target of these three appears whole or not at all, replaces an older file, and gets its folders made.
HRESULT CopyFileTo(const path& source, const path& target);
HRESULT MoveReplacing(const path& source, const path& target);
HRESULT WriteWholeFile(const path& file, std::string_view bytes);
HRESULT ReadWholeFile(const path& file, String* bytes);
// A file or a folder; never follows links. S_FALSE when there was nothing.
HRESULT RemoveTree(const path& root);
HRESULT FileSize(const path& file, uint64_t* size);
// Whole paths, sorted by name.
HRESULT ListFolder(const path& folder, std::vector<path>* entries);

// A new folder that only its owner can enter, removed with its content unless kept. Throws HResultError when it
// cannot be made.
class TempFolder {
 public:
  // In TempRoot().
  TempFolder();
  explicit TempFolder(const path& parent);
  TempFolder(const TempFolder&) = delete;
  TempFolder& operator=(const TempFolder&) = delete;
  ~TempFolder();

  const path& Path() const { return m_path; }
  void Keep() { m_keep = true; }

 private:
  path m_path;
  bool m_keep = false;
};

// "image/jpeg" gives "jpg"; unknown: "dat".
String ExtensionOf(std::string_view contentType);
// With or without the dot; unknown: "application/octet-stream".
String ContentTypeOf(std::string_view extension);

}  // namespace kelvo
