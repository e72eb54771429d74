/*
 * Keeps a workspace open for each database and lets it follow the writes of others at every run of
 * a chore, until the watch is stopped.
 */
#include "host/state/other_programs_watch.h"

#include <map>
#include <memory>

#include "com/error_info.h"
#include "geodatabase/following.h"
#include "geodatabase/workspace.h"

namespace kelvo {
namespace {

constexpr int64_t kPeriod = 100;

// One that was replaced, or is gone for a while, is opened anew.
void Follow(const String& database, WorkWatch* watch, ComPtr<IWorkspace>& workspace) {
  const DeadlineScope untilItStops({.watch = watch});
  const HRESULT followed = Guarded([&] {
    if (!workspace) workspace = OpenWorkspace(kNullGuid, database);
    FollowOthers(workspace, watch);
  });
  // An empty pointer makes the next run open the database again; the others are still followed in
  // this run.
  if (Failed(followed)) workspace.Reset();
  ClearErrorInfo();
}

}  // namespace

OtherProgramsWatch::OtherProgramsWatch(const std::set<String>& databases)
    : m_chore("The edits of other programs were not followed", kPeriod,
              [this, databases, open = std::make_shared<std::map<String, ComPtr<IWorkspace>>>()] {
                for (const String& database : databases) Follow(database, this, (*open)[database]);
              }) {}

}  // namespace kelvo
