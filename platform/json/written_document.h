#pragma once

#include <string_view>

#include "json/document.h"

// Documents that somebody has written by hand.
namespace kelvo {

// Says what is wrong with the text, and in which line. A member that stands twice in one object is a fault too, since
// only one of the two could count.
HRESULT CheckWritten(std::string_view text);

template <class Document>
HRESULT ParseWritten(std::string_view text, Document** document) {
  RETURN_IF_FAILED(CheckWritten(text));
  return ParseJSON(text, document);
}

}  // namespace kelvo
