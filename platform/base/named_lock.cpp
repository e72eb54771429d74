#include <fcntl.h>
#include <sys/file.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <tuple>

#include "base/hash.h"
#include "base/process.h"
#include "com/file_handle.h"
#include "com/stream.h"

namespace kelvo {

namespace {

path MakeLockFolder() {
  // Where other versions of the program look for it.
  path folder = TempRoot("/tmp") / ("kelvo-locks-" + std::to_string(geteuid()));
  struct stat facts;
  if ((mkdir(folder.c_str(), 0700) != 0 && errno != EEXIST) || lstat(folder.c_str(), &facts) != 0) {
    Fail(FileFailure(errno, folder.native()));
  }
  // Anybody can put a folder or a link of that name into the temporary folder.
  if (!S_ISDIR(facts.st_mode) || facts.st_uid != geteuid()) Fail(FileFailure(EACCES, folder.native()));
  return folder;
}

// An absolute path names the lock's own file. So it holds between processes that see other temporary folders, as a
// service and its predecessor may.
path FileOfLock(std::string_view name) {
  path file(name);
  if (!file.is_absolute()) return MakeLockFolder() / Sha256Hex(name);
  CreateFolder(file.parent_path());
  return file;
}

bool IsNamed(int file, const path& name) {
  struct stat opened, named;
  return fstat(file, &opened) == 0 && stat(name.c_str(), &named) == 0 && named.st_dev == opened.st_dev &&
         named.st_ino == opened.st_ino;
}

// Nothing when somebody else holds it.
FileHandle TryLock(const path& name) {
  for (;;) {
    FileHandle file(open(name.c_str(), O_RDWR | O_CREAT | O_CLOEXEC | O_NOFOLLOW, 0600));
    if (!file) Fail(FileFailure(errno, name.native()));
    // What a killed process of root's leaves behind must not keep the owner of the folder out.
    // But a second name may be a link to any file.
    struct stat folder, own;
    if (geteuid() == 0 && stat(name.parent_path().c_str(), &folder) == 0 && folder.st_uid != 0 &&
        fstat(file.Get(), &own) == 0 && own.st_nlink == 1)
      std::ignore = fchown(file.Get(), folder.st_uid, folder.st_gid);
    if (flock(file.Get(), LOCK_EX | LOCK_NB) != 0) {
      if (errno == EWOULDBLOCK) return FileHandle(-1);
      Fail(FileFailure(errno, name.native()));
    }
    // The last holder may have removed the file between the two calls; a lock on that one keeps nobody out.
    if (IsNamed(file.Get(), name)) return file;
  }
}

}  // namespace

NamedLock::NamedLock(NamedLock&& other) noexcept { *this = std::move(other); }

NamedLock& NamedLock::operator=(NamedLock&& other) noexcept {
  if (this == &other) return *this;
  Release();
  m_file = std::exchange(other.m_file, -1);
  m_path = std::move(other.m_path);
  return *this;
}

bool NamedLock::Take(std::string_view name, int64_t waitMilliseconds) {
  Release();
  m_path = FileOfLock(name);
  const int64_t start = MonotonicMilliseconds();
  for (int64_t pause = 1;; pause = std::min<int64_t>(2 * pause, 50)) {
    if (FileHandle file = TryLock(m_path)) {
      m_file = file.Detach();
      return true;
    }
    const int64_t left = waitMilliseconds < 0 ? pause : waitMilliseconds - (MonotonicMilliseconds() - start);
    if (left <= 0) return false;
    SleepFor(std::min(pause, left));
  }
}

void NamedLock::Release() noexcept {
  if (m_file < 0) return;
  // Its folder may have been deleted and made anew, with the lock of another.
  if (IsNamed(m_file, m_path)) unlink(m_path.c_str());
  close(std::exchange(m_file, -1));
}

}  // namespace kelvo
