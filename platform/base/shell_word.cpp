/*
 * Leaves a text of plain characters as it is and puts others in single quotes, where it's becomes
 * 'it'\''s'.
 */
#include "base/shell_word.h"

#include <algorithm>
#include <cctype>
#include <cstring>

#include "base/text.h"

namespace kelvo {

String ShellWord(const String& text) {
  const auto isPlain = [](unsigned char letter) {
    return std::isalnum(letter) || letter >= 0x80 || std::strchr("/._-+,:@%", letter);
  };
  // Keeps a command from taking the word for an option: -rf becomes ./-rf.
  if (text.starts_with('-')) return ShellWord("./" + text);
  return std::ranges::all_of(text, isPlain) ? text : Format("'%s'", Replace(text, "'", R"('\'')"));
}

}  // namespace kelvo
