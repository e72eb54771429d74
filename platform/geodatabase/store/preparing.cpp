/*
 * Lets a caller follow and stop long work on a workspace's SQLite connection. While a WriteWatch
 * lives, SQLite counts changed rows into it and regularly hands the count to the caller's
 * function, whose answer false interrupts the running statement.
 */
#include "geodatabase/preparing.h"

#include <sqlite3.h>

#include "geodatabase/history/history_state.h"
#include "geodatabase/store/store.h"

namespace kelvo {
namespace {

constexpr int kStepsPerDeadline = 200'000;

}  // namespace

std::vector<String> MendedTables(IWorkspace* workspace) { return workspace->GetStore().History().State().mended; }

WriteWatch::WriteWatch(IWorkspace* workspace, std::function<bool(int64_t)> tell)
    : m_workspace(workspace), m_tell(std::move(tell)) {
  if (!m_tell) return;
  sqlite3* const handle = workspace->GetStore().Connection().Handle();
  const auto count = [](void* rows, int, const char*, const char*, sqlite3_int64) { ++*static_cast<int64_t*>(rows); };
  const auto stops = [](void* self) {
    const auto* watch = static_cast<WriteWatch*>(self);
    return watch->m_tell(watch->m_rows) ? 0 : 1;
  };
  // SQLite keeps one update hook and one progress handler per connection, and both get pointers
  // into this object, so it must not move before its destructor clears them.
  sqlite3_update_hook(handle, count, &m_rows);
  sqlite3_progress_handler(handle, kStepsPerDeadline, stops, this);
}

WriteWatch::~WriteWatch() {
  if (!m_tell) return;
  sqlite3* const handle = m_workspace->GetStore().Connection().Handle();
  sqlite3_update_hook(handle, nullptr, nullptr);
  sqlite3_progress_handler(handle, 0, nullptr, nullptr);
}

}  // namespace kelvo
