/*
 * Packs files and folders into zip archives through libzip, and unpacks, lists or reads them. Zip
 * gathers entries recursively, and libzip writes them when the archive is closed. Unzip checks the
 * names first, unpacks into a temporary folder under one byte budget, and then moves the results
 * to their targets. Errors leave as failures through Fail, while the owning pointers close the
 * handles on the way out.
 */
#include "base/archive.h"

#include <sys/stat.h>
#include <zip.h>

#include <algorithm>
#include <cerrno>
#include <cstdio>
#include <memory>

#include "base/text.h"
#include "com/stream.h"

namespace kelvo {

namespace fs = std::filesystem;

namespace {

// Makes a stateless unique_ptr deleter out of a closing function and drops that function's result.
// An Archive closes with zip_discard, so leaving a scope early throws pending changes away; only
// Zip commits them, with zip_close.
template <auto kClose>
struct Closer {
  void operator()(auto* handle) const { kClose(handle); }
};

using Archive = std::unique_ptr<zip_t, Closer<zip_discard>>;

[[noreturn]] void FailWith(zip_error_t* error) { Fail(E_FAIL, Format("Zip archive: %s.", zip_error_strerror(error))); }

[[noreturn]] void FailWith(zip_t* archive) { FailWith(zip_get_error(archive)); }

[[noreturn]] void FailWith(int errorNumber, const path& file) { Fail(FileFailure(errorNumber, file.native())); }

Archive OpenArchive(const path& file, int flags) {
  int code = 0;
  Archive archive(zip_open(file.c_str(), flags, &code));
  if (archive) return archive;
  if (code == ZIP_ER_NOENT) FailWith(ENOENT, file);
  zip_error_t error;
  zip_error_init_with_code(&error, code);
  // Copied, since zip_error_fini frees the text behind the pointer.
  const String text = zip_error_strerror(&error);
  zip_error_fini(&error);
  Fail(E_FAIL, Format("Zip archive: %s.", text));
}

void AddFile(zip_t* archive, const path& file, const path& name) {
  // The contents are read when zip_close writes the archive, so the file must stay in place until
  // then.
  zip_source_t* source = zip_source_file(archive, file.c_str(), 0, 0);
  if (!source) FailWith(archive);
  const zip_int64_t index = zip_file_add(archive, name.c_str(), source, ZIP_FL_ENC_GUESS);
  // The archive takes over the source only when the call succeeds; otherwise it is still ours to
  // free.
  if (index < 0) zip_source_free(source);
  // libzip's own level is the highest, at several times the time for a few bytes.
  constexpr zip_uint32_t kLevel = 6;
  if (index < 0 || zip_set_file_compression(archive, index, ZIP_CM_DEFLATE, kLevel) != 0) FailWith(archive);
}

void AddEntry(zip_t* archive, const path& entry, const path& name) {
  std::error_code error;
  // Does not follow links, so a link counts as neither file nor folder and is refused below, as a
  // socket or device is.
  const fs::file_status status = fs::symlink_status(entry, error);
  if (error) FailWith(error.value(), entry);
  if (fs::is_regular_file(status)) return AddFile(archive, entry, name);
  // A link could bring in what lies outside the folder.
  if (!fs::is_directory(status)) FailWith(EACCES, entry);

  if (zip_dir_add(archive, name.c_str(), ZIP_FL_ENC_GUESS) < 0) FailWith(archive);
  for (const path& child : ListFolder(entry)) AddEntry(archive, child, name / child.filename());
}

// Judges the name alone, part by part: "a/../b" is refused although it would stay inside, while
// "a..b" passes. The second character is checked for a colon because "C:x" is an ordinary relative
// name on Unix.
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
  // The upper 16 bits of the attributes hold the Unix file mode. `system` is not consulted, so the
  // mode counts whatever system the archive names.
  return zip_file_get_external_attributes(archive, index, 0, &system, &attributes) == 0 && S_ISLNK(attributes >> 16);
}

struct Entry {
  path name;
  path target;

