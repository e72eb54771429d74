/*
 * Walks a table by key and, outside a transaction, commits after each portion, so that an error in
 * a later portion leaves the earlier ones written.
 */
#include "geodatabase/history/portions.h"

#include <chrono>
#include <limits>
#include <thread>

#include "base/deadline.h"
#include "base/text.h"

namespace kelvo::history {

void ForEachPortion(SqliteConnection& connection, std::string_view table, std::string_view key,
                    const Work<void(int64_t first, int64_t last)>& work) {
  using Limits = std::numeric_limits<int64_t>;
  if (connection.InTransaction()) return work(Limits::min(), Limits::max());
  const String findNext = Format("SELECT %1 FROM %2 WHERE %1 >= ? ORDER BY %1 LIMIT 1 OFFSET ?", key, table);
  for (std::optional<int64_t> first = Limits::min(); first;) {
    CheckDeadline();
    const auto start = std::chrono::steady_clock::now();
    SqliteTransaction portion(connection);
    const auto next = connection.QueryValue<int64_t>(findNext, *first, kRowsOfPortion);
    // With ids 1 to 45000 the calls get min to 20000, 20001 to 40000 and 40001 to max, so that
    // gaps between ids are covered too.
    work(*first, next ? *next - 1 : Limits::max());
    portion.Commit();
    first = next;
    if (first) std::this_thread::sleep_for(std::chrono::steady_clock::now() - start);
  }
}

}  // namespace kelvo::history
