#include "json/document/parser.h"

#include <rapidjson/error/en.h>
#include <rapidjson/memorystream.h>
#include <rapidjson/reader.h>
#include <unicode/utf16.h>

#include <algorithm>
#include <charconv>
#include <cstdlib>
#include <iterator>
#include <new>
#include <span>

#include "base/text.h"

namespace kelvo {

namespace {

// The reader checks the spelling of numbers only: from_chars is both quicker and exact.
constexpr unsigned kParseFlags = rapidjson::kParseIterativeFlag | rapidjson::kParseNumbersAsStringsFlag;
// A value of two bytes takes fifty in memory.
constexpr size_t kMostValues = 16'000'000;
// What has more is large. Small requests are so parsed only once.
constexpr size_t kFewValues = 100;
// Of one object that a client sends.
constexpr size_t kMostMembers = 2000;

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

// Values wait on a stack until their container ends, which then gets exactly the room it needs. Those of a container
// that stays in the text are checked, counted and forgotten.
class NodeBuilder : public rapidjson::BaseReaderHandler<rapidjson::UTF8<>, NodeBuilder> {
 public:
  // `kept` is the text that outlives the document. What stands in the stream has the same places in it.
  NodeBuilder(const rapidjson::MemoryStream& stream, const char* kept, LargeValues largeOnes)
      : m_stream(stream), m_kept(kept), m_largeOnes(largeOnes) {}

  bool Null() { return Push({JSONKind::null, nullptr}); }
  bool Bool(bool value) { return Push({JSONKind::boolean, value}); }
  bool String(const char* text, size_t size, bool) {
    return Push(IsSkipping() ? JSONNode() : JSONNode(JSONKind::text, std::string_view(text, size)));
  }
  bool RawNumber(const char* text, size_t size, bool);
  bool StartObject() { return Start(JSONKind::object); }
  bool Key(const char* text, size_t size, bool);
  bool EndObject(size_t) { return End(); }
  bool StartArray() { return Start(JSONKind::array); }
  bool EndArray(size_t) { return End(); }

  JSONNode TakeRoot() { return std::move(m_values.back()); }
  size_t Count() const { return m_count; }
  // Set when the builder itself ended the parse.
  const char* Objection() const { return m_objection; }

 private:
  struct OpenContainer {
    JSONKind kind;
    bool isSkipped;
    bool mayStay;  // in the text, if it is large
    size_t start;  // there
    size_t firstValue, firstKey;
    size_t countBefore;
    size_t size = 0;
    size_t largestObject = 0;  // of those that are read one by one, in values
  };

  bool Push(JSONNode node);
  bool Start(JSONKind kind);
  bool End();
  JSONNode Build(const OpenContainer& container);
  bool Reject(const char* objection) {
    m_objection = objection;
    return false;
  }

  size_t ValuesIn(const OpenContainer& container) const { return m_count - container.countBefore; }
  // Whether only the check needs the next value of the innermost container.
  bool IsSkipping() const {
    if (m_open.empty()) return false;
    const OpenContainer& inner = m_open.back();
    return inner.isSkipped || (inner.mayStay && ValuesIn(inner) >= kFewValues);
  }
  // Such objects are mostly features.
  bool IsReadByItself(JSONKind kind) const {
    return m_largeOnes != LargeValues::read && kind == JSONKind::object && !m_open.empty() &&
           m_open.back().kind == JSONKind::array && m_open.back().size >= kFewValues;
  }

  const rapidjson::MemoryStream& m_stream;
  const char* const m_kept;
  const LargeValues m_largeOnes;
  std::vector<OpenContainer> m_open;
  std::vector<JSONNode> m_values;
  std::vector<std::string> m_keys;
  size_t m_count = 0;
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
  if (m_largeOnes != LargeValues::read && m_open.back().size >= kMostMembers)
    return Reject("An object has too many members.");
  if (!IsSkipping()) m_keys.emplace_back(text, size);
  return true;
}

bool NodeBuilder::Push(JSONNode node) {
  if (!IsSkipping()) m_values.push_back(std::move(node));
  if (!m_open.empty()) ++m_open.back().size;
  return ++m_count <= kMostValues || Reject("Too many values.");
}

// The iterative reader tells of a bracket while the stream still stands on it.
bool NodeBuilder::Start(JSONKind kind) {
  m_open.push_back(
      {.kind = kind,
       .isSkipped = IsSkipping() || IsReadByItself(kind),
       .mayStay = m_largeOnes == LargeValues::left || (m_largeOnes == LargeValues::opened && !m_open.empty()),
       .start = m_stream.Tell(),
       .firstValue = m_values.size(),
       .firstKey = m_keys.size(),
       .countBefore = m_count});
  return m_open.size() <= kDeepestJSON || Reject("Nested too deeply.");
}

bool NodeBuilder::End() {
  const OpenContainer ended = m_open.back();
  m_open.pop_back();
  const bool stays = ended.isSkipped || (ended.mayStay && ValuesIn(ended) > kFewValues);
  const std::string_view text(m_kept + ended.start, m_stream.Tell() + 1 - ended.start);
  JSONNode node = stays ? JSONNode::OfUnread(ended.kind, text) : Build(ended);
  m_values.resize(ended.firstValue);
  m_keys.resize(ended.firstKey);
  m_count += ended.largestObject;
  if (IsReadByItself(ended.kind)) {
    size_t& largest = m_open.back().largestObject;
    largest = std::max(largest, ValuesIn(ended));
    m_count = ended.countBefore;
  }
  return Push(std::move(node));
}

JSONNode NodeBuilder::Build(const OpenContainer& container) {
  const auto values = std::span(m_values).subspan(container.firstValue);
  if (container.kind == JSONKind::array) {
    return JSONNode(Make<IJSONArray>(
        std::vector<JSONNode>(std::make_move_iterator(values.begin()), std::make_move_iterator(values.end()))));
  }
  const auto object = MakeJSONObject();
  object->Reserve(values.size());
  for (size_t i = 0; i < values.size(); ++i) {
    object->PutNode(std::move(m_keys[container.firstKey + i]), std::move(values[i]));
  }
  return JSONNode(object);
}

// 0 where no escaped unit stands.
uint16_t EscapedUnitAt(std::string_view text, size_t at) {
  constexpr size_t kSize = 6;
  uint16_t unit = 0;
  if (text.size() < kSize || at > text.size() - kSize || text.substr(at, 2) != "\\u") return 0;
  const char* const end = text.data() + at + kSize;
  return std::from_chars(end - 4, end, unit, 16).ptr == end ? unit : 0;
}

}  // namespace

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

JSONNode ParseNode(std::string_view text, String* problem, LargeValues largeOnes, size_t* count) {
  if (!IsUtf8(text)) {
    *problem = "Invalid JSON: the text is not UTF-8.";
    return {};
  }
  const String mended = WithoutHalves(text);
  const std::string_view read = mended.empty() ? text : mended;
  rapidjson::MemoryStream stream(read.data(), read.size());
  NodeBuilder builder(stream, text.data(), largeOnes);
  const rapidjson::ParseResult result = Reader().Parse<kParseFlags>(stream, builder);
  if (count) *count += builder.Count();
  // To the reader a zero byte is the end of the text.
  if (!result.IsError() && stream.Tell() == read.size()) return builder.TakeRoot();
  const char* reason = result.IsError() ? rapidjson::GetParseError_En(result.Code()) : "Unexpected character.";
  *problem = Format("Invalid JSON at position %d: %s", result.IsError() ? result.Offset() : stream.Tell(),
                    builder.Objection() ? builder.Objection() : reason);
  return {};
}

}  // namespace kelvo
