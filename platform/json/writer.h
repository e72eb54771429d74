#pragma once

#include <charconv>
#include <concepts>
#include <cstring>
#include <string>
#include <string_view>
#include <vector>

#include "com/stream.h"
#include "com/variant.h"

// Writes JSON straight into a growing text.
namespace kelvo {

class IJSONArray;
class IJSONObject;

// For encoders that append to JSONWriter::Raw. Numbers have as few digits as read back the same; NaN and infinity are
// null. A text comes in quotes, broken UTF-8 in it as U+FFFD.
void AppendJSONNumber(std::string* json, double number);
void AppendJSONText(std::string* json, std::string_view text);

// A key escaped once, for the names that every row repeats.
class JSONKey {
 public:
  explicit JSONKey(std::string_view name);
  // With quotes and colon.
  std::string_view Escaped() const { return m_escaped; }

 private:
  std::string m_escaped;
};

// What a value is written under: a text, a JSONKey, or `{}` for the root and for elements.
struct JSONName {
  JSONName() = default;
  JSONName(const char* name) : text(name) {}
  JSONName(std::string_view name) : text(name) {}
  JSONName(const std::string& name) : text(name) {}
  JSONName(const JSONKey& key) : text(key.Escaped()), isEscaped(true) {}

  std::string_view text;
  bool isEscaped = false;
};

// The answer as it grows. Calls that would give no valid JSON (an unbalanced end, a name missing or misplaced) are
// E_FAIL, and so is a stream that takes no more. The same calls give the same bytes.
class JSONWriter {
 public:
  JSONWriter() = default;
  // Passes on every 64 KB.
  explicit JSONWriter(IStream* stream);

  void StartObject(const JSONName& name = {}) { Open(name, '{'); }
  void EndObject() { Close('{', '}'); }
  void StartArray(const JSONName& name = {}) { Open(name, '['); }
  void EndArray() { Close('[', ']'); }

  // A boolean, an integer, a number, a text, nullptr, a Variant or a document, by the rules of IJSONObject::Add.
  template <class T>
  void Write(const JSONName& name, const T& value);
  // At most `decimals` places, without zeros at the end; all of them when it is negative.
  void WriteNumber(const JSONName& name, double number, int decimals);
  // One ready value, unchanged.
  void WriteRaw(const JSONName& name, std::string_view json);
  // The buffer itself, to which the caller appends exactly one value before any other call.
  std::string* Raw(const JSONName& name = {});

  // Nothing behind a mark is passed to the stream until it is released. Rewind cuts off what was written since and
  // forgets the later marks; the mark itself stays.
  size_t Mark();
  void Rewind(size_t mark);
  void Release(size_t mark);

  // The bytes written so far, those passed on included.
  size_t Size() const { return m_passed + Buffered(); }

  // Nothing may be open any more. Does not commit the stream.
  void Finish();
  // Moves the bytes out and starts anew.
  std::string TakeText();

 private:
  struct Marked {
    size_t position;
    std::string open;
    bool hasValue;
  };

  static constexpr size_t kLongestInteger = 20;

  size_t Buffered() const { return m_isLent ? m_text.size() : m_size; }
  char* Room(size_t size) {
    if (m_limit - m_size < size) [[unlikely]]
      Grow(size);
    return m_text.data() + m_size;
  }
  void Advance(const char* end) { m_size = static_cast<size_t>(end - m_text.data()); }
  void Grow(size_t size);
  void Trim();
  void PassOn(size_t end);

  // Writes comma and name; the value goes where it answers, with room for `size` bytes.
  char* Begin(const JSONName& name, size_t size) {
    if (!name.isEscaped || !m_isInObject) return BeginUnescaped(name, size);
    char* at = Room(1 + name.text.size() + size);
    *at = ',';
    at += m_hasValue;
    m_hasValue = true;
    std::memcpy(at, name.text.data(), name.text.size());
    return at + name.text.size();
  }
  char* BeginUnescaped(const JSONName& name, size_t size);
  void AppendText(std::string_view text);
  void Open(const JSONName& name, char opening);
  void Close(char opening, char closing);

  void WriteDouble(const JSONName& name, double number);
  void WriteFloat(const JSONName& name, float number);
  void WriteText(const JSONName& name, std::string_view text);
  void WriteVariant(const JSONName& name, const Variant& value);
  void WriteDocument(const JSONName& name, IJSONObject* object);
  void WriteDocument(const JSONName& name, IJSONArray* array);

  // m_text runs ahead of the m_size bytes in use, up to m_limit. While it is lent it is exact, and both are 0.
  std::string m_text;
  size_t m_size = 0;
  size_t m_limit = 0;
  bool m_isLent = false;
  bool m_isInObject = false;
  bool m_hasValue = false;
  std::string m_open;
  ComPtr<IStream> m_stream;
  size_t m_passed = 0;
  std::vector<Marked> m_marks;
};

template <class T>
void JSONWriter::Write(const JSONName& name, const T& value) {
  if constexpr (std::is_null_pointer_v<T>) {
    WriteRaw(name, "null");
  } else if constexpr (std::is_same_v<T, bool>) {
    WriteRaw(name, value ? "true" : "false");
  } else if constexpr (std::is_integral_v<T>) {
    char* at = Begin(name, kLongestInteger);
    Advance(std::to_chars(at, at + kLongestInteger, value).ptr);
  } else if constexpr (std::is_same_v<T, float>) {
    WriteFloat(name, value);
  } else if constexpr (std::is_floating_point_v<T>) {
    WriteDouble(name, value);
  } else if constexpr (std::is_pointer_v<T> && std::is_convertible_v<T, const char*>) {
    WriteText(name, value ? std::string_view(value) : std::string_view());
  } else if constexpr (std::is_convertible_v<const T&, std::string_view>) {
    WriteText(name, value);
  } else if constexpr (std::is_convertible_v<const T&, IJSONObject*> || std::is_convertible_v<const T&, IJSONArray*>) {
    WriteDocument(name, value);
  } else {
    WriteVariant(name, value);
  }
}

}  // namespace kelvo
