#pragma once

// Structured storage: one file that holds named streams. Layer files are such.

#include <map>
#include <string_view>

#include "base/files.h"
#include "com/stream.h"

namespace kelvo {

// Holds its streams in memory, so it is for small documents.
class CompoundFile {
 public:
  // Starts without streams. Nothing reaches the file before Commit.
  void Create(const path& file);
  // E_FAIL for a file of another kind.
  void Open(const path& file);

  // Takes the place of a stream of that name.
  ComPtr<IStream> CreateStream(std::string_view name);
  // At its beginning; null when there is none.
  ComPtr<IStream> OpenStream(std::string_view name);
  // The file appears whole or not at all, and replaces an older one.
  void Commit();

 private:
  path m_path;
  std::map<String, ComPtr<IMemoryStream>, std::less<>> m_streams;
};

}  // namespace kelvo
