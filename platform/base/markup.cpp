#include "base/markup.h"

#include <algorithm>
#include <charconv>

#include "base/text.h"

namespace kelvo {

namespace {

// Dangerous even without their ">", which the page around the text would supply.
constexpr std::string_view kActiveElements[] = {"applet",   "base",   "embed",  "form",  "frame",
                                                "frameset", "iframe", "img",    "link",  "math",
                                                "meta",     "object", "script", "style", "svg"};

// Many of these are also names of columns, as in "height<area"; they count only in a complete tag.
constexpr std::string_view kOtherElements[] = {
    "area",     "audio",    "bgsound", "body",    "button",    "canvas", "details", "dialog",  "head",
    "html",     "image",    "input",   "isindex", "keygen",    "map",    "marquee", "noembed", "noframes",
    "noscript", "option",   "param",   "picture", "plaintext", "portal", "select",  "slot",    "source",
    "template", "textarea", "title",   "track",   "video",     "xmp"};

constexpr std::string_view kScriptSchemes[] = {"javascript:", "vbscript:", "data:text/html"};

constexpr std::pair<std::string_view, char> kNamedReferences[] = {
    {"&colon;", ':'}, {"&sol;", '/'}, {"&Tab;", '\t'}, {"&NewLine;", '\n'}};

bool IsLetter(char c) { return (c | 0x20) >= 'a' && (c | 0x20) <= 'z'; }

bool IsAmong(std::string_view name, std::span<const std::string_view> names) {
  return std::ranges::any_of(names, [&](std::string_view other) { return EqualAsciiNoCase(name, other); });
}

// Takes one character off the text, or a reference that stands for one.
char TakeCharacter(std::string_view* text) {
  if (text->starts_with("&#")) {
    const bool hexadecimal = text->size() > 2 && ((*text)[2] | 0x20) == 'x';
    uint32_t code = 0;
    const auto [end, error] =
        std::from_chars(text->data() + 2 + hexadecimal, text->data() + text->size(), code, hexadecimal ? 16 : 10);
    if (error == std::errc()) {
      text->remove_prefix(end - text->data());
      if (text->starts_with(';')) text->remove_prefix(1);
      return code < 0x80 ? static_cast<char>(code) : '?';
    }
  }
  for (const auto& [reference, character] : kNamedReferences) {
    if (!text->starts_with(reference)) continue;
    text->remove_prefix(reference.size());
    return character;
  }
  const char character = text->front();
  text->remove_prefix(1);
  return character;
}

// Browsers read references in an address and pass over tabs and line breaks.
bool HasScriptAddress(std::string_view value) {
  if (value.find_first_of(":&") == value.npos) return false;
  String plain;
  while (!value.empty()) {
    if (const char c = TakeCharacter(&value); static_cast<unsigned char>(c) > ' ')
      plain += IsLetter(c) ? static_cast<char>(c | 0x20) : c;
  }
  return std::ranges::any_of(kScriptSchemes, [&](std::string_view scheme) { return plain.find(scheme) != plain.npos; });
}

// Script needs no parentheses to run: "instanceof" calls, and a comment reaches into the next text of the page.
bool IsPlainValue(std::string_view value) {
  constexpr std::string_view kSigns = " 0123456789_.,:%-)";
  return std::ranges::all_of(value, [&](char c) { return IsLetter(c) || (c & 0x80) || kSigns.find(c) != kSigns.npos; });
}

// Reads one tag the way a browser does.
class TagReader {
 public:
  // `text` begins with the tag's name.
  explicit TagReader(std::string_view text) : m_rest(text) {}

  bool IsSafe() {
    std::string_view element = TakeUntil(" \t\n\f\r/>");
    // In an XML document any prefix can stand for HTML.
    element.remove_prefix(element.rfind(':') + 1);
    if (IsAmong(element, kActiveElements)) return false;
    bool safeWhenComplete = !IsAmong(element, kOtherElements);
    for (Skip(" \t\n\f\r/"); !m_rest.empty() && m_rest.front() != '>'; Skip(" \t\n\f\r/")) {
      const std::string_view name = TakeUntil(" \t\n\f\r/>=", 1);
      const std::string_view value = TakeValue();
      if (m_endsInQuote || HasScriptAddress(name) || HasScriptAddress(value)) return false;
      if (value.empty() || name.size() <= 2 || !EqualAsciiNoCase(name.substr(0, 2), "on")) continue;
      // "A<B AND ONLINE=1" is no complete tag, and its value can neither call nor assign.
      if (!IsPlainValue(value)) return false;
      safeWhenComplete = false;
    }
    return safeWhenComplete || m_rest.empty();
  }

  size_t Unread() const { return m_rest.size(); }

 private:
  void Skip(std::string_view characters) {
    m_rest.remove_prefix(std::min(m_rest.find_first_not_of(characters), m_rest.size()));
  }

  std::string_view TakeUntil(std::string_view stops, size_t least = 0) {
    const std::string_view taken = m_rest.substr(0, m_rest.find_first_of(stops, least));
    m_rest.remove_prefix(taken.size());
    return taken;
  }

  std::string_view TakeValue() {
    Skip(" \t\n\f\r");
    if (!m_rest.starts_with('=')) return {};
    m_rest.remove_prefix(1);
    Skip(" \t\n\f\r");
    if (!m_rest.starts_with('"') && !m_rest.starts_with('\'')) return TakeUntil(" \t\n\f\r>");
    const std::string_view value = TakeUntil(m_rest.substr(0, 1), 1).substr(1);
    m_endsInQuote = m_rest.empty();
    if (!m_endsInQuote) m_rest.remove_prefix(1);
    return value;
  }

  std::string_view m_rest;
  // Another text of the page could close the quote and add attributes, without a "<" of its own.
  bool m_endsInQuote = false;
};

}  // namespace

// Every "<" is tried, also inside another tag: a comment around that one would end it elsewhere. The budget keeps
// this from taking quadratic time.
bool IsSafeText(std::string_view text) {
  size_t budget = (size_t{1} << 22) + 4 * text.size();
  for (size_t bracket = text.find('<'); bracket != text.npos; bracket = text.find('<', bracket + 1)) {
    std::string_view tag = text.substr(bracket + 1);
    if (tag.starts_with('/')) tag.remove_prefix(1);
    if (tag.empty() || !IsLetter(tag.front())) continue;
    TagReader reader(tag);
    if (!reader.IsSafe()) return false;
    const size_t read = tag.size() - reader.Unread();
    if (read > budget) return false;
    budget -= read;
  }
  return true;
}

String EncodeMarkup(std::string_view text) {
  return IsSafeText(text) ? String(text) : Replace(Replace(text, "<", "&lt;"), ">", "&gt;");
}

String ShownName(std::string_view name) {
  constexpr size_t kMostShown = 100;
  const std::string_view start = FirstChars(name, kMostShown);
  return EncodeMarkup(start.size() == name.size() ? String(name) : String(start) + "...");
}

}  // namespace kelvo
