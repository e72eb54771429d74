#pragma once

// A folder in which one request makes its files. It lies in the output directory, so that a finished file gets to its
// place by a rename.

#include <string_view>

#include "base/files.h"
#include "base/process.h"
#include "module/platform.h"

namespace orvane {

class WorkFolder {
 public:
  // Throws HResultError when it cannot be made.
  explicit WorkFolder(std::string_view outputDirectory);
  WorkFolder(const WorkFolder&) = delete;
  WorkFolder& operator=(const WorkFolder&) = delete;
  // Takes along all that is still in it.
  ~WorkFolder();

  const path& Path() const { return m_path; }

 private:
  path m_path;
  // Tells other processes that the folder is in use.
  NamedLock m_lock;
};

// Those of processes that were killed.
void RemoveAbandonedWorkFolders(std::string_view outputDirectory);

}  // namespace orvane
