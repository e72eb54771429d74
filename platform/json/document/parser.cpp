#include "json/document/parser.h"

#include <rapidjson/error/en.h>
#include <rapidjson/memorystream.h>
#include <rapidjson/reader.h>
#include <unicode/utf16.h>

#include <charconv>
#include <cstdlib>
#include <iterator>
#include <new>

#include "base/text.h"

namespace kelvo {

namespace {

// The reader checks the spelling of numbers only: from_chars is both quicker and exact.
constexpr unsigned kParseFlags = rapidjson::kParseIterativeFlag | rapidjson::kParseNumbersAsStringsFlag;
// Of a list that is left in its text. Small requests are so parsed only once.
constexpr size_t kElementsRead = 100;
// A value of two bytes takes fifty in memory. What is left in its text counts as one.
constexpr size_t kMostValues = 16'000'000;

// The reader's own writes through the null of a failed allocation.
struct ThrowingAllocator {
  static constexpr bool kNeedFree = true;

  void* Malloc(size_t size) { return size == 0 ? nullptr : Checked(std::malloc(size)); }
  void* Realloc(void* block, size_t, size_t size) {
    if (size > 0) return Checked(std::realloc(block, size));
    std::free(block);
    return nullptr;
  }
  static void Free(void* block) noexcept { std::free(block); }

 private:
  static void* Checked(void* block) { return block ? block : throw std::bad_alloc(); }
};

using Reader = rapidjson::GenericReader<rapidjson::UTF8<>, rapidjson::UTF8<>, ThrowingAllocator>;

// Values wait on a stack until their container ends, which then gets exactly the room it needs.
class NodeBuilder : public rapidjson::BaseReaderHandler<rapidjson::UTF8<>, NodeBuilder> {
 public:
  NodeBuilder(const rapidjson::MemoryStream& stream, LongLists lists) : m_stream(stream), m_lists(lists) {}

  bool Null() { return Push({JSONKind::null, nullptr}); }
  bool Bool(bool value) { return Push({JSONKind::boolean, value}); }
  bool String(const char* text, size_t size, bool) { return Push({JSONKind::text, std::string_view(text, size)}); }
  bool RawNumber(const char* text, size_t size, bool);
  bool StartObject() { return Descend(); }
  bool Key(const char* text, size_t size, bool);
  bool EndObject(size_t count);
  bool StartArray() { return Descend(); }
  bool EndArray(size_t count);

  JSONNode TakeRoot() { return std::move(m_values.back()); }
  // Set when the builder itself ended the parse.
  const char* Objection() const { return m_objection; }

 private:
  // The iterative reader tells of a bracket while the stream still stands on it.
  struct OpenContainer {
    const char* bracket;
    size_t first, heldBefore;
  };

  bool Push(JSONNode node) {
    if (++m_held > kMostValues) return Reject("Too many values.");
    m_values.push_back(std::move(node));
    return true;
  }
  bool Descend() {
    m_open.push_back({m_stream.src_, m_values.size(), m_held});
    return m_open.size() <= kDeepestJSON || Reject("Nested too deeply.");
  }
  bool IsInLongList() const {
    return !m_open.empty() && *m_open.back().bracket == '[' && m_values.size() - m_open.back().first >= kElementsRead;
  }
  bool Reject(const char* objection) {
    m_objection = objection;
    return false;
  }

  const rapidjson::MemoryStream& m_stream;
  const LongLists m_lists;
  std::vector<OpenContainer> m_open;
  std::vector<JSONNode> m_values;
  std::vector<std::string> m_keys;
  size_t m_held = 0;
  const char* m_objection = nullptr;
};

bool NodeBuilder::RawNumber(const char* text, size_t size, bool) {
  const char* end = text + size;
  int64_t integer = 0;
  const auto whole = std::from_chars(text, end, integer);
  if (whole.ptr == end && whole.ec == std::errc()) return Push(JSONNode::OfInteger(integer));
  double number = 0;
  const bool fits = std::from_chars(text, end, number).ec == std::errc();
  // Too small for a double is zero.
  const bool isTiny = !fits && std::string_view(text, size).find('-', 1) != std::string_view::npos;
  return fits || isTiny ? Push(JSONNode::OfNumber(number)) : Reject("Number out of range.");
}

bool NodeBuilder::Key(const char* text, size_t size, bool) {
  m_keys.emplace_back(text, size);
  return true;
}

bool NodeBuilder::EndObject(size_t count) {
  const std::string_view text(m_open.back().bracket, m_stream.src_ + 1);
  const size_t heldBefore = m_open.back().heldBefore;
  m_open.pop_back();
  const auto object = MakeJSONObject();
  object->Reserve(count);
  for (size_t left = count; left > 0; --left) {
    object->PutNode(std::move(m_keys[m_keys.size() - left]), std::move(m_values[m_values.size() - left]));
  }
  m_keys.resize(m_keys.size() - count);
  m_values.resize(m_values.size() - count);
  if (m_lists == LongLists::read || !IsInLongList()) return Push(JSONNode(object));
  m_held = heldBefore;
  return Push(JSONNode::OfUnread(text));
}

bool NodeBuilder::EndArray(size_t count) {
  m_open.pop_back();
  const auto end = std::make_move_iterator(m_values.end());
  const auto array = Make<IJSONArray>(std::vector<JSONNode>(end - static_cast<ptrdiff_t>(count), end));
  m_values.resize(m_values.size() - count);
  return Push(JSONNode(array));
}

// 0 where no escaped unit stands.
uint16_t EscapedUnitAt(std::string_view text, size_t at) {
  constexpr size_t kSize = 6;
  uint16_t unit = 0;
  if (text.size() < kSize || at > text.size() - kSize || text.substr(at, 2) != "\\u") return 0;
  const char* const end = text.data() + at + kSize;
  return std::from_chars(end - 4, end, unit, 16).ptr == end ? unit : 0;
}

// A web page may cut a text within a character of two units, and then sends a half that UTF-8 does not have: it becomes
// U+FFFD. Empty when there is none.
String WithoutHalves(std::string_view text) {
  String mended;
  for (size_t at = text.find('\\'); at != text.npos; at = text.find('\\', at)) {
    const uint16_t unit = EscapedUnitAt(text, at);
    const bool isPair = U16_IS_LEAD(unit) && U16_IS_TRAIL(EscapedUnitAt(text, at + 6));
    if (U16_IS_SURROGATE(unit) && !isPair) {
      if (mended.empty()) mended = text;
      mended.replace(at + 2, 4, "fffd");
    }
    at += isPair ? 12 : 2;
  }
  return mended;
}

}  // namespace

JSONNode ParseNode(std::string_view text, String* problem, LongLists lists) {
  if (!IsUtf8(text)) {
    *problem = "Invalid JSON: the text is not UTF-8.";
    return {};
  }
  const String mended = WithoutHalves(text);
  if (!mended.empty()) {
    text = mended;
    lists = LongLists::read;
  }
  rapidjson::MemoryStream stream(text.data(), text.size());
  NodeBuilder builder(stream, lists);
  const rapidjson::ParseResult result = Reader().Parse<kParseFlags>(stream, builder);
  // To the reader a zero byte is the end of the text.
  if (!result.IsError() && stream.Tell() == text.size()) return builder.TakeRoot();
  const char* reason = result.IsError() ? rapidjson::GetParseError_En(result.Code()) : "Unexpected character.";
  *problem = Format("Invalid JSON at position %d: %s", result.IsError() ? result.Offset() : stream.Tell(),
                    builder.Objection() ? builder.Objection() : reason);
  return {};
}

}  // namespace kelvo
