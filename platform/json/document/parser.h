#pragma once

#include "json/document.h"

namespace kelvo {

inline constexpr size_t kDeepestJSON = 256;

// What becomes of large lists and objects: `left` leaves them in the text, and `opened` all but the root. The later
// objects of a long list stay there too, so that they can be read one by one.
enum class LargeValues { read, opened, left };

// Any one value; absent, with the reason in `problem`, when the text is none. What is left in the text is checked too.
// `count` is as in json/in_place.h.
JSONNode ParseNode(std::string_view text, String* problem, LargeValues largeOnes = LargeValues::read,
                   size_t* count = nullptr);

// A web page may cut a text within a character of two units, and then sends a half that UTF-8 does not have: it becomes
// U+FFFD, at the same length. Empty when there is none.
String WithoutHalves(std::string_view json);

}  // namespace kelvo
