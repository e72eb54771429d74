/*
 * Cuts JSON from a stream into values while holding one block of up to 64 KB. All reading goes
 * through Current, which refills the used-up buffer; Peek skips blanks, and the other methods
 * build on both.
 */
#include "edit/json_scanner.h"

namespace orvane {
namespace {

constexpr uint32_t kBufferBytes = 64 << 10;

bool IsBlank(int c) { return c == ' ' || c == '\n' || c == '\r' || c == '\t'; }
bool EndsValue(int c) { return c < 0 || c == ',' || c == ':' || c == ']' || c == '}' || IsBlank(c); }

void Require(bool wellFormed) {
  if (!wellFormed) Fail(E_INVALIDARG, "Invalid JSON.");
}

}  // namespace

int JSONScanner::Current() {
  if (m_at == m_buffer.size()) {
    // Adds the used-up block to its start, so Position stays the same across a refill.
    m_start += std::exchange(m_at, 0);
    m_buffer.resize(kBufferBytes);
    uint32_t read = 0;
    // Seeks before each read because another scanner may have moved the shared stream.
    HRESULT result = m_stream->Seek(static_cast<int64_t>(m_start), SeekFrom::start);
    if (Succeeded(result)) result = m_stream->Read(m_buffer.data(), kBufferBytes, &read);
    m_buffer.resize(read);
    if (Failed(result)) Fail(result);
    if (read == 0) return -1;
  }
  return static_cast<unsigned char>(m_buffer[m_at]);
}

int JSONScanner::Peek() {
  while (IsBlank(Current())) ++m_at;
  return Current();
}

void JSONScanner::Expect(char wanted) {
  Require(Peek() == wanted);
  ++m_at;
}

void JSONScanner::ExpectEnd() { Require(Peek() < 0); }

bool JSONScanner::HasMore(char closing, size_t count) {
  if (Peek() == closing) {
    ++m_at;
    return false;
  }
  if (count > 0) Expect(',');
  return true;
}

std::string_view JSONScanner::TakeValue() {
  m_value.clear();
  size_t depth = 0;
  bool inText = false, escaped = false;
  for (int c = Peek(); inText || depth > 0 || !EndsValue(c); c = Current()) {
    Require(c >= 0);
    if (inText) {
      // In "a\"b" the backslash sets `escaped`, so the quote after it does not end the text.
      inText = escaped || c != '"';
      escaped = !escaped && c == '\\';
    } else if (c == '"') {
      inText = true;
    } else if (c == '{' || c == '[') {
      ++depth;
    } else if (c == '}' || c == ']') {
      // Cannot go below zero: at depth 0 a closing bracket ends the loop first.
      --depth;
    }
    m_value.push_back(static_cast<char>(c));
    ++m_at;
  }
  Require(!m_value.empty());
  return m_value;
}

}  // namespace orvane
