#pragma once

#include <map>
#include <memory>
#include <optional>
#include <span>
#include <string_view>
#include <vector>

#include "com/date.h"
#include "com/unknown.h"
#include "com/variant.h"

// JSON objects and arrays that can be read and changed.
namespace kelvo {

class IJSONArray;
class IJSONObject;
class JSONWriter;
struct IStream;
struct JSONName;

// A number without fraction is an integer.
enum class JSONKind { absent, null, boolean, integer, number, text, object, array };

inline constexpr Guid kJSONObjectClass = "DB25E387-8D9F-4D79-B1DF-8F65694465F0"_guid;
inline constexpr Guid kJSONArrayClass = "7F763998-814E-45BD-9EBD-28CDA2A10FC6"_guid;

// One value of a document; absent at first.
class JSONNode {
 public:
  JSONNode() = default;
  JSONNode(JSONKind kind, Variant value) : m_value(std::move(value)), m_kind(kind) {}
  explicit JSONNode(IJSONObject* object);
  explicit JSONNode(IJSONArray* array);

  // A date becomes milliseconds since 1970, bytes and memory streams Base64, NaN and infinity null, a timestamp with
  // offset its ISO text, a list an array, a property set an object. Other objects are E_INVALIDARG.
  static JSONNode From(const Variant& value, size_t depth = 0);
  static JSONNode OfInteger(int64_t integer);
  static JSONNode OfNumber(double number);
  // Ready JSON, written as it is and parsed only when somebody asks for it.
  static JSONNode OfRaw(std::string_view json);
  // An object or array that has been checked and stays in its text until it is asked for.
  static JSONNode OfUnread(JSONKind kind, std::string_view json);

  bool IsAbsent() const { return m_kind == JSONKind::absent && !m_isRaw; }
  // Empty unless the node is such a one.
  std::string_view Unread() const { return m_unread; }
  // Ready JSON that does not parse is absent to all who ask.
  JSONKind Kind();

  // False when it is null, of another type or too large; a child is null then, any other value stays as it was.
  bool Get(bool* value);
  bool Get(int32_t* value);
  bool Get(int64_t* value);
  bool Get(double* value);
  bool Get(String* value);
  bool Get(ComPtr<IJSONObject>* value);
  bool Get(ComPtr<IJSONArray>* value);
  // Null is VT_NULL, an integer VT_I4 or VT_I8, a child VT_UNKNOWN; VT_EMPTY when absent.
  Variant Value();

  void WriteTo(JSONWriter* writer, const JSONName& name) const;

 private:
  template <class Child>
  bool GetChild(JSONKind kind, ComPtr<Child>* child);
  void ReadUnread();

  Variant m_value;
  std::string_view m_unread;
  JSONKind m_kind = JSONKind::absent;
  bool m_isRaw = false;
};

struct JSONMember {
  String key;
  JSONNode node;
};

// Members keep the order of adding; a key that is added again replaces the value and keeps its place. A child is
// shared, not copied: what is put into it later shows in the parent.
class IJSONObject final : public ClassObject<IJSONObject> {
 public:
  static constexpr Guid kIids[] = {"EEA70515-FA6B-4DEE-AB79-D7935BF3A838"_guid,
                                   "2BBE5286-7C65-4FE4-9D51-C9F2A764DC10"_guid,
                                   "912E9E23-2730-4194-AF50-2ED87FB62289"_guid};

  Guid ClassId() override;

  JSONKind Kind(std::string_view key);
  template <class T>
  bool Get(std::string_view key, T* value) {
    JSONNode* node = Find(key);
    return node ? node->Get(value) : JSONNode().Get(value);
  }
  // Also takes a number or a boolean.
  bool Get(std::string_view key, String* value);
  Variant GetVariant(std::string_view key);
  // From milliseconds since 1970, as a number or a text of digits.
  std::optional<Date> GetDate(std::string_view key);

  int32_t Count() const { return static_cast<int32_t>(m_members.size() - m_removed); }
  // Until the next change.
  std::span<JSONMember> Members();

  void Put(std::string_view key, const Variant& value) { PutNode(String(key), JSONNode::From(value)); }
  ComPtr<IJSONObject> AddObject(std::string_view key);
  ComPtr<IJSONArray> AddArray(std::string_view key);
  void AddRaw(std::string_view key, std::string_view json) { PutNode(String(key), JSONNode::OfRaw(json)); }
  void PutNode(String key, JSONNode node);
  void Reserve(size_t count) { m_members.reserve(count); }

