/*
 * Implements the JSON object and array behind their interfaces, reporting through HRESULT instead
 * of exceptions. Parsing builds a separate container first and then swaps its contents in; adding
 * turns a value into a node and stores it; writing hands each live node to a JSONWriter. In an
 * object the vector, the number of gaps and the index must change together, which PutNode, Remove,
 * CloseGaps and RemoveAll see to. Methods that are noexcept do their allocating work inside
 * Guarded, since an exception that left them would end the program.
 */
#include "json/document/containers.h"

#include "base/text.h"
#include "com/error_info.h"
#include "json/writer.h"

namespace kelvo {

namespace {

// Up to here a search through the keys beats keeping an index.
constexpr size_t kMostUnindexed = 64;

// `wanted` names the kind in the failure's text.
template <class Container>
HRESULT ParseRoot(std::string_view text, std::string_view wanted, Container** root) {
  JSONNode node;
  String problem;
  if (Failed(ParseNode(text, &node, &problem))) return Refuse(E_INVALIDARG, problem);
  // Only S_OK will do: S_FALSE is no failure code, but it means that the root is of another kind,
  // such as `[1]` where an object is wanted.
  return node.Get(root) == S_OK ? S_OK : Refuse(E_INVALIDARG, Format("Invalid JSON: %s is expected.", wanted));
}

template <class Value>
HRESULT Spell(const Value& value, String* json) noexcept {
  if (!json) return E_POINTER;
  return Guarded([&] {
    JSONWriter writer;
    writer.Write({}, value);
    // Leaves the lambda before the assignment, so a failed writer does not change `json`.
    RETURN_IF_FAILED(writer.Finish());
    *json = writer.TakeText();
    return S_OK;
  });
}

// Raw text is written as it stands, so an empty one would leave a name or a comma with no value
// behind it.
HRESULT RefuseEmptyRaw() { return Refuse(E_INVALIDARG, "An empty text is no JSON value."); }

}  // namespace

JSONNode* JSONObject::Find(std::string_view key) noexcept {
  if (m_index) {
    // Holds live members only, so no test for absence is needed, unlike in the search below, where
    // gaps still have their keys.
    const auto found = m_index->find(key);
    return found == m_index->end() ? nullptr : &m_entries[found->second].node;
  }
  for (Entry& entry : m_entries) {
    if (entry.key == key && !entry.node.IsAbsent()) return &entry.node;
  }
  return nullptr;
}

// May throw while allocating, so the noexcept methods call it inside Guarded.
void JSONObject::PutNode(String key, JSONNode node) {
  if (JSONNode* present = Find(key)) {
    *present = std::move(node);
    return;
  }
  m_entries.push_back({std::move(key), std::move(node)});
  // The new entry is the last one, and its position is final until CloseGaps moves entries and
  // corrects the index.
  if (m_index) {
    m_index->emplace(m_entries.back().key, m_entries.size() - 1);
  } else if (m_entries.size() > kMostUnindexed) {
    // Without this, a key that was removed and added again would stand in the vector twice, and
    // emplace would keep the position of the gap.
    CloseGaps();
    auto index = std::make_unique<Index>();
    for (size_t i = 0; i < m_entries.size(); ++i) index->emplace(m_entries[i].key, i);
    m_index = std::move(index);
  }
}

void JSONObject::CloseGaps() noexcept {
  if (m_removed == 0) return;
  std::erase_if(m_entries, [](const Entry& entry) { return entry.node.IsAbsent(); });
  m_removed = 0;
  if (!m_index) return;
  // Entries only move towards the front, and their keys are all in the index, so the lookup cannot
  // miss.
  for (size_t i = 0; i < m_entries.size(); ++i) m_index->find(m_entries[i].key)->second = i;
}

HRESULT JSONObject::Parse(std::string_view text) noexcept {
  ComPtr<IJSONObject> parsed;
  const HRESULT result = text.empty() ? S_OK : Guarded([&] { return ParseRoot(text, "an object", parsed.Out()); });
  // Comes after parsing, so `text` may even lie in this object's own members. It also runs after a
  // failure: the old contents are gone then too, and the object is empty.
  RemoveAll();
  // `parsed` is null after an empty text or a failure. The index goes along with the entries
  // because its positions fit only that vector.
  if (auto* source = static_cast<JSONObject*>(parsed.Get())) {
    m_entries.swap(source->m_entries);
    m_index.swap(source->m_index);
  }
  return result;
}

JSONKind JSONObject::Kind(std::string_view key) noexcept {
  JSONNode* node = Find(key);
  return node ? node->Kind() : JSONKind::absent;
}

HRESULT JSONObject::Get(std::string_view key, String* value) noexcept {
  // S_FALSE means no text was there, and only then is another spelling tried; success and failures
  // pass straight through.
  if (const HRESULT result = Read(key, value); result != S_FALSE) return result;
  Variant held;
  Ignore(Read(key, &held));
  // A missing member leaves `held` empty and ends as S_FALSE, as null and children do; a number or
  // boolean is spelled as JSON.
  return held.IsNothing() || held.Object() ? S_FALSE : Spell(held, value);
}

HRESULT JSONObject::GetDate(std::string_view key, Date* date) noexcept {
  if (!date) return E_POINTER;
  Variant held;
  Ignore(Read(key, &held));
  std::optional<Moment> moment;
  // A text must be a whole number to count; otherwise `moment` stays empty and `date` is not
  // touched.
  if (held.IsText()) moment = ParseInteger(held.Text());
  if (held.IsInteger() || held.IsDouble()) moment = held.AsInteger();
  if (!moment) return S_FALSE;
  *date = ToDate(*moment);
  return S_OK;
}

HRESULT JSONObject::GetAt(int32_t index, String* key, Variant* value) noexcept {
  if (index < 0 || index >= Count()) return E_INVALIDARG;
  // `index` counts live members, as Count does. With the first of a, b, c removed, one gap of
  // three stays in the vector, and index 0 would hit it instead of b.
  CloseGaps();
  return Guarded([&] {
    if (key) *key = m_entries[index].key;
    return value ? m_entries[index].node.Get(value) : S_OK;
  });
}

HRESULT JSONObject::Add(std::string_view key, const Variant& value) noexcept {
  return Guarded([&] {
    JSONNode node;
    // Converted before anything is stored, so a refused value leaves the object as it was.
    RETURN_IF_FAILED(JSONNode::From(value, &node));
    PutNode(String(key), std::move(node));
    return S_OK;
  });
}

HRESULT JSONObject::AddObject(std::string_view key, IJSONObject** child) noexcept {
  // Cleared first, so the caller finds null after any failure. `child` itself may be null; the new
  // object is added all the same.
  if (child) *child = nullptr;
  return Guarded([&] {
    const auto made = MakeJSONObject();
    PutNode(String(key), JSONNode(made));
    return child ? made.CopyTo(child) : S_OK;
  });
}

HRESULT JSONObject::AddArray(std::string_view key, IJSONArray** child) noexcept {
  if (child) *child = nullptr;
  return Guarded([&] {
    const auto made = MakeJSONArray();
    PutNode(String(key), JSONNode(made));
    return child ? made.CopyTo(child) : S_OK;
  });
}

HRESULT JSONObject::AddRaw(std::string_view key, std::string_view json) noexcept {
  if (json.empty()) return RefuseEmptyRaw();
  return Guarded([&] {
    PutNode(String(key), JSONNode::OfRaw(json));
    return S_OK;
  });
}

HRESULT JSONObject::Remove(std::string_view key) noexcept {
  JSONNode* node = Find(key);
  if (!node) return S_OK;
  // Find has seen the key, so the erased iterator is valid. The index must lose it here, or it
  // would lead to the gap.
  if (m_index) m_index->erase(m_index->find(key));
  *node = {};
  // Closes the gaps once they are more than half of the entries: with 4 entries the third removal
  // does it, with one entry the first.
  if (++m_removed > m_entries.size() / 2) CloseGaps();
  return S_OK;
}

void JSONObject::RemoveAll() noexcept {
  m_entries.clear();
  m_removed = 0;
  m_index.reset();
}

HRESULT JSONObject::ToText(String* json) noexcept { return Spell(static_cast<IJSONObject*>(this), json); }

HRESULT JSONObject::WriteContent(JSONWriter* writer) noexcept {
  if (!writer) return E_POINTER;
  return Guarded([&] {
    for (const Entry& entry : m_entries) {
      if (!entry.node.IsAbsent()) entry.node.WriteTo(writer, entry.key);
    }
    // The single writes are not checked in the loop; the writer's result stands for all of them.
    return writer->Result();
  });
}

HRESULT JSONArray::Parse(std::string_view text) noexcept {
  ComPtr<IJSONArray> parsed;
  const HRESULT result = text.empty() ? S_OK : Guarded([&] { return ParseRoot(text, "an array", parsed.Out()); });
  // As in the object, the old elements go even when the text is refused.
  RemoveAll();
  if (auto* source = static_cast<JSONArray*>(parsed.Get())) m_elements.swap(source->m_elements);
  return result;
}

HRESULT JSONArray::Add(const Variant& value) noexcept {
  return Guarded([&] {
    JSONNode node;
    RETURN_IF_FAILED(JSONNode::From(value, &node));
    m_elements.push_back(std::move(node));
    return S_OK;
  });
}

HRESULT JSONArray::AddObject(IJSONObject** child) noexcept {
  if (child) *child = nullptr;
  return Guarded([&] {
    const auto made = MakeJSONObject();
    m_elements.emplace_back(made);
    return child ? made.CopyTo(child) : S_OK;
  });
}

HRESULT JSONArray::AddArray(IJSONArray** child) noexcept {
  if (child) *child = nullptr;
  return Guarded([&] {
    const auto made = MakeJSONArray();
    m_elements.emplace_back(made);
    return child ? made.CopyTo(child) : S_OK;
  });
}

HRESULT JSONArray::AddRaw(std::string_view json) noexcept {
  if (json.empty()) return RefuseEmptyRaw();
  return Guarded([&] {
    m_elements.push_back(JSONNode::OfRaw(json));
    return S_OK;
  });
}

HRESULT JSONArray::Remove(int32_t index) noexcept {
  // An index outside, also a negative one, is no error and changes nothing.
  if (Has(index)) m_elements.erase(m_elements.begin() + index);
  return S_OK;
}

HRESULT JSONArray::ToText(String* json) noexcept { return Spell(static_cast<IJSONArray*>(this), json); }

HRESULT JSONArray::WriteContent(JSONWriter* writer) noexcept {
  if (!writer) return E_POINTER;
  return Guarded([&] {
    for (const JSONNode& element : m_elements) element.WriteTo(writer, {});
    return writer->Result();
  });
}

}  // namespace kelvo
