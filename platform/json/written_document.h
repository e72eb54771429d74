#pragma once

#include <string_view>

#include "base/files.h"
#include "json/document.h"

namespace kelvo {

// Says what is wrong with a text that somebody has written by hand, and in which line. A member that stands twice in
// one object is a fault too, since only one of the two could count.
void CheckWritten(std::string_view text);

// Reads no further: a picture may be larger than the memory.
bool BeginsAsObject(const path& file);

template <class Document = IJSONObject>
ComPtr<Document> ParseWritten(std::string_view text) {
  CheckWritten(text);
  return ParseJSON<Document>(text);
}

}  // namespace kelvo
