/*
 * Holds the path of a file or folder in the making, creates its parent folder but not the thing
 * itself, and removes what is there at the end unless Keep was called.
 */
#include "geodatabase/replicas/new_file.h"

#include "base/archive.h"
#include "base/text.h"

namespace kelvo::replicas {
namespace {

String RandomDigits() {
  String digits = ToLower(GuidText(NewGuid()));
  // Drops the braces and hyphens of the GUID text.
  std::erase_if(digits, [](unsigned char letter) { return !std::isxdigit(letter); });
  return digits;
}

}  // namespace

NewFile::NewFile(path place) : m_place(std::move(place)) {
  if (exists(m_place)) Fail(E_FAIL, Format("The file %s exists already.", m_place.filename().native()));
  if (m_place.has_parent_path()) CreateFolder(m_place.parent_path());
}

NewFile::NewFile(const path& folder, std::string_view extension)
    : NewFile(folder / Format("_opx_qv%s%s", RandomDigits(), extension)) {}

NewFile::~NewFile() {
  // With an error code remove_all reports failure without throwing, which a destructor must not
  // do.
  std::error_code ignored;
  if (!m_isKept) remove_all(m_place, ignored);
}

void NewFile::Compress() {
  path archive = path(m_place).replace_extension(".zip");
  Zip(archive, {&m_place, 1});
  // From here on Path and the destructor mean the archive.
  RemoveTree(std::exchange(m_place, std::move(archive)));
}

}  // namespace kelvo::replicas
