/*
 * Gives files as streams, with written content appearing under its name only as a whole. OpenFile
 * makes a FileStream that can only read; CreateFile makes one that writes to a draft, which Commit
 * flushes and renames over the target, while a stream destroyed before that removes its draft.
 * Failed system calls go through FileFailure, which sets the thread's error text and returns a
 * code; the stream's methods return it, and the two opening functions throw it.
 */
#include <fcntl.h>
#include <sys/stat.h>

#include <cerrno>
#include <cstdio>
#include <filesystem>
#include <system_error>

#include "com/error_info.h"
#include "com/file_handle.h"
#include "com/stream_base.h"

namespace kelvo {

namespace {

struct FileError {
  int errorNumber;
  HRESULT code;
};

constexpr HRESULT kPathNotFound = ResultOf(0x80070003), kTooManyFiles = ResultOf(0x80070004),
                  kDeviceFailure = ResultOf(0x8007001F), kDiskFull = ResultOf(0x80070070),
                  kFolderNotEmpty = ResultOf(0x80070091), kAlreadyExists = ResultOf(0x800700B7),
                  kNameTooLong = ResultOf(0x800700CE);

constexpr FileError kFileErrors[] = {
    {ENOENT, E_FILE_NOT_FOUND},   {ENOTDIR, kPathNotFound}, {EACCES, E_ACCESSDENIED},     {EPERM, E_ACCESSDENIED},
    {EROFS, E_ACCESSDENIED},      {EISDIR, E_ACCESSDENIED}, {EMFILE, kTooManyFiles},      {ENFILE, kTooManyFiles},
    {ENOSPC, kDiskFull},          {EDQUOT, kDiskFull},      {ENOTEMPTY, kFolderNotEmpty}, {EEXIST, kAlreadyExists},
    {ENAMETOOLONG, kNameTooLong}, {ENOMEM, E_OUTOFMEMORY},  {EINVAL, E_INVALIDARG},
};

class FileStream : public StreamBase<Object<IStream>> {
 public:
  // With a `draft` the stream writes to that file, which Commit renames to `path`.
  FileStream(FileHandle file, String path, String draft = {})
      : m_file(std::move(file)), m_path(std::move(path)), m_draft(std::move(draft)) {}
  ~FileStream() override {
    if (IsWritable()) unlink(m_draft.c_str());
  }

  HRESULT Read(void* buffer, uint32_t size, uint32_t* read) noexcept override {
    if (read) *read = 0;
    if (!buffer && size > 0) return E_POINTER;
    uint32_t done = 0;
    while (done < size) {
      // pread takes its place from m_position, not from the descriptor, and may deliver less than
      // asked, hence the loop. A count of 0 is the end of the file, which makes a short read a
      // success.
      const ssize_t count = pread(m_file.Get(), static_cast<char*>(buffer) + done, size - done, Offset(done));
      if (count == 0) break;
      // An interrupted call is repeated. After another error the position is unmoved and the count
      // stays 0, though part of the buffer may be filled.
      if (count < 0 && errno != EINTR) return FileFailure(errno, m_path);
      if (count > 0) done += static_cast<uint32_t>(count);
    }
    m_position += done;
    if (read) *read = done;
    return S_OK;
  }

  HRESULT Write(const void* data, uint32_t size, uint32_t* written) noexcept override {
    if (written) *written = 0;
    if (!data && size > 0) return E_POINTER;
    if (!IsWritable()) return E_ACCESSDENIED;
    for (uint32_t done = 0; done < size;) {
      const ssize_t count = pwrite(m_file.Get(), static_cast<const char*>(data) + done, size - done, Offset(done));
      if (count < 0 && errno != EINTR) return Spoil();
      if (count > 0) done += static_cast<uint32_t>(count);
    }
    m_position += size;
    if (written) *written = size;
    return S_OK;
  }

  HRESULT GetSize(uint64_t* size) noexcept override {
    if (!size) return E_POINTER;
    struct stat facts;
    if (fstat(m_file.Get(), &facts) != 0) return FileFailure(errno, m_path);
    *size = static_cast<uint64_t>(facts.st_size);
    return S_OK;
  }

  HRESULT Commit() noexcept override {
    if (!IsWritable()) return S_OK;
    if (m_writeError != 0) return FileFailure(m_writeError, m_path);
    // The data must reach the disk before the rename; otherwise a crash could leave the target's
    // name on an incomplete file.
    if (fdatasync(m_file.Get()) != 0 || rename(m_draft.c_str(), m_path.c_str()) != 0) return Spoil();
    // Ends the writing for good: Write now refuses, a further Commit does nothing, and the
    // destructor has no draft to remove.
    m_draft.clear();
    return S_OK;
  }

 private:
  bool IsWritable() const { return !m_draft.empty(); }
  off_t Offset(uint32_t done) const { return static_cast<off_t>(m_position + done); }

  // A file with a lost write is never committed, even when the caller overlooked the failure.
  HRESULT Spoil() {
    // Taken before another call can change errno. Later successful writes do not clear it, so
    // Commit keeps failing.
    m_writeError = errno;
    return FileFailure(m_writeError, m_path);
  }

  FileHandle m_file;
  String m_path;
  String m_draft;
  int m_writeError = 0;
};

// The system would read only up to a zero byte, and so open another file than the one that was checked.
bool IsUsablePath(std::string_view path) { return !path.empty() && path.find('\0') == path.npos; }

}  // namespace

HRESULT FileFailure(int errorNumber, std::string_view path) noexcept {
  HRESULT code = kDeviceFailure;
  for (const FileError& error : kFileErrors) {
    if (error.errorNumber == errorNumber) code = error.code;
  }
  return Guarded([&] {
    // Only the last part of the path goes into the text. Without a slash, npos + 1 wraps to 0 and
    // the whole path remains.
    const String name(path.substr(path.rfind('/') + 1));
    return Refuse(code, "File '" + name + "': " + std::generic_category().message(errorNumber) + ".");
  });
}

ComPtr<IStream> OpenFile(std::string_view path) {
  if (!IsUsablePath(path)) Fail(E_INVALIDARG);
  String name(path);
  // Without O_NONBLOCK a named pipe would hold the thread for ever.
  FileHandle file(open(name.c_str(), O_RDONLY | O_CLOEXEC | O_NONBLOCK));
  struct stat facts;
  if (!file || fstat(file.Get(), &facts) != 0) Fail(FileFailure(errno, path));
  // Checked on the open descriptor, so it concerns the very file that will be read. The check is
  // needed because open() accepts a folder for reading.
  if (!S_ISREG(facts.st_mode)) Fail(FileFailure(S_ISDIR(facts.st_mode) ? EISDIR : EACCES, path));
  return Make<FileStream>(std::move(file), std::move(name));
}

ComPtr<IStream> CreateFile(std::string_view path) {
  if (!IsUsablePath(path)) Fail(E_INVALIDARG);
  const std::filesystem::path folder = std::filesystem::path(path).parent_path();
  std::error_code error;
  if (!folder.empty()) std::filesystem::create_directories(folder, error);
  if (error) Fail(FileFailure(error.value(), path));
  // Placed in the target's own folder, since rename cannot cross file systems.
  String draft = folder / ("." + GuidText(NewGuid(), false) + ".draft");
  // O_EXCL fails on a name that already exists, so no stream writes into another's draft.
  FileHandle file(open(draft.c_str(), O_RDWR | O_CREAT | O_EXCL | O_CLOEXEC, 0666));
  if (!file) Fail(FileFailure(errno, path));
  return Make<FileStream>(std::move(file), String(path), std::move(draft));
}

}  // namespace kelvo
