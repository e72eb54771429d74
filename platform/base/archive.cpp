#include "base/archive.h"

#include <sys/stat.h>
#include <zip.h>

#include <cerrno>
#include <cstdio>
#include <memory>

#include "base/text.h"
#include "com/error_info.h"
#include "com/stream.h"

namespace kelvo {

namespace fs = std::filesystem;

namespace {

template <auto kClose>
struct Closer {
  void operator()(auto* handle) const { kClose(handle); }
};

using Archive = std::unique_ptr<zip_t, Closer<zip_discard>>;

HRESULT ArchiveFailure(zip_error_t* error) {
  return Refuse(E_FAIL, Format("Zip archive: %s.", zip_error_strerror(error)));
}

HRESULT ArchiveFailure(zip_t* archive) { return ArchiveFailure(zip_get_error(archive)); }

HRESULT OpenArchive(const path& file, int flags, Archive* archive) {
  int code = 0;
  archive->reset(zip_open(file.c_str(), flags, &code));
  if (*archive) return S_OK;
  if (code == ZIP_ER_NOENT) return FileFailure(ENOENT, file.native());
  zip_error_t error;
  zip_error_init_with_code(&error, code);
  const HRESULT failure = ArchiveFailure(&error);
  zip_error_fini(&error);
  return failure;
}

HRESULT AddFile(zip_t* archive, const path& file, const path& name) {
  zip_source_t* source = zip_source_file(archive, file.c_str(), 0, 0);
  if (!source) return ArchiveFailure(archive);
  const zip_int64_t index = zip_file_add(archive, name.c_str(), source, ZIP_FL_ENC_GUESS);
  if (index < 0) zip_source_free(source);
  // libzip's own level is the highest, at several times the time for a few bytes.
  constexpr zip_uint32_t kLevel = 6;
  return index >= 0 && zip_set_file_compression(archive, index, ZIP_CM_DEFLATE, kLevel) == 0 ? S_OK
                                                                                             : ArchiveFailure(archive);
}

HRESULT AddEntry(zip_t* archive, const path& entry, const path& name) {
  std::error_code error;
  const fs::file_status status = fs::symlink_status(entry, error);
  if (error) return FileFailure(error.value(), entry.native());
  if (fs::is_regular_file(status)) return AddFile(archive, entry, name);
  // A link could bring in what lies outside the folder.
  if (!fs::is_directory(status)) return FileFailure(EACCES, entry.native());

  if (zip_dir_add(archive, name.c_str(), ZIP_FL_ENC_GUESS) < 0) return ArchiveFailure(archive);
  std::vector<path> children;
  RETURN_IF_FAILED(ListFolder(entry, &children));
  for (const path& child : children) RETURN_IF_FAILED(AddEntry(archive, child, name / child.filename()));
  return S_OK;
}

bool LeadsOutside(const path& name) {
  for (const path& part : name) {
    if (part == "..") return true;
  }
  const bool hasDrive = name.native().size() > 1 && name.native()[1] == ':';
  return name.is_absolute() || hasDrive;
}

bool IsLink(zip_t* archive, zip_uint64_t index) {
  zip_uint8_t system = 0;
  zip_uint32_t attributes = 0;
  return zip_file_get_external_attributes(archive, index, 0, &system, &attributes) == 0 && S_ISLNK(attributes >> 16);
}

struct Entry {
  path name;
  path target;

  bool IsFolder() const { return !name.has_filename(); }
};

HRESULT ListEntries(zip_t* archive, const path& folder, std::vector<Entry>* entries) {
  for (zip_int64_t index = 0; index < zip_get_num_entries(archive, 0); ++index) {
    const char* name = zip_get_name(archive, index, ZIP_FL_ENC_GUESS);
    if (!name) return ArchiveFailure(archive);
    Entry& entry = entries->emplace_back(Entry{PathOf(name)});
    if (LeadsOutside(entry.name) || IsLink(archive, index)) {
      return Refuse(E_ACCESSDENIED, Format("The archive's entry '%s' leads out of its folder.", name));
    }
    RETURN_IF_FAILED(ResolveInside(folder, name, &entry.target));
  }
  return S_OK;
}

// Counts what comes out, since the sizes that an archive states may be false.
HRESULT UnpackFile(zip_t* archive, zip_uint64_t index, const path& file, uint64_t* bytesLeft) {
  const std::unique_ptr<zip_file_t, Closer<zip_fclose>> packed(zip_fopen_index(archive, index, 0));
  if (!packed) return ArchiveFailure(archive);
  RETURN_IF_FAILED(CreateFolder(file.parent_path()));
  const std::unique_ptr<FILE, Closer<fclose>> output(std::fopen(file.c_str(), "wbe"));
  if (!output) return FileFailure(errno, file.native());

  char buffer[32 * 1024];
  while (const zip_int64_t read = zip_fread(packed.get(), buffer, sizeof buffer)) {
    if (read < 0) return ArchiveFailure(zip_file_get_error(packed.get()));
    const auto size = static_cast<size_t>(read);
    if (size > *bytesLeft) return Refuse(E_FAIL, "The archive is too large when unpacked.");
    *bytesLeft -= size;
    if (std::fwrite(buffer, 1, size, output.get()) != size) return FileFailure(errno, file.native());
  }
  return std::fflush(output.get()) == 0 ? S_OK : FileFailure(errno, file.native());
}

// Everything is unpacked aside first: a broken archive then neither leaves files nor replaces any.
HRESULT Unpack(zip_t* archive, std::span<const Entry> entries, const path& folder, uint64_t limit) {
  const TempFolder stage(folder);
  for (size_t index = 0; index < entries.size(); ++index) {
    const path staged = stage.Path() / entries[index].name;
    RETURN_IF_FAILED(entries[index].IsFolder() ? CreateFolder(staged) : UnpackFile(archive, index, staged, &limit));
  }
  for (const Entry& entry : entries) {
    const path staged = stage.Path() / entry.name;
    if (entry.IsFolder()) {
      RETURN_IF_FAILED(CreateFolder(entry.target));
    } else if (fs::exists(staged)) {  // gone when the archive has its name twice
      RETURN_IF_FAILED(MoveReplacing(staged, entry.target));
    }
  }
  return S_OK;
}

}  // namespace

HRESULT Zip(const path& archive, std::span<const path> entries) {
  if (entries.empty()) return Refuse(E_INVALIDARG, "There is nothing to pack.");
  if (archive.has_parent_path()) RETURN_IF_FAILED(CreateFolder(archive.parent_path()));
  Archive zip;
  RETURN_IF_FAILED(OpenArchive(archive, ZIP_CREATE | ZIP_TRUNCATE, &zip));
  for (const path& given : entries) {
    const path entry = given.has_filename() ? given : given.parent_path();
    RETURN_IF_FAILED(AddEntry(zip.get(), entry, entry.filename()));
  }
  // libzip writes beside the target and renames.
  if (zip_close(zip.get()) != 0) return ArchiveFailure(zip.get());
  std::ignore = zip.release();
  return S_OK;
}

HRESULT Unzip(const path& archive, const path& folder, uint64_t limit) {
  Archive zip;
  std::vector<Entry> entries;
  RETURN_IF_FAILED(OpenArchive(archive, ZIP_RDONLY, &zip));
  RETURN_IF_FAILED(ListEntries(zip.get(), folder, &entries));
  return Guarded([&] { return Unpack(zip.get(), entries, folder, limit); });
}

}  // namespace kelvo
