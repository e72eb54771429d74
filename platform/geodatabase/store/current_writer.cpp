#include "geodatabase/store/current_writer.h"

#include <sys/stat.h>
#include <unistd.h>

#include <filesystem>
#include <fstream>
#include <sstream>

#include "base/text.h"

namespace kelvo {
namespace {

// The byte of the -shm file that SQLite locks for writing.
constexpr int64_t kWriteLock = 120;

// 0 for none. The kernel's list is read, since opening the file would end this process's own locks with its closing.
int FindWriter(const String& file) {
  struct stat shared{};
  if (stat((file + "-shm").c_str(), &shared) != 0) return 0;
  std::ifstream locks("/proc/locks");
  for (std::string line; std::getline(locks, line);) {
    std::istringstream words(line);
    std::string number, kind, strength, access, place;
    int64_t process = 0, first = 0, last = 0;
    if (!(words >> number >> kind >> strength >> access >> process >> place >> first)) continue;
    if (!(words >> last)) last = INT64_MAX;
    const std::string inode = place.substr(place.rfind(':') + 1);
    if (access == "WRITE" && inode == std::to_string(shared.st_ino) && first <= kWriteLock && kWriteLock <= last) {
      return static_cast<int>(process);
    }
  }
  return 0;
}

}  // namespace

String CurrentWriter(const String& file) {
  const int process = FindWriter(file);
  const String place = Format("/proc/%d/", process);
  std::error_code unknown;
  const auto program = std::filesystem::read_symlink(place + "exe", unknown);
  if (process <= 0 || process == getpid() || unknown) return {};
  if (program == std::filesystem::read_symlink("/proc/self/exe", unknown)) return "A job of this server";
  std::ifstream names(place + "comm");
  std::string name;
  std::getline(names, name);
  return name.empty() ? "" : Format("'%s'", name);
}

}  // namespace kelvo
