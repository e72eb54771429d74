#pragma once

#include <map>
#include <mutex>
#include <optional>

#include "geodatabase/history/statements.h"

// Other programs write the file past us. The next unit of work does for their edits what follows from ours, at a cost
// that goes by what they have changed. Two numbers in kelvo_geodatabase say how far that has come: images of DEFAULT
// after the moment `seen` are theirs, and at the schema version `tables_seen` the tables were as the catalogue has
// them. Functions throw.
namespace kelvo {

struct HistoryState;

namespace history {

struct ClassHistory;

// Before a unit of work that takes in the tables that they have made anew: all of it that needs no lock for long. Until
// the result goes, other threads leave such tables alone, and get nothing.
std::optional<std::unique_lock<std::mutex>> PrepareToFollow(HistoryState& state);

// At the beginning of a unit of work, once it has its moment.
void FollowOtherPrograms(HistoryState& state);

// Triggers are plain SQL, since other programs run them too. Their rows share a moment until the clock moves on or
// somebody has been given it: a bulk edit must not carry the file's clock into the future.
inline constexpr std::string_view kForeignMoment = R"(
      UPDATE kelvo_geodatabase SET busy = -1,
        last_moment = max(last_moment + (busy = 0), CAST((julianday('now') - 2440587.5) * 86400000 AS INTEGER))
        WHERE busy < 1;)";

// In a class without a history, triggers note the rows that other programs write.
void CreateNoteTriggers(SqliteConnection& connection, const ClassHistory& history);
void DropNoteTriggers(SqliteConnection& connection, int32_t dataset);

// One more trigger of such a class never runs. SQLite carries new names into the list of its columns, and leaves the
// texts in it as they were, so the two tell which columns were renamed.
class NameTriggers {
 public:
  explicit NameTriggers(SqliteConnection& connection);

  // The former names, each with the present one.
  std::vector<std::pair<String, String>> FindRenamed(const ClassHistory& history) const;
  // Whether it names the columns as they are.
  bool AreCurrent(const ClassHistory& history) const;

 private:
  std::map<String, String> m_sql;
};

}  // namespace history
}  // namespace kelvo
