#include "request/work_folder.h"

#include "host/result_space.h"
#include "host/stores.h"
#include "request/output_files.h"

namespace orvane {
namespace {

path ParentIn(std::string_view outputDirectory) {
  return std::filesystem::weakly_canonical(PathOf(outputDirectory) / kWorkFolder);
}

}  // namespace

WorkFolder::WorkFolder(std::string_view outputDirectory)
    : m_path(CreateUniqueFilePath(ParentIn(outputDirectory).native(), "", "")) {
  ClaimResultSpace();
  // The lock comes first, so that there never is a folder in use without one.
  m_lock.Take(m_path.native(), -1);
  CreateFolder(m_path);
}

WorkFolder::~WorkFolder() {
  // Not RemoveTree: its failure would replace the words of the one that is on its way out.
  std::error_code ignored;
  std::filesystem::remove_all(m_path, ignored);
}

void RemoveAbandonedWorkFolders(std::string_view outputDirectory) {
  std::error_code ignored;
  for (const auto& entry : std::filesystem::directory_iterator(ParentIn(outputDirectory), ignored)) {
    try {
      if (NamedLock lock; lock.Take(entry.path().native(), 0)) std::filesystem::remove_all(entry, ignored);
    } catch (const HResultError&) {
      // It stays for another time: the service can start all the same.
    }
  }
}

}  // namespace orvane
