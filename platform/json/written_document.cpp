/*
 * Finds faults in hand-written JSON by a parse that keeps nothing but the keys, and tells from the
 * first bytes of a file whether it holds an object. CheckWritten runs before the real parse in
 * ParseWritten, and its messages give the place where the reader stopped.
 */
#include "json/written_document.h"

#include <rapidjson/error/en.h>
#include <rapidjson/memorystream.h>
#include <rapidjson/reader.h>

#include <algorithm>
#include <set>
#include <vector>

#include "base/text.h"
#include "com/stream.h"

namespace kelvo {
namespace {

// Stops at the second of two equal keys of one object.
class KeyCheck : public rapidjson::BaseReaderHandler<rapidjson::UTF8<>, KeyCheck> {
 public:
  bool StartObject() {
    m_open.emplace_back();
    return true;
  }
  bool EndObject(size_t) {
    m_open.pop_back();
    return true;
  }
  bool Key(const char* text, size_t size, bool) {
    // Each open object has its own set, so equal keys in nested or neighbouring objects do not
    // clash. Answering false ends the parse.
    if (m_open.back().emplace(text, size).second) return true;
    m_repeated = std::string_view(text, size);
    return false;
  }

  const std::string& Repeated() const { return m_repeated; }

 private:
  std::vector<std::set<std::string>> m_open;
  std::string m_repeated;
};

String PlaceIn(std::string_view text, size_t offset) {
  const std::string_view before = text.substr(0, offset);
  const auto line = 1 + std::ranges::count(before, '\n');
  return Format("Line %d, column %d", line, before.size() - (before.rfind('\n') + 1) + 1);
}

}  // namespace

void CheckWritten(std::string_view text) {
  rapidjson::MemoryStream stream(text.data(), text.size());
  KeyCheck check;
  // The iterative mode keeps deep nesting off the call stack.
  const auto result = rapidjson::Reader().Parse<rapidjson::kParseIterativeFlag>(stream, check);
  if (!check.Repeated().empty())
    Fail(E_INVALIDARG, Format("%s: '%s' stands twice.", PlaceIn(text, result.Offset()), check.Repeated()));
  // Text that is not UTF-8 gets no syntax message here and goes on to the caller.
  if (result.IsError() && IsUtf8(text)) {
    Fail(E_INVALIDARG,
         Format("%s: this is no JSON. %s", PlaceIn(text, result.Offset()), rapidjson::GetParseError_En(result.Code())));
  }
}

bool BeginsAsObject(const path& file) {
  // Also the marks of UTF-8 and UTF-16, and the latter's zeros.
  constexpr std::string_view kPassedOver("\xEF\xBB\xBF\xFE\xFF\0 \t\r\n", 10);
  char bytes[4096];
  uint32_t read = 0;
  ThrowIfFailed(OpenFile(file.native())->Read(bytes, sizeof bytes, &read));
  const std::string_view text(bytes, read);
  // Skipping zeros finds the brace in UTF-16 of either byte order.
  const size_t start = text.find_first_not_of(kPassedOver);
  return start != text.npos && text[start] == '{';
}

}  // namespace kelvo
