#pragma once

#include <string_view>

#include "com/stream.h"
#include "module/platform.h"

namespace orvane {

// Walks JSON that is too large to hold and cuts it into values, which a parser then takes one at a time. It checks the
// punctuation between them, not what is inside. Anything wrong throws HResultError. Several may share a stream.
class JSONScanner {
 public:
  JSONScanner(ComPtr<IStream> stream, uint64_t position) : m_stream(std::move(stream)), m_start(position) {}

  uint64_t Position() const { return m_start + m_at; }
  // The next character that is no blank, which stays; negative at the end.
  int Peek();
  void Expect(char wanted);
  void ExpectEnd();

  // Between the brackets of an array or object: whether another element or member follows. Takes the comma before it,
  // or the closing bracket. `count` is that of those before.
  bool HasMore(char closing, size_t count);
  // One whole value, or a key with its quotes; valid until the next call.
  std::string_view TakeValue();

 private:
  int Current();

  ComPtr<IStream> m_stream;
  // Where the buffer lies in the stream.
  uint64_t m_start;
  String m_buffer;
  size_t m_at = 0;
  String m_value;
};

}  // namespace orvane
