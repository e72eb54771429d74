#pragma once

#include <map>

#include "geodatabase/all_datasets.h"
#include "geodatabase/workspace.h"

namespace kelvo {

// The workspaces of one map. Layers on the same file share one, since callers compare by identity.
class Databases {
 public:
  ComPtr<IWorkspace> Open(const String& path);

 private:
  std::map<String, ComPtr<IWorkspace>> m_open;
};

// While it lives, the maps of its thread take their workspaces from each other: to open a file takes long when it has
// many tables.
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
