#include "given_files.h"

#include <assimp/MemoryIOWrapper.h>

#include <cctype>
#include <filesystem>
#include <string>

namespace kelvo::models {
namespace {

// Models come from systems with the other slash, which ignore case.
std::filesystem::path Plain(std::string_view name) {
  std::string text(name);
  for (char& letter : text) {
    letter = letter == '\\' ? '/' : static_cast<char>(std::tolower(static_cast<unsigned char>(letter)));
  }
  return std::filesystem::path(text).lexically_normal();
}

}  // namespace

// A model often names its textures by the folders of its author, which the assets do not have.
const BundleEntry* GivenFiles::Find(std::string_view name) const {
  const std::filesystem::path wanted = Plain(name);
  const BundleEntry* namesake = nullptr;
  for (const BundleEntry& file : m_files) {
    const std::filesystem::path own = Plain(file.name);
    if (own == wanted) return &file;
    if (!namesake && own.filename() == wanted.filename()) namesake = &file;
  }
  return namesake;
}

Assimp::IOStream* GivenFiles::Open(const char* name, const char* mode) {
  const BundleEntry* file = mode[0] == 'r' ? Find(name) : nullptr;
  if (!file) return nullptr;
  return new Assimp::MemoryIOStream(reinterpret_cast<const uint8_t*>(file->bytes.data()), file->bytes.size());
}

void GivenFiles::Close(Assimp::IOStream* file) { delete file; }

}  // namespace kelvo::models
