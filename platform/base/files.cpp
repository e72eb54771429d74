#include "base/files.h"

#include <algorithm>
#include <cerrno>
#include <cstdlib>

#include "base/process.h"
#include "base/text.h"
#include "base/text_limits.h"
#include "com/error_info.h"
#include "com/stream.h"

namespace kelvo {

namespace fs = std::filesystem;

namespace {

HRESULT Checked(const std::error_code& error, const path& file) {
  return error ? FileFailure(error.value(), file.native()) : S_OK;
}

// Name by name, because a link may lead to something that does not exist yet, and ".." may lead from a missing folder
// back to a link. weakly_canonical leaves both unresolved.
bool FollowLinks(const path& names, int* linksLeft, path* real) {
  for (const path& name : names) {
    if (name.empty() || name == ".") continue;
    if (name == "..") {
      *real = real->parent_path();
      continue;
    }
    *real /= name;
    std::error_code noLink;
    const path target = fs::read_symlink(*real, noLink);
    if (noLink) continue;
    *real = real->parent_path();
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
  name.remove_prefix(std::min(name.find_first_not_of(". "), name.size()));
  return name.substr(0, name.find_last_not_of(". ") + 1);
}

}  // namespace

path PathOf(std::string_view text) { return Replace(text, "\\", "/"); }

HRESULT ResolveInside(const path& folder, std::string_view name, path* result) {
  constexpr size_t kLongestPath = 4096;
  if (!result) return E_POINTER;
  const bool usable = name.size() < kLongestPath && name.find('\0') == name.npos;
  const std::optional<path> root = usable ? RealPath(folder) : std::nullopt;
  const std::optional<path> real = root ? RealPath(*root / PathOf(name)) : std::nullopt;
  if (!real || std::mismatch(root->begin(), root->end(), real->begin(), real->end()).first != root->end()) {
    return Refuse(E_ACCESSDENIED, "The path leads out of its folder.");
  }
  *result = *real;
  return S_OK;
}

String SafeFileName(std::string_view text) {
  constexpr size_t kLongestName = 200;
  constexpr std::string_view kForbidden = "/\\<>:\"|?*\x7F";
  text = WithoutDotsAndBlanks(FirstBytes(WithoutDotsAndBlanks(text), kLongestName));
  String name(text.empty() ? "_" : text);
  std::ranges::replace_if(
      name, [&](char c) { return static_cast<unsigned char>(c) < ' ' || kForbidden.find(c) != kForbidden.npos; }, '_');
  return name;
}

HRESULT CreateFolder(const path& folder) {
  std::error_code error;
  const bool made = fs::create_directories(folder, error);
  RETURN_IF_FAILED(Checked(error, folder));
  return made ? S_OK : S_FALSE;
}

HRESULT CopyFileTo(const path& source, const path& target) {
  ComPtr<IStream> from, to;
  RETURN_IF_FAILED(OpenFile(source.native(), from.Out()));
  RETURN_IF_FAILED(CreateFile(target.native(), to.Out()));
  constexpr uint32_t kPiece = 256 * 1024;
  std::vector<char> buffer(kPiece);
  for (uint32_t read = kPiece; read == kPiece;) {
    RETURN_IF_FAILED(from->Read(buffer.data(), kPiece, &read));
    RETURN_IF_FAILED(to->Write(buffer.data(), read));
  }
  return to->Commit();
}

HRESULT MoveReplacing(const path& source, const path& target) {
  if (target.has_parent_path()) RETURN_IF_FAILED(CreateFolder(target.parent_path()));
  std::error_code error;
  fs::rename(source, target, error);
  if (error != std::errc::cross_device_link) return Checked(error, source);

  // Copied beside the target first, so that it still appears in one step.
  return Guarded([&] {
    const TempFolder stage(fs::absolute(target).parent_path());
    const path copy = stage.Path() / "moved";
    fs::copy(source, copy, fs::copy_options::recursive | fs::copy_options::copy_symlinks, error);
    if (!error) fs::rename(copy, target, error);
    RETURN_IF_FAILED(Checked(error, source));
    return RemoveTree(source);
  });
}

HRESULT WriteWholeFile(const path& file, std::string_view bytes) {
  ComPtr<IStream> stream;
  RETURN_IF_FAILED(CreateFile(file.native(), stream.Out()));
  RETURN_IF_FAILED(WriteBytes(stream, bytes));
  return stream->Commit();
}

HRESULT ReadWholeFile(const path& file, String* bytes) {
  ComPtr<IStream> stream;
  RETURN_IF_FAILED(OpenFile(file.native(), stream.Out()));
  return ReadRest(stream, bytes);
}

HRESULT RemoveTree(const path& root) {
  std::error_code error;
  // With a slash at its end a link would be followed.
  const auto removed = fs::remove_all(root.has_filename() ? root : root.parent_path(), error);
  RETURN_IF_FAILED(Checked(error, root));
  return removed > 0 ? S_OK : S_FALSE;
}

HRESULT FileSize(const path& file, uint64_t* size) {
  if (!size) return E_POINTER;
  std::error_code error;
  const uint64_t found = fs::file_size(file, error);
  RETURN_IF_FAILED(Checked(error, file));
  *size = found;
  return S_OK;
}

HRESULT ListFolder(const path& folder, std::vector<path>* entries) {
  if (!entries) return E_POINTER;
  entries->clear();
  std::vector<path> found;
  std::error_code error;
  for (fs::directory_iterator entry(folder, error), end; !error && entry != end; entry.increment(error)) {
    found.push_back(entry->path());
  }
  RETURN_IF_FAILED(Checked(error, folder));
  std::ranges::sort(found);
  *entries = std::move(found);
  return S_OK;
}

TempFolder::TempFolder() : TempFolder(TempRoot()) {}

TempFolder::TempFolder(const path& parent) {
  if (const HRESULT result = CreateFolder(parent); Failed(result)) Fail(result);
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
