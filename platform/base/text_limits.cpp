/*
 * Fits texts to formats that take only some of them. Mended walks a text with a function that
 * measures the character in front, copies the accepted runs and puts U+FFFD for each refused byte;
 * ValidText and CarriableText differ only in that function. FirstBytes shortens a text without
 * splitting a character.
 */
#include "base/text_limits.h"

#include "base/text.h"

namespace kelvo {
namespace {

// Of the character at the front; 0 for a byte that begins none.
size_t ValidSize(std::string_view text) {
  const auto first = static_cast<unsigned char>(text.front());
  if (first < 0x80) return 1;
  // A stray continuation byte is tried as a pair and fails in IsUtf8, as does a character cut off
  // by the end.
  const std::string_view character = text.substr(0, first < 0xE0 ? 2 : first < 0xF0 ? 3 : 4);
  return IsUtf8(character) ? character.size() : 0;
}

// 0 when XML has no place for what stands at the front.
size_t CarriableSize(std::string_view text) {
  const char first = text.front();
  if (static_cast<unsigned char>(first) < ' ') return first == '\t' || first == '\n' || first == '\r';
  return text.starts_with("\xEF\xBF\xBE") || text.starts_with("\xEF\xBF\xBF") ? 0 : ValidSize(text);
}

template <size_t (*sizeOfFirst)(std::string_view)>
String Mended(std::string_view text) {
  String mended;
  size_t copied = 0;
  // Most texts are printable ASCII to their end.
  const char *plain = text.data(), *const end = plain + text.size();
  while (plain != end && *plain >= ' ' && *plain <= '~') ++plain;
  for (size_t position = plain - text.data(); position < text.size();) {
    const size_t size = sizeOfFirst(text.substr(position));
    if (size == 0) {
      // Only one byte is given up at a time: E2 82 41 becomes two U+FFFD and "A".
      mended.append(text, copied, position - copied).append("\xEF\xBF\xBD");
      copied = position + 1;
    }
    position += size ? size : 1;
  }
  mended.append(text, copied);
  return mended;
}

}  // namespace

String ValidText(std::string_view text) { return Mended<ValidSize>(text); }

String CarriableText(std::string_view text) { return Mended<CarriableSize>(text); }

String WithCarriageReturns(std::string_view xml) { return Replace(xml, "\r", "&#13;"); }

std::string_view FirstBytes(std::string_view text, size_t count) noexcept {
  // Below this line text[count] exists and is the first byte dropped.
  if (count >= text.size()) return text;
  while (count > 0 && (text[count] & 0xC0) == 0x80) --count;
  return text.substr(0, count);
}

}  // namespace kelvo