  void Remove(std::string_view key);
  void RemoveAll();

  String ToText();
  // The members alone, into the object that the writer has open.
  void WriteContent(JSONWriter* writer) const;

 private:
  // A tree, since a client could choose keys that collide in a hash table.
  using Index = std::map<String, size_t, std::less<>>;

  JSONNode* Find(std::string_view key);
  void CloseGaps();

  // A removed member leaves an absent node, so that removing many stays cheap.
  std::vector<JSONMember> m_members;
  size_t m_removed = 0;
  // Only in large objects.
  std::unique_ptr<Index> m_index;
};

// As IJSONObject, with an index in place of the key. An index outside is absent, and a number is no text.
class IJSONArray final : public ClassObject<IJSONArray> {
 public:
  static constexpr Guid kIids[] = {"4ABE3BC0-6D3C-4FBA-9C55-C9AC7C32D9B1"_guid,
                                   "71208A81-C9E0-48C9-A81A-18558CB6EA2E"_guid};

  IJSONArray() = default;
  explicit IJSONArray(std::vector<JSONNode> elements) : m_elements(std::move(elements)) {}

  Guid ClassId() override;

  int32_t Count() const { return static_cast<int32_t>(m_elements.size()); }
  JSONKind Kind(int32_t index) { return Has(index) ? m_elements[index].Kind() : JSONKind::absent; }
  template <class T>
  bool Get(int32_t index, T* value) {
    return Has(index) ? m_elements[index].Get(value) : JSONNode().Get(value);
  }
  Variant GetVariant(int32_t index) { return Has(index) ? m_elements[index].Value() : Variant(); }
  // Empty unless that element still lies in its text.
  std::string_view Unread(int32_t index) const { return Has(index) ? m_elements[index].Unread() : ""; }

  void Put(const Variant& value) { m_elements.push_back(JSONNode::From(value)); }
  ComPtr<IJSONObject> AddObject();
  ComPtr<IJSONArray> AddArray();
  void AddRaw(std::string_view json) { m_elements.push_back(JSONNode::OfRaw(json)); }

  void Remove(int32_t index);
  void RemoveAll() { m_elements.clear(); }

  String ToText();
  void WriteContent(JSONWriter* writer) const;

 private:
  bool Has(int32_t index) const { return static_cast<size_t>(index) < m_elements.size(); }

  std::vector<JSONNode> m_elements;
};

inline JSONNode::JSONNode(IJSONObject* object) : JSONNode(JSONKind::object, object) {}
inline JSONNode::JSONNode(IJSONArray* array) : JSONNode(JSONKind::array, array) {}

// New and empty.
ComPtr<IJSONObject> MakeJSONObject();
ComPtr<IJSONArray> MakeJSONArray();

// An empty text is an empty document. What is not wholly one object, or with ParseJSON<IJSONArray> one array, in UTF-8,
// or nests deeper than 256, is E_INVALIDARG.
template <class Document = IJSONObject>
ComPtr<Document> ParseJSON(std::string_view text);
// The same, but null in place of a failure.
template <class Document = IJSONObject>
ComPtr<Document> TryParseJSON(std::string_view text);

// From the position to the end, in UTF-8 or UTF-16. An empty stream is a failure.
template <class Document = IJSONObject>
ComPtr<Document> ReadJSON(IStream* stream);

// The short way to Get, also for a null object; children come as ComPtr<IJSONObject> or ComPtr<IJSONArray>.
template <class T>
std::optional<T> Member(IJSONObject* object, std::string_view key) {
  std::optional<T> value(std::in_place);
  if (!object || !object->Get(key, &*value)) value.reset();
  return value;
}

// Null for a member that is missing or of another kind, and in a null object.
inline ComPtr<IJSONObject> ObjectIn(IJSONObject* object, std::string_view key) {
  return Member<ComPtr<IJSONObject>>(object, key).value_or(nullptr);
}
inline ComPtr<IJSONArray> ArrayIn(IJSONObject* object, std::string_view key) {
  return Member<ComPtr<IJSONArray>>(object, key).value_or(nullptr);
}

// None for a member that is no text; Member would also take a number.
std::optional<String> TextMember(IJSONObject* object, std::string_view key);

}  // namespace kelvo
