#include "base/write_access.h"

#include <sys/stat.h>
#include <sys/statvfs.h>
#include <unistd.h>

#include <filesystem>

namespace kelvo {

bool IsFrozen(const std::string& file) {
  struct stat status {};
  struct statvfs volume {};
  return (stat(file.c_str(), &status) == 0 && !(status.st_mode & (S_IWUSR | S_IWGRP | S_IWOTH))) ||
         (statvfs(file.c_str(), &volume) == 0 && (volume.f_flag & ST_RDONLY));
}

bool MayWriteDatabase(const std::string& file) {
  if (IsFrozen(file)) return false;
  std::error_code missing;
  const std::filesystem::path real = std::filesystem::canonical(file, missing);
  return access(real.c_str(), W_OK) == 0 && access(real.parent_path().c_str(), W_OK) == 0;
}

}  // namespace kelvo
