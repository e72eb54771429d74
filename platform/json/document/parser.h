#pragma once

#include "json/document.h"

namespace kelvo {

inline constexpr size_t kDeepestJSON = 256;

enum class LongLists { read, leftInText };

// Any one value; absent, with the reason in `problem`, when the text is none.
JSONNode ParseNode(std::string_view text, String* problem, LongLists lists = LongLists::read);

}  // namespace kelvo
