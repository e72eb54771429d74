/*
 * Asks the system about permission bits, mounts and kinds of file systems. For a file that does
 * not exist all three answers are false.
 */
#include "base/write_access.h"

#include <linux/magic.h>
#include <sys/stat.h>
#include <sys/statvfs.h>
#include <sys/vfs.h>
#include <unistd.h>

#include <algorithm>
#include <cstdint>
#include <filesystem>

namespace kelvo {

bool IsFrozen(const std::string& file) {
  struct stat status{};
  struct statvfs volume{};
  return (stat(file.c_str(), &status) == 0 && !(status.st_mode & (S_IWUSR | S_IWGRP | S_IWOTH))) ||
         (statvfs(file.c_str(), &volume) == 0 && (volume.f_flag & ST_RDONLY));
}

bool MayWriteDatabase(const std::string& file) {
  // Tested first because access() lets a privileged user write even where no write bit is set.
  if (IsFrozen(file)) return false;
  std::error_code missing;
  // Links are resolved so that the folder tested is the one holding the real file. On failure the
  // path is empty, and access() refuses it.
  const std::filesystem::path real = std::filesystem::canonical(file, missing);
  return access(real.c_str(), W_OK) == 0 && access(real.parent_path().c_str(), W_OK) == 0;
}

bool LiesOnNetwork(const std::string& file) {
  constexpr uint32_t kKinds[] = {NFS_SUPER_MAGIC, SMB_SUPER_MAGIC, CIFS_SUPER_MAGIC, SMB2_SUPER_MAGIC,
                                 V9FS_MAGIC,      AFS_SUPER_MAGIC, CODA_SUPER_MAGIC, CEPH_SUPER_MAGIC};
  struct statfs volume{};
  return statfs(file.c_str(), &volume) == 0 && std::ranges::count(kKinds, static_cast<uint32_t>(volume.f_type)) > 0;
}

}  // namespace kelvo
