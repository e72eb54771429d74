/*
 * Makes nodes from variants, numbers and JSON text, and gives them back as typed values or written
 * JSON. From takes single values through SingleNode and walks containers, one depth further for
 * each step down. Two sorts of node still hold text: a raw one, which Kind parses, and an unread
 * one, whose kind is known and which ReadUnread parses. Both replace themselves with the result,
 * so a getter must ask Kind before it looks at m_value. WriteTo parses neither and passes the text
 * on.
 */
#include <cmath>
#include <utility>

#include "base/collections.h"
#include "base/property_set.h"
#include "base/text.h"
#include "base/time.h"
#include "com/stream.h"
#include "json/document/parser.h"
#include "json/writer.h"

namespace kelvo {

namespace {

// 2 to the power of 63, the first double above the range of int64_t. From there on the cast in
// OfNumber would be undefined.
constexpr double kBeyondIntegers = 9223372036854775808.0;

JSONNode TextNode(String text) { return {JSONKind::text, std::move(text)}; }

JSONNode NullNode() { return {JSONKind::null, nullptr}; }

Variant AsVariant(const Guid& id) { return GuidText(id); }

Variant AsVariant(Variant value) { return value; }

template <class Items>
JSONNode FromItems(const Items& items, size_t depth) {
  std::vector<JSONNode> elements;
  elements.reserve(items.size());
  for (const auto& item : items) elements.push_back(JSONNode::From(AsVariant(item), depth + 1));
  return JSONNode(Make<IJSONArray>(std::move(elements)));
}

JSONNode FromProperties(IPropertySet* properties, size_t depth) {
  const auto object = MakeJSONObject();
  for (const NamedValue& property : properties->Items()) {
    object->PutNode(property.name, JSONNode::From(property.value, depth + 1));
  }
  return JSONNode(object);
}

JSONNode TimestampNode(ITimestampOffset* timestamp) {
  Date local = 0;
  int16_t offset = 0;
  String text;
  const bool isDate = Succeeded(timestamp->GetDate(&local)) && Succeeded(timestamp->GetOffset(&offset)) &&
                      AppendIso(&text, local, IsoParts::withOffset, offset);
  return isDate ? TextNode(std::move(text)) : NullNode();
}

// Absent for all that is not one value by itself.
JSONNode SingleNode(const Variant& value) {
  // A text without data is null, but an empty one that has data stays a text.
  if (value.IsText()) return value.Text().data() ? JSONNode(JSONKind::text, value) : NullNode();
  if (value.IsInteger()) return JSONNode::OfInteger(value.Integer());
  if (value.IsNothing()) return NullNode();
  if (value.IsBytes()) return TextNode(EncodeBase64(value.Bytes()));
  switch (value.Type()) {
    case VT_BOOL:
      return {JSONKind::boolean, value};
    case VT_R8:
      return JSONNode::OfNumber(value.Number());
    case VT_R4: {
      // Stays a float, so that 0.1 is not written with the noise of its widening.
      JSONNode node = JSONNode::OfNumber(value.Number());
      // OfNumber decides first: 2.0 becomes the integer 2, and NaN becomes null. What is still a
      // number, such as 0.5, gets its float back.
      return node.Kind() == JSONKind::number ? JSONNode(JSONKind::number, value) : node;
    }
    case VT_DATE:
      return std::isfinite(value.DateValue()) ? JSONNode::OfInteger(ToMoment(value.DateValue())) : NullNode();
    case VT_UNKNOWN:
      if (!value.Object()) return NullNode();
      if (auto object = query<IJSONObject>(value.Object())) return JSONNode(object);
      if (auto array = query<IJSONArray>(value.Object())) return JSONNode(array);
      if (auto stream = query<IMemoryStream>(value.Object())) return TextNode(EncodeBase64(stream->Bytes()));
      if (auto timestamp = query<ITimestampOffset>(value.Object())) return TimestampNode(timestamp);
  }
  return {};
}

}  // namespace

JSONNode JSONNode::OfInteger(int64_t integer) {
  // Get for int32_t insists on VT_I4, so what fits must be stored in the narrow type. 3000000000
  // does not fit and is read as int64_t or double.
  if (std::in_range<int32_t>(integer)) return {JSONKind::integer, static_cast<int32_t>(integer)};
  return {JSONKind::integer, integer};
}

JSONNode JSONNode::OfNumber(double number) {
  if (!std::isfinite(number)) return NullNode();
  if (std::fabs(number) < kBeyondIntegers) {
    const auto whole = static_cast<int64_t>(number);
    // 5.0 survives the way to int64_t and back and becomes the integer 5; 5.5 comes back as 5 and
    // stays a number.
    if (static_cast<double>(whole) == number) return OfInteger(whole);
  }
  return {JSONKind::number, number};
}

JSONNode JSONNode::OfRaw(std::string_view json) {
  if (json.empty()) Fail(E_INVALIDARG, "An empty text is no JSON value.");
  // Nothing is parsed yet. The kind is absent until Kind is asked, but m_isRaw keeps IsAbsent from
  // saying so.
  JSONNode node(JSONKind::absent, json);
  node.m_isRaw = true;
  return node;
}

JSONNode JSONNode::OfUnread(JSONKind kind, std::string_view json) {
  JSONNode node(kind, {});
  // This is a view only, so the text must outlive the node.
  node.m_unread = json;
  return node;
}

JSONNode JSONNode::From(const Variant& value, size_t depth) {
  if (JSONNode node = SingleNode(value); !node.IsAbsent()) return node;
  // Single values have returned by now, so the limit is for containers: with the root at depth 0,
  // 256 may lie within each other. It also ends the walk through a container that holds itself.
  if (depth >= kDeepestJSON) Fail(E_INVALIDARG, "The value is nested too deeply for JSON.");
  if (value.IsArray()) return FromItems(value.Array().Items(), depth);
  IUnknown* object = value.Object();
  if (auto properties = query<IPropertySet>(object)) return FromProperties(properties, depth);
  if (auto list = query<ILongArray>(object)) return FromItems(list->Items(), depth);
  if (auto list = query<ILongLongArray>(object)) return FromItems(list->Items(), depth);
  if (auto list = query<IStringArray>(object)) return FromItems(list->Items(), depth);
  if (auto list = query<IObjectArray>(object)) return FromItems(list->Items(), depth);
  if (auto list = query<IObjectSet>(object)) return FromItems(list->Items(), depth);
  if (auto list = query<IGuidSet>(object)) return FromItems(list->Items(), depth);
  Fail(E_INVALIDARG, "The value has no form in JSON.");
}

void JSONNode::ReadUnread() {
  // Opening goes one step at a time: large containers inside become unread nodes of their own. The
  // assignment below also empties m_unread, so a second call does nothing.
  if (m_unread.empty()) return;
  String problem;
  *this = ParseNode(m_unread, &problem, LargeValues::opened);
}

JSONKind JSONNode::Kind() {
  if (!m_isRaw) return m_kind;
  String problem;
  // This needs LargeValues::read, the default: nodes left in the text would point into m_value,
  // which the assignment replaces. If the parse fails, the node stays raw and WriteTo still has
  // its text.
  if (JSONNode parsed = ParseNode(m_value.Text(), &problem); !parsed.IsAbsent()) *this = std::move(parsed);
  return m_kind;
}

bool JSONNode::Get(bool* value) {
  if (Kind() == JSONKind::boolean) {
    *value = m_value.Boolean();
    return true;
  }
  // A form leaves "True" as a text, since it may be meant as one.
  const std::string_view text = Kind() == JSONKind::text ? m_value.Text() : "";
  if (!EqualNoCase(text, "true") && !EqualNoCase(text, "false")) return false;
  *value = EqualNoCase(text, "true");
  return true;
}

bool JSONNode::Get(int32_t* value) {
  if (Kind() != JSONKind::integer || m_value.Type() != VT_I4) return false;
  *value = static_cast<int32_t>(m_value.Integer());
  return true;
}

bool JSONNode::Get(int64_t* value) {
  if (Kind() != JSONKind::integer) return false;
  *value = m_value.Integer();
  return true;
}

bool JSONNode::Get(double* value) {
  // Kind has settled m_kind by the second test. An integer can be read as a double, too.
  if (Kind() != JSONKind::number && m_kind != JSONKind::integer) return false;
  *value = m_value.Number();
  return true;
}

bool JSONNode::Get(String* value) {
  if (Kind() != JSONKind::text) return false;
  *value = m_value.Text();
  return true;
}

template <class Child>
bool JSONNode::GetChild(JSONKind kind, ComPtr<Child>* child) {
  child->Reset();
  if (Kind() != kind) return false;
  // This comes after the test of the kind, so that asking for the wrong one does not open the
  // text.
  ReadUnread();
  *child = static_cast<Child*>(m_value.Object());
  return true;
}

bool JSONNode::Get(ComPtr<IJSONObject>* value) { return GetChild(JSONKind::object, value); }

bool JSONNode::Get(ComPtr<IJSONArray>* value) { return GetChild(JSONKind::array, value); }

Variant JSONNode::Value() {
  if (Kind() == JSONKind::absent) return {};
  ReadUnread();
  return m_value;
}

void JSONNode::WriteTo(JSONWriter* writer, const JSONName& name) const {
  if (m_isRaw) return writer->WriteRaw(name, m_value.Text());
  if (!m_unread.empty()) {
    // ParseNode checked a mended copy, but the view shows the text as it came, so the halves are
    // replaced again here. An empty result means that there were none.
    const String mended = WithoutHalves(m_unread);
    return writer->WriteRaw(name, mended.empty() ? m_unread : mended);
  }
  if (m_kind == JSONKind::object) return writer->Write(name, static_cast<IJSONObject*>(m_value.Object()));
  if (m_kind == JSONKind::array) return writer->Write(name, static_cast<IJSONArray*>(m_value.Object()));
  writer->Write(name, m_value);
}

}  // namespace kelvo
