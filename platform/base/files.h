#pragma once

#include <cstdint>
#include <filesystem>
#include <optional>
#include <string_view>
#include <vector>

#include "com/hresult.h"

// Files and folders, and paths that must stay in their folder.
namespace kelvo {

using path = std::filesystem::path;

// Takes both slashes as separators.
path PathOf(std::string_view text);

// The real path, links followed; it need not exist. Nothing when it lies outside of the folder. Every path or name that
// comes from a client, an archive or a document goes through it.
std::optional<path> FindInside(const path& folder, std::string_view name);
// The same, which refuses what lies outside with E_ACCESSDENIED.
path ResolveInside(const path& folder, std::string_view name);
// One harmless name of at most 200 bytes, never empty.
String SafeFileName(std::string_view text);

// With its parents; it may exist.
void CreateFolder(const path& folder);
// The target of these three appears whole or not at all, replaces an older file, and gets its folders made.
void CopyFileTo(const path& source, const path& target);
void MoveReplacing(const path& source, const path& target);
void WriteWholeFile(const path& file, std::string_view bytes);
String ReadWholeFile(const path& file);
// A file or a folder; never follows links. False when there was nothing.
bool RemoveTree(const path& root);
uint64_t FileSize(const path& file);
// Whole paths, sorted by name.
std::vector<path> ListFolder(const path& folder);

// A new folder that only its owner can enter, removed with its content unless kept.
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
