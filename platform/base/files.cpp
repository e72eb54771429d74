/*
 * Works on files and folders, turns failures of the file system into exceptions, and keeps names
 * from outside within a folder. FindInside resolves folder and name to real paths and compares
 * them; ResolveInside throws where it finds nothing. Targets are written through a stream that is
 * committed last, or moved into place by a rename. TempFolder also serves as the stage for moves
 * between file systems.
 */
#include "base/files.h"

#include <algorithm>
#include <cerrno>
#include <cstdlib>

#include "base/process.h"
#include "base/text.h"
#include "base/text_limits.h"
#include "com/stream.h"

namespace kelvo {

namespace fs = std::filesystem;

namespace {

void Check(const std::error_code& error, const path& file) {
  if (error) Fail(FileFailure(error.value(), file.native()));
}

// Name by name, because a link may lead to something that does not exist yet, and ".." may lead from a missing folder
// back to a link. weakly_canonical leaves both unresolved.
bool FollowLinks(const path& names, int* linksLeft, path* real) {
  // `real` holds no links at any time, so ".." leads to the parent of a link's target, not of the
  // link.
  for (const path& name : names) {
    if (name.empty() || name == ".") continue;
    if (name == "..") {
      *real = real->parent_path();
      continue;
    }
    *real /= name;
    std::error_code noLink;
    // This fails for what is no link and for what does not exist; either way the name stays as it
    // is. An absolute target begins with "/", which replaces all of `real` when it is appended.
    const path target = fs::read_symlink(*real, noLink);
    if (noLink) continue;
    *real = real->parent_path();
    // The count is shared by all levels of the recursion, so links that lead in a circle come to
    // an end.
    if (--*linksLeft < 0 || !FollowLinks(target, linksLeft, real)) return false;
  }
  return true;
}

std::optional<path> RealPath(const path& file) {
  std::error_code error;
  const path absolute = fs::absolute(file, error);
  int linksLeft = 40;
  path real;
  return !error && FollowLinks(absolute, &linksLeft, &real) ? std::optional(real) : std::nullopt;
}

std::string_view WithoutDotsAndBlanks(std::string_view name) {
  // For a name of nothing but dots and blanks both searches find nothing: the prefix is then the
  // whole name, and npos + 1 is 0, so the result is empty.
  name.remove_prefix(std::min(name.find_first_not_of(". "), name.size()));
  return name.substr(0, name.find_last_not_of(". ") + 1);
}

}  // namespace

path PathOf(std::string_view text) { return Replace(text, "\\", "/"); }

std::optional<path> FindInside(const path& folder, std::string_view name) {
  constexpr size_t kLongestPath = 4096;
  // System calls end a path at a null byte, so the path checked would differ from the one opened.
  const bool usable = name.size() < kLongestPath && name.find('\0') == name.npos;
  const std::optional<path> root = usable ? RealPath(folder) : std::nullopt;
  // An absolute name replaces the root when appended and is then refused, unless it leads back
  // inside.
  const std::optional<path> real = root ? RealPath(*root / PathOf(name)) : std::nullopt;
  // Compared name by name, not as text: "/data/ab" does not lie in "/data/a". The folder itself
  // counts as inside.
  const bool isInside =
      real && std::mismatch(root->begin(), root->end(), real->begin(), real->end()).first == root->end();
  return isInside ? real : std::nullopt;
}

path ResolveInside(const path& folder, std::string_view name) {
  const std::optional<path> found = FindInside(folder, name);
  if (!found) Fail(E_ACCESSDENIED, "The path leads out of its folder.");
  return *found;
}

String SafeFileName(std::string_view text) {
  constexpr size_t kLongestName = 200;
  constexpr std::string_view kForbidden = "/\\<>:\"|?*\x7F";
  // Trimmed once more after the cut, which may leave a dot or a blank at the end. ".." becomes
  // empty and thus "_".
  text = WithoutDotsAndBlanks(FirstBytes(WithoutDotsAndBlanks(text), kLongestName));
  String name(text.empty() ? "_" : text);
  // The cast keeps the bytes of UTF-8 letters, which would be negative as a signed char and count
  // as control characters. One byte replaces one, so the length holds.
  std::ranges::replace_if(
      name, [&](char c) { return static_cast<unsigned char>(c) < ' ' || kForbidden.find(c) != kForbidden.npos; }, '_');
  return name;
}

void CreateFolder(const path& folder) {
  std::error_code error;
  fs::create_directories(folder, error);
  Check(error, folder);
}

void CopyFileTo(const path& source, const path& target) {
  const ComPtr<IStream> from = OpenFile(source.native()), to = CreateFile(target.native());
  constexpr uint32_t kPiece = 256 * 1024;
  std::vector<char> buffer(kPiece);
  // A piece that is not full is the last: 600 KiB take 256, 256 and 88, while exactly 256 KiB take
  // a second round of 0 bytes.
  for (uint32_t read = kPiece; read == kPiece;) {
    ThrowIfFailed(from->Read(buffer.data(), kPiece, &read));
    ThrowIfFailed(to->Write(buffer.data(), read));
  }
  ThrowIfFailed(to->Commit());
}

void MoveReplacing(const path& source, const path& target) {
  if (target.has_parent_path()) CreateFolder(target.parent_path());
  std::error_code error;
  fs::rename(source, target, error);
  // Success ends here too. Only a move to another file system, which rename cannot do, goes on.
  if (error != std::errc::cross_device_link) return Check(error, source);

  // Copied beside the target first, so that it still appears in one step.
  const TempFolder stage(fs::absolute(target).parent_path());
  // The stage lies in the target's own folder, so the last rename stays within one file system.
  const path copy = stage.Path() / "moved";
  fs::copy(source, copy, fs::copy_options::recursive | fs::copy_options::copy_symlinks, error);
  if (!error) fs::rename(copy, target, error);
  // Throws before the source is removed, so a failed move leaves it in place.
  Check(error, source);
  RemoveTree(source);
}

void WriteWholeFile(const path& file, std::string_view bytes) {
  const ComPtr<IStream> stream = CreateFile(file.native());
  ThrowIfFailed(WriteBytes(stream, bytes));
  ThrowIfFailed(stream->Commit());
}

String ReadWholeFile(const path& file) { return ReadRest(OpenFile(file.native())); }

// A path that is missing is no error, it just counts 0. "a/link/" has no file name, so its parent
// "a/link" is removed instead.
bool RemoveTree(const path& root) {
  std::error_code error;
  // With a slash at its end a link would be followed.
  const auto removed = fs::remove_all(root.has_filename() ? root : root.parent_path(), error);
  Check(error, root);
  return removed > 0;
}

uint64_t FileSize(const path& file) {
  std::error_code error;
  const uint64_t size = fs::file_size(file, error);
  Check(error, file);
  return size;
}

std::vector<path> ListFolder(const path& folder) {
  std::vector<path> entries;
  std::error_code error;
  // An error also ends the loop; the check behind it throws, so a partial list is not returned.
  for (fs::directory_iterator entry(folder, error), end; !error && entry != end; entry.increment(error)) {
    entries.push_back(entry->path());
  }
  Check(error, folder);
  std::ranges::sort(entries);
  return entries;
}

TempFolder::TempFolder() : TempFolder(TempRoot()) {}

TempFolder::TempFolder(const path& parent) {
  // mkdtemp makes only the last folder, and writes its random letters over the X in `name`.
  CreateFolder(parent);
  String name = parent / "kelvo-XXXXXX";
  if (!mkdtemp(name.data())) Fail(FileFailure(errno, name));
  m_path = std::move(name);
}

TempFolder::~TempFolder() {
  // Not RemoveTree: its failure would replace the words of the one that is on its way out.
  std::error_code ignored;
  if (!m_keep) fs::remove_all(m_path, ignored);
}

}  // namespace kelvo
