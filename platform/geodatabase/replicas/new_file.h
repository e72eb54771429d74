#pragma once

#include "base/files.h"

namespace kelvo::replicas {

// A file or folder that is being made: it is removed unless it is kept.
class NewFile {
 public:
  // E_FAIL when it exists.
  explicit NewFile(path place);
  // In that folder, under a name that nobody can guess.
  NewFile(const path& folder, std::string_view extension);
  NewFile(const NewFile&) = delete;
  NewFile& operator=(const NewFile&) = delete;
  ~NewFile();

  const path& Path() const { return m_place; }
  // An archive of it takes its place.
  void Compress();
  void Keep() { m_isKept = true; }

 private:
  path m_place;
  bool m_isKept = false;
};

}  // namespace kelvo::replicas
