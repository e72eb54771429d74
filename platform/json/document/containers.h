/*
 * Declares the classes that carry out the JSON interfaces: an object as a vector of keyed nodes,
 * an array as a vector of plain ones. Nearly all getters end in a Read template, which finds the
 * node and lets it convert itself, so the rules of conversion lie in JSONNode and not here. An
 * object may hold gaps and an index beside its vector, and its private helpers keep the three in
 * step; an array has neither.
 */
#pragma once

#include <map>
#include <memory>
#include <vector>

#include "json/document/node.h"

// The objects and arrays behind json/document.h.
namespace kelvo {

// Keys are unique among live members, because PutNode replaces the node of a key that is present.
// A gap may still hold the same key as a live entry.
class JSONObject final : public Object<IJSONObject> {
 public:
  Guid ClassId() override { return kJSONObjectClass; }

  HRESULT Parse(std::string_view text) noexcept override;
  JSONKind Kind(std::string_view key) noexcept override;
  HRESULT Get(std::string_view key, bool* value) noexcept override { return Read(key, value); }
  HRESULT Get(std::string_view key, int32_t* value) noexcept override { return Read(key, value); }
  HRESULT Get(std::string_view key, int64_t* value) noexcept override { return Read(key, value); }
  HRESULT Get(std::string_view key, double* value) noexcept override { return Read(key, value); }
  // Does not forward to Read alone, since it also spells out numbers and booleans.
  HRESULT Get(std::string_view key, String* value) noexcept override;
  HRESULT Get(std::string_view key, IJSONObject** value) noexcept override { return Read(key, value); }
  HRESULT Get(std::string_view key, IJSONArray** value) noexcept override { return Read(key, value); }
  HRESULT GetVariant(std::string_view key, Variant* value) noexcept override { return Read(key, value); }
  HRESULT GetDate(std::string_view key, Date* date) noexcept override;
  // The vector's size includes the gaps, so they are taken off: 10 entries with 3 gaps count as 7.
  int32_t Count() noexcept override { return static_cast<int32_t>(m_entries.size() - m_removed); }
  // Closes gaps before it looks, so the position of a member is good only until the next removal.
  HRESULT GetAt(int32_t index, String* key, Variant* value) noexcept override;
  HRESULT Add(std::string_view key, const Variant& value) noexcept override;
  HRESULT AddObject(std::string_view key, IJSONObject** child) noexcept override;
  HRESULT AddArray(std::string_view key, IJSONArray** child) noexcept override;
  HRESULT AddRaw(std::string_view key, std::string_view json) noexcept override;
  HRESULT Remove(std::string_view key) noexcept override;
  void RemoveAll() noexcept override;
  HRESULT ToText(String* json) noexcept override;
  HRESULT WriteContent(JSONWriter* writer) noexcept override;

  // Makes room only; neither Count nor the index changes.
  void Reserve(size_t count) { m_entries.reserve(count); }
  // Adds at the end or replaces in place, and takes over both arguments. It is no part of the
  // interface and, unlike the overrides, may throw.
  void PutNode(String key, JSONNode node);

 private:
  // After a removal the node is absent but the key stays, so an entry must be tested by its node
  // and not by its key.
  struct Entry {
    String key;
    JSONNode node;
  };
  // A tree, since a client could choose keys that collide in a hash table.
  using Index = std::map<String, size_t, std::less<>>;

  // A missing key is answered by a fresh absent node, so missing and absent members give the same
  // result and treat `value` alike.
  template <class T>
  HRESULT Read(std::string_view key, T* value) noexcept {
    JSONNode* node = Find(key);
    return node ? node->Get(value) : JSONNode().Get(value);
  }
  // Takes a view without building a String, as the index compares through std::less<>. The pointer
  // goes stale when entries are added or gaps closed.
  JSONNode* Find(std::string_view key) noexcept;
  void CloseGaps() noexcept;

  // A removed member leaves an absent node, so that removing many stays cheap.
  std::vector<Entry> m_entries;
  // Must equal the number of absent nodes in the vector: Count depends on it, and CloseGaps does
  // nothing while it is 0.
  size_t m_removed = 0;
  // Only in large objects.
  std::unique_ptr<Index> m_index;
};

// Elements are erased at once, so each position in the vector is the index that callers use.
class JSONArray final : public Object<IJSONArray> {
 public:
  JSONArray() = default;
  // Takes over nodes that are already built, in their order.
  explicit JSONArray(std::vector<JSONNode> elements) : m_elements(std::move(elements)) {}

  Guid ClassId() override { return kJSONArrayClass; }

  HRESULT Parse(std::string_view text) noexcept override;
  int32_t Count() noexcept override { return static_cast<int32_t>(m_elements.size()); }
  JSONKind Kind(int32_t index) noexcept override { return Has(index) ? m_elements[index].Kind() : JSONKind::absent; }
  HRESULT Get(int32_t index, bool* value) noexcept override { return Read(index, value); }
  HRESULT Get(int32_t index, int32_t* value) noexcept override { return Read(index, value); }
  HRESULT Get(int32_t index, int64_t* value) noexcept override { return Read(index, value); }
  HRESULT Get(int32_t index, double* value) noexcept override { return Read(index, value); }
  // Goes straight to the node, unlike the object's getter for texts, so a number is not spelled
  // out here.
  HRESULT Get(int32_t index, String* value) noexcept override { return Read(index, value); }
  HRESULT Get(int32_t index, IJSONObject** value) noexcept override { return Read(index, value); }
  HRESULT Get(int32_t index, IJSONArray** value) noexcept override { return Read(index, value); }
  HRESULT GetVariant(int32_t index, Variant* value) noexcept override { return Read(index, value); }
  HRESULT Add(const Variant& value) noexcept override;
  HRESULT AddObject(IJSONObject** child) noexcept override;
  HRESULT AddArray(IJSONArray** child) noexcept override;
  HRESULT AddRaw(std::string_view json) noexcept override;
  HRESULT Remove(int32_t index) noexcept override;
  void RemoveAll() noexcept override { m_elements.clear(); }
  HRESULT ToText(String* json) noexcept override;
  HRESULT WriteContent(JSONWriter* writer) noexcept override;

  // Empty unless that element is an object that still lies in its text.
  std::string_view Unread(int32_t index) const { return Has(index) ? m_elements[index].Unread() : ""; }

 private:
  // The cast covers both ends in one comparison: -1 becomes the largest size_t and fails like an
  // index that is too high.
  bool Has(int32_t index) const noexcept { return static_cast<size_t>(index) < m_elements.size(); }
  template <class T>
  HRESULT Read(int32_t index, T* value) noexcept {
    return Has(index) ? m_elements[index].Get(value) : JSONNode().Get(value);
  }

  std::vector<JSONNode> m_elements;
};

}  // namespace kelvo
