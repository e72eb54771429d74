/*
 * Measures free room on a disk and lets a thread mark its sorting as limited by it. Scopes of
 * SortingLimit form a chain per thread, and the innermost one counts. Once Strikes has found the
 * last tenth reached, it stays struck without another look at the disk.
 */
#include "base/disk_room.h"

#include <sys/statvfs.h>

#include <utility>

#include "base/process.h"

namespace kelvo {
namespace {

thread_local SortingLimit* t_limit = nullptr;

}  // namespace

DiskShortage ShortageOf(const path& folder, uint64_t tenths, uint64_t bytes) {
  struct statvfs disk{};
  // A disk that cannot be asked counts as having room.
  if (statvfs(folder.c_str(), &disk) != 0) return {};
  const auto lacking = [&](uint64_t all, uint64_t available, uint64_t wanted) {
    // Of 1,000 bytes one tenth is to stay free after 50 more: 150 are needed, and with 120
    // available 30 are lacking.
    const uint64_t needed = all / 10 * tenths + wanted;
    return available >= needed ? 0 : needed - available;
  };
  return {lacking(disk.f_blocks * disk.f_frsize, disk.f_bavail * disk.f_frsize, bytes),
          lacking(disk.f_files, disk.f_favail, 0)};
}

bool ReachesLastTenth(const path& folder, uint64_t bytes) { return static_cast<bool>(ShortageOf(folder, 1, bytes)); }

SortingLimit::SortingLimit() : m_outer(std::exchange(t_limit, this)) {}

SortingLimit::~SortingLimit() { t_limit = m_outer; }

bool SortingLimit::IsSet() { return t_limit != nullptr; }

bool SortingLimit::HasStruck() { return t_limit && t_limit->m_hasStruck; }

// SQLite sorts in the same folder.
bool SortingLimit::Strikes() { return t_limit && (t_limit->m_hasStruck |= ReachesLastTenth(TempRoot())); }

}  // namespace kelvo
