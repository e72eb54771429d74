#pragma once

#include <list>
#include <map>

#include "geodatabase/all_datasets.h"
#include "geodatabase/snapshot.h"
#include "geodatabase/workspace.h"

namespace kelvo {

// The workspaces of one map. Layers on the same file share one, since callers compare by identity.
class Databases {
 public:
  ComPtr<IWorkspace> Open(const String& path);

 private:
  std::map<String, ComPtr<IWorkspace>> m_open;
  // Of shared ones.
  std::list<Snapshot> m_snapshots;
};

// While it lives, the maps of its thread take their workspaces from each other: to open a file takes long when it has
// many tables. All see a file as it was when it was opened. Else a change of its structure meanwhile would reach some
// of their layers only, and nobody could tell afterwards.
class SharedDatabases {
 public:
  SharedDatabases();
  SharedDatabases(const SharedDatabases&) = delete;
  SharedDatabases& operator=(const SharedDatabases&) = delete;
  ~SharedDatabases();

 private:
  Databases m_databases;
  Databases* m_outer;
};

}  // namespace kelvo
