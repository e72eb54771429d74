#pragma once

#include <string_view>
#include <vector>

#include "geodatabase/history/statements.h"
#include "geodatabase/versions.h"

// The rows that describe versions, and who may see, write and alter each.
namespace kelvo {
class Store;
struct HistoryState;
}  // namespace kelvo

// The records of versions, and who may do what with them. Functions throw.
namespace kelvo::history {

bool CallerMaySee(const VersionInfo& version);
bool CallerMayWrite(const VersionInfo& version);
bool CallerMayAlter(const VersionInfo& version);

// Whoever may see it. E_NO_SUCH_VERSION when it was deleted.
VersionInfo ReadVersion(SqliteConnection& connection, int64_t id);
// Among those that the caller may see.
VersionInfo FindVersion(SqliteConnection& connection, std::string_view text);
std::vector<VersionInfo> ListVersions(SqliteConnection& connection, const VersionFilter& filter);
// The id of the one that is named so. A file without versions is DEFAULT alone.
int64_t BranchNamed(Store& store, std::string_view version);

// These run inside a unit of work.
int64_t CreateVersion(HistoryState& state, int64_t parent, const NewVersion& wanted);
void RenameVersion(SqliteConnection& connection, int64_t id, std::string_view owner, std::string_view name);
void DeleteVersion(HistoryState& state, const VersionInfo& version);
// E_VERSION_IN_USE: without it, or under another owner, the replica could not synchronise any more.
void CheckHasNoReplica(SqliteConnection& connection, const VersionInfo& version);

// Without the owner.
std::string_view PlainName(const VersionInfo& version);

}  // namespace kelvo::history
