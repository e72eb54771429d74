#pragma once

#include <string_view>

#include "json/document.h"

// One value within a JSON document.
namespace kelvo {

struct JSONName;

inline constexpr size_t kDeepestJSON = 256;

// One value of a document; absent at first.
class JSONNode {
 public:
  JSONNode() = default;
  JSONNode(JSONKind kind, Variant value) : m_value(std::move(value)), m_kind(kind) {}
  explicit JSONNode(IJSONObject* object) : JSONNode(JSONKind::object, object) {}
  explicit JSONNode(IJSONArray* array) : JSONNode(JSONKind::array, array) {}

  static JSONNode OfInteger(int64_t integer);
  static JSONNode OfNumber(double number);
  static JSONNode OfRaw(std::string_view json);
  // An object that has been checked and stays in its text until it is asked for.
  static JSONNode OfUnread(std::string_view object);
  // By the rules of IJSONObject::Add.
  static HRESULT From(const Variant& value, JSONNode* node, size_t depth = 0);

  bool IsAbsent() const { return m_kind == JSONKind::absent && !m_isRaw; }
  // Empty unless the node is such an object.
  std::string_view Unread() const { return m_unread; }
  // Ready JSON is parsed here; what does not parse is absent to all who ask.
  JSONKind Kind() noexcept;

  HRESULT Get(bool* value) noexcept;
  HRESULT Get(int32_t* value) noexcept;
  HRESULT Get(int64_t* value) noexcept;
  HRESULT Get(double* value) noexcept;
  HRESULT Get(String* value) noexcept;
  HRESULT Get(IJSONObject** value) noexcept;
  HRESULT Get(IJSONArray** value) noexcept;
  HRESULT Get(Variant* value) noexcept;

  void WriteTo(JSONWriter* writer, const JSONName& name) const;

 private:
  template <class Child>
  HRESULT GetChild(JSONKind kind, Child** child) noexcept;
  HRESULT ReadUnread() noexcept;

  Variant m_value;
  std::string_view m_unread;
  JSONKind m_kind = JSONKind::absent;
  bool m_isRaw = false;
};

enum class LongLists { read, leftInText };

// Any one value. A failure is E_INVALIDARG with its words in `problem`; the thread's error information is left alone.
HRESULT ParseNode(std::string_view text, JSONNode* node, String* problem, LongLists lists = LongLists::read);

}  // namespace kelvo