  // A zip entry for a folder ends with a slash, and such a path has no file name.
  bool IsFolder() const { return !name.has_filename(); }
};

// The result keeps the archive's order, one element for each entry, because Unzip uses the
// position in it as the index to unpack.
std::vector<Entry> ListEntries(zip_t* archive, const path& folder) {
  std::vector<Entry> entries;
  for (zip_int64_t index = 0; index < zip_get_num_entries(archive, 0); ++index) {
    const char* name = zip_get_name(archive, index, ZIP_FL_ENC_GUESS);
    if (!name) FailWith(archive);
    if (LeadsOutside(PathOf(name)) || IsLink(archive, index)) {
      Fail(E_ACCESSDENIED, Format("The archive's entry '%s' leads out of its folder.", name));
    }
    entries.push_back({PathOf(name), ResolveInside(folder, name)});
  }
  return entries;
}

using ArchivedBytes = std::unique_ptr<zip_file_t, Closer<zip_fclose>>;

ArchivedBytes OpenArchived(zip_t* archive, zip_uint64_t index) {
  ArchivedBytes file(zip_fopen_index(archive, index, 0));
  if (!file) FailWith(archive);
  return file;
}

// The views point into one buffer that the next read overwrites, so `take` must copy what it wants
// to keep.
template <class Take>
void ForEachPiece(zip_t* archive, zip_uint64_t index, Take take) {
  const ArchivedBytes packed = OpenArchived(archive, index);
  char buffer[32 * 1024];
  // 0 means the end and stops the loop; -1 enters it and is reported as a failure.
  while (const zip_int64_t read = zip_fread(packed.get(), buffer, sizeof buffer)) {
    if (read < 0) FailWith(zip_file_get_error(packed.get()));
    take(std::string_view(buffer, static_cast<size_t>(read)));
  }
}

// Counts what comes out, since the sizes that an archive states may be false.
void UnpackFile(zip_t* archive, zip_uint64_t index, const path& file, uint64_t* bytesLeft) {
  // An archive may hold "a/b.txt" without an entry for "a/".
  CreateFolder(file.parent_path());
  const std::unique_ptr<FILE, Closer<fclose>> output(std::fopen(file.c_str(), "wbe"));
  if (!output) FailWith(errno, file);
  // The budget is shared by the entries of one archive: with 100 bytes left, a file of 60 leaves
  // 40 for the rest. Comparing before subtracting keeps the unsigned number from wrapping.
  ForEachPiece(archive, index, [&](std::string_view piece) {
    if (piece.size() > *bytesLeft) Fail(E_FAIL, "The archive is too large when unpacked.");
    *bytesLeft -= piece.size();
    if (std::fwrite(piece.data(), 1, piece.size(), output.get()) != piece.size()) FailWith(errno, file);
  });
  // Bytes may still sit in the buffer, and the deleter ignores what fclose returns, so a full disk
  // has to show here.
  if (std::fflush(output.get()) != 0) FailWith(errno, file);
}

}  // namespace

void Zip(const path& archive, std::span<const path> entries) {
  if (entries.empty()) Fail(E_INVALIDARG, "There is nothing to pack.");
  if (archive.has_parent_path()) CreateFolder(archive.parent_path());
  Archive zip = OpenArchive(archive, ZIP_CREATE | ZIP_TRUNCATE);
  for (const path& given : entries) {
    // A trailing slash leaves no file name: "out/wells/" becomes "out/wells", and its entries
    // begin with "wells".
    const path entry = given.has_filename() ? given : given.parent_path();
    AddEntry(zip.get(), entry, entry.filename());
  }
  // libzip writes beside the target and renames.
  if (zip_close(zip.get()) != 0) FailWith(zip.get());
  // zip_close has freed the handle, so it must not be discarded as well. After a failed close it
  // is still owned, and the destructor discards it.
  std::ignore = zip.release();
}

// Everything is unpacked aside first: a broken archive then neither leaves files nor replaces any.
void Unzip(const path& archive, const path& folder, uint64_t limit) {
  const Archive zip = OpenArchive(archive, ZIP_RDONLY);
  const std::vector<Entry> entries = ListEntries(zip.get(), folder);
  const TempFolder stage(folder);
  for (size_t index = 0; index < entries.size(); ++index) {
    const path staged = stage.Path() / entries[index].name;
    if (entries[index].IsFolder()) {
      CreateFolder(staged);
    } else {
      UnpackFile(zip.get(), index, staged, &limit);
    }
  }
  // With "a.txt" in the archive twice, the later one has overwritten the earlier in the stage. The
  // first round moves it and the second finds nothing.
  for (const Entry& entry : entries) {
    const path staged = stage.Path() / entry.name;
    if (entry.IsFolder()) {
      CreateFolder(entry.target);
    } else if (fs::exists(staged)) {  // gone when the archive has its name twice
      MoveReplacing(staged, entry.target);
    }
  }
}

std::vector<ArchivedFile> ListArchive(const path& archive, size_t beginningSize) {
  const Archive zip = OpenArchive(archive, ZIP_RDONLY);
  std::vector<ArchivedFile> files;
  for (zip_int64_t index = 0; index < zip_get_num_entries(zip.get(), 0); ++index) {
    const char* name = zip_get_name(zip.get(), index, ZIP_FL_ENC_GUESS);
    if (!name) FailWith(zip.get());
    if (std::string_view(name).ends_with('/')) continue;
    String beginning(beginningSize, 0);
    // A failed read gives -1 and thus an empty beginning, whereas an entry that cannot be opened
    // fails the whole listing. The temporary handle lives until the end of this statement.
    const zip_int64_t read = zip_fread(OpenArchived(zip.get(), index).get(), beginning.data(), beginning.size());
    beginning.resize(std::max<zip_int64_t>(read, 0));
    files.push_back({name, std::move(beginning)});
  }
  return files;
}

void ReadArchived(const path& archive, const String& name, const std::function<void(std::string_view piece)>& take) {
  const Archive zip = OpenArchive(archive, ZIP_RDONLY);
  const zip_int64_t index = zip_name_locate(zip.get(), name.c_str(), 0);
  if (index < 0) FailWith(zip.get());
  // Pieces are handed on as they are unpacked, so `take` may have had some before damage shows.
  ForEachPiece(zip.get(), index, take);
}

}  // namespace kelvo
