/*
 * Builds JSON in one buffer that is kept longer than its used part, so that values are spelled
 * through plain pointers. A value passes through Begin or BeginUnescaped, which check its place,
 * write comma and name and answer a pointer with room behind it; Advance then turns the end of
 * what was written into m_size. Room may move the buffer, so a pointer from an earlier call must
 * not be used after it. Positions of marks count from the start of the whole output, so m_passed
 * is subtracted before they are used in the buffer.
 */
#include "json/writer.h"

#include <algorithm>

#include "base/large_text.h"
#include "json/document.h"
#include "json/document/parser.h"
#include "json/spelling.h"

namespace kelvo {

namespace {

constexpr size_t kPassOnSize = 64 * 1024;
// The string zeroes what it grows by, and Raw cuts that off again: small steps keep both cheap.
constexpr size_t kGrowthStep = 256;
// Long texts are escaped in pieces, so that the worst case need not be reserved for the whole.
constexpr size_t kTextPiece = 1024;
// Reached only by a document that contains itself.
constexpr size_t kDeepestDocument = 4 * kDeepestJSON;

}  // namespace

JSONKey::JSONKey(std::string_view name) {
  AppendJSONText(&m_escaped, name);
  m_escaped += ':';
}

JSONWriter::JSONWriter(IStream* stream) : m_stream(stream) {
  if (!stream) Fail(E_POINTER);
}

void JSONWriter::Trim() {
  m_text.resize(Buffered());
  m_size = m_limit = m_text.size();
  m_isLent = false;
}

// Also the way back from Raw: while the buffer is lent, m_size and m_limit are 0, so the next Room
// lands here and Buffered() counts in what the caller appended.
void JSONWriter::Grow(size_t size) {
  m_size = Buffered();
  m_isLent = false;
  // Bytes behind the oldest mark must stay, since Rewind can only cut what is still in the buffer.
  // With a mark at 100000 and 65536 bytes passed on, 34464 may go.
  if (m_stream && m_size >= kPassOnSize) PassOn(m_marks.empty() ? m_size : m_marks.front().position - m_passed);
  KeepRoom(&m_text);
  m_text.resize(m_size + size + kGrowthStep);
  m_limit = m_text.size();
}

void JSONWriter::PassOn(size_t end) {
  if (end == 0) return;
  ThrowIfFailed(WriteBytes(m_stream, {m_text.data(), end}));
  m_text.erase(0, end);
  m_size -= end;
  m_limit = m_size;
  m_passed += end;
}

char* JSONWriter::BeginUnescaped(const JSONName& name, size_t size) {
  // `{}` has no data pointer, while an empty text has one and is a valid key. Outside an object a
  // name that is not empty is refused, and so is a second value at the root.
  const bool isNamed = name.text.data() != nullptr;
  if (m_isInObject ? !isNamed : !name.text.empty() || (m_hasValue && m_open.empty())) Fail(E_FAIL);
  char* at = Room(1 + size);
  *at = ',';
  // The comma just stored counts only when a value stands before; otherwise the next byte
  // overwrites it.
  at += m_hasValue;
  m_hasValue = true;
  if (!m_isInObject) return at;
  // AppendText asks for room itself and may move the buffer, so the position is saved first and
  // the pointer fetched anew afterwards.
  Advance(at);
  AppendText(name.text);
  at = Room(1 + size);
  *at = ':';
  return at + 1;
}

void JSONWriter::AppendText(std::string_view text) {
  // Two more bytes for both quotes, which suffice when one piece holds the text; each later piece
  // reserves one for the closing quote.
  char* at = Room(EscapedSize(std::min(text.size(), kTextPiece)) + 2);
  *at++ = '"';
  at = EscapeJSON(at, &text, kTextPiece);
  while (!text.empty()) {
    Advance(at);
    at = EscapeJSON(Room(EscapedSize(kTextPiece) + 1), &text, kTextPiece);
  }
  *at++ = '"';
  Advance(at);
}

void JSONWriter::Open(const JSONName& name, char opening) {
  char* at = Begin(name, 1);
  *at = opening;
  Advance(at + 1);
  m_open.push_back(opening);
  m_isInObject = opening == '{';
  m_hasValue = false;
}

void JSONWriter::Close(char opening, char closing) {
  if (m_open.empty() || m_open.back() != opening) Fail(E_FAIL);
  *Room(1) = closing;
  ++m_size;
  m_open.pop_back();
  m_isInObject = !m_open.empty() && m_open.back() == '{';
  // The closed object or array is itself a value of the one around it, so a comma must precede the
  // next.
  m_hasValue = true;
}

void JSONWriter::WriteRaw(const JSONName& name, std::string_view json) {
  if (json.empty()) Fail(E_FAIL);
  char* at = Begin(name, json.size());
  std::memcpy(at, json.data(), json.size());
  Advance(at + json.size());
}

std::string* JSONWriter::Raw(const JSONName& name) {
  Advance(Begin(name, 1));
  // The surplus goes, so that the caller's appends land directly behind the name.
  m_text.resize(m_size);
  m_size = m_limit = 0;
  m_isLent = true;
  return &m_text;
}

void JSONWriter::WriteDouble(const JSONName& name, double number) {
  Advance(SpellNumber(Begin(name, kLongestNumber), number));
}

void JSONWriter::WriteFloat(const JSONName& name, float number) {
  Advance(SpellNumber(Begin(name, kLongestNumber), number));
}

void JSONWriter::WriteNumber(const JSONName& name, double number, int decimals) {
  Advance(SpellNumber(Begin(name, kLongestNumber), number, decimals));
}

void JSONWriter::WriteText(const JSONName& name, std::string_view text) {
  // A view without data is written as null, an empty one with data as "".
  if (!text.data()) return Write(name, nullptr);
  Advance(Begin(name, 1));
  AppendText(text);
}

void JSONWriter::WriteVariant(const JSONName& name, const Variant& value) {
  if (value.IsText()) return WriteText(name, value.Text());
  if (value.IsInteger()) return Write(name, value.Integer());
  if (value.IsNothing()) return Write(name, nullptr);
  if (value.Type() == VT_R8) return WriteDouble(name, value.Number());
  if (value.Type() == VT_R4) return WriteFloat(name, static_cast<float>(value.Number()));
  if (value.Type() == VT_BOOL) return Write(name, value.Boolean());
  JSONNode::From(value).WriteTo(this, name);
}

void JSONWriter::WriteDocument(const JSONName& name, IJSONObject* object) {
  if (!object) return Write(name, nullptr);
  if (m_open.size() >= kDeepestDocument) Fail(E_FAIL);
  StartObject(name);
  object->WriteContent(this);
  EndObject();
}

void JSONWriter::WriteDocument(const JSONName& name, IJSONArray* array) {
  if (!array) return Write(name, nullptr);
  if (m_open.size() >= kDeepestDocument) Fail(E_FAIL);
  StartArray(name);
  array->WriteContent(this);
  EndArray();
}

size_t JSONWriter::Mark() {
  m_marks.push_back({Size(), m_open, m_hasValue});
  return m_marks.back().position;
}

void JSONWriter::Rewind(size_t mark) {
  while (!m_marks.empty() && m_marks.back().position > mark) m_marks.pop_back();
  if (m_marks.empty() || m_marks.back().position != mark) Fail(E_FAIL);
  Trim();
  // m_limit stays at the end of the text, so the bytes cut off become room for the next values.
  m_size = mark - m_passed;
  m_open = m_marks.back().open;
  m_hasValue = m_marks.back().hasValue;
  m_isInObject = !m_open.empty() && m_open.back() == '{';
}

void JSONWriter::Release(size_t mark) {
  const auto found =
      std::find_if(m_marks.rbegin(), m_marks.rend(), [&](const Marked& marked) { return marked.position == mark; });
  // The search runs backwards, so of several marks at one position the latest goes. next().base()
  // turns the reverse iterator into a forward one to the same element. An unknown mark is ignored.
  if (found != m_marks.rend()) m_marks.erase(std::next(found).base());
}

void JSONWriter::Finish() {
  if (!m_open.empty()) Fail(E_FAIL);
  m_marks.clear();
  Trim();
  if (m_stream) PassOn(m_size);
}

std::string JSONWriter::TakeText() {
  Trim();
  std::string text = std::move(m_text);
  m_text.clear();
  m_size = m_limit = m_passed = 0;
  m_isInObject = m_hasValue = false;
  m_open.clear();
  m_marks.clear();
  return text;
}

}  // namespace kelvo
