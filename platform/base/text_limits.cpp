#include "base/text_limits.h"

#include "base/text.h"

namespace kelvo {
namespace {

// 0 when XML has no place for what stands at the front.
size_t CarriableSize(std::string_view text) {
  const auto first = static_cast<unsigned char>(text.front());
  if (first < 0x80) return first >= ' ' || first == '\t' || first == '\n' || first == '\r';
  const std::string_view character = text.substr(0, first < 0xE0 ? 2 : first < 0xF0 ? 3 : 4);
  return IsUtf8(character) && character != "\xEF\xBF\xBE" && character != "\xEF\xBF\xBF" ? character.size() : 0;
}

}  // namespace

String CarriableText(std::string_view text) {
  String carriable;
  size_t copied = 0;
  // Most texts are printable ASCII to their end.
  const char *plain = text.data(), *const end = plain + text.size();
  while (plain != end && *plain >= ' ' && *plain <= '~') ++plain;
  for (size_t position = plain - text.data(); position < text.size();) {
    const size_t size = CarriableSize(text.substr(position));
    if (size == 0) {
      carriable.append(text, copied, position - copied).append("\xEF\xBF\xBD");
      copied = position + 1;
    }
    position += size ? size : 1;
  }
  carriable.append(text, copied);
  return carriable;
}

String WithCarriageReturns(std::string_view xml) { return Replace(xml, "\r", "&#13;"); }

std::string_view FirstBytes(std::string_view text, size_t count) noexcept {
  if (count >= text.size()) return text;
  while (count > 0 && (text[count] & 0xC0) == 0x80) --count;
  return text.substr(0, count);
}

}  // namespace kelvo
