#pragma once

#include <functional>
#include <set>
#include <string_view>
#include <vector>

#include "base/text.h"
#include "com/work.h"
#include "json/document.h"

namespace kelvo {

// Reads one object of a hand-written document. A typing error must not pass for a default, so a member of the wrong
// type and one that nobody asked for are thrown as HResultError, with their path.
class EntryReader {
 public:
  EntryReader(IJSONObject* entry, String path) : m_entry(entry), m_path(std::move(path)) {}

  // An absent or null member leaves the value as it is and gives false.
  template <class T>
  bool Read(std::string_view key, T* value) {
    if (!Has(key)) return false;
    std::optional<T> read = Member<T>(m_entry, key);
    if (!read) Reject(key, Format("must be %s", KindName(value)));
    *value = std::move(*read);
    return true;
  }
  bool Read(std::string_view key, std::vector<String>* texts);
  template <class Number>
  bool ReadWithin(std::string_view key, int64_t least, int64_t most, Number* number) {
    int64_t read = 0;
    if (!Read(key, &read)) return false;
    if (read < least || read > most) Reject(key, Format("must be a whole number from %d to %d", least, most));
    *number = static_cast<Number>(read);
    return true;
  }
  Variant Value(std::string_view key);
  // Where null is more than an absent member: it takes something away.
  bool IsNull(std::string_view key);
  // For an object whose keys are names.
  std::vector<String> Keys() const;

  // Both refuse the members that `read` has left.
  bool ReadObject(std::string_view key, const Work<void(EntryReader&)>& read);
  void ReadEach(std::string_view key, const Work<void(EntryReader&)>& read);

  void RefuseOtherMembers() const;
  [[noreturn]] void Reject(std::string_view key, std::string_view reason) const;

  IJSONObject* Entry() const { return m_entry; }
  const String& Path() const { return m_path; }
  String PathTo(std::string_view key) const;

 private:
  static const char* KindName(const bool*) { return "true or false"; }
  static const char* KindName(const std::integral auto*) { return "a whole number"; }
  static const char* KindName(const double*) { return "a number"; }
  static const char* KindName(const String*) { return "a text"; }
  static const char* KindName(const ComPtr<IJSONObject>*) { return "an object"; }
  static const char* KindName(const ComPtr<IJSONArray>*) { return "a list"; }

  bool Has(std::string_view key);

  ComPtr<IJSONObject> m_entry;
  String m_path;
  std::set<String, std::less<>> m_asked;
};

}  // namespace kelvo
