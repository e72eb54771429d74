#include "request/work_folder.h"

#include "host/result_space.h"
#include "host/stores.h"
#include "request/output_files.h"

namespace orvane {
namespace {

path ParentIn(std::string_view outputDirectory) {
  return std::filesystem::weakly_canonical(PathOf(outputDirectory) / kWorkFolder);
}

// Beside the folder, where all processes see it. Its own path stands for a lock whose folder is not there.
String LockOf(path folder) { return folder.replace_extension(".lock"); }

}  // namespace

WorkFolder::WorkFolder(std::string_view outputDirectory)
    : m_path(CreateUniqueFilePath(ParentIn(outputDirectory).native(), "", "")) {
  ClaimResultSpace();
  // The lock comes first, so that there never is a folder in use without one.
  m_lock.Take(LockOf(m_path), -1);
  CreateFolder(m_path);
}

WorkFolder::~WorkFolder() {
  // Not RemoveTree: its failure would replace the words of the one that is on its way out.
  std::error_code ignored;
  std::filesystem::remove_all(m_path, ignored);
}

void RemoveAbandonedWorkFolders(std::string_view outputDirectory) {
  std::error_code ignored;
  // All of them first, since each lock adds a file.
  const std::vector<path> entries(std::filesystem::directory_iterator(ParentIn(outputDirectory), ignored),
                                  std::filesystem::directory_iterator());
  for (const path& entry : entries) {
    try {
      if (NamedLock lock; lock.Take(LockOf(entry), 0)) std::filesystem::remove_all(entry, ignored);
    } catch (const HResultError&) {
      // It stays for another time: the service can start all the same.
    }
  }
}

}  // namespace orvane
