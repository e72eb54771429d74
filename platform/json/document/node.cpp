#include "json/document/node.h"

#include <cmath>
#include <utility>

#include "base/collections.h"
#include "base/property_set.h"
#include "base/text.h"
#include "base/time.h"
#include "com/error_info.h"
#include "com/stream.h"
#include "json/document/containers.h"
#include "json/writer.h"

namespace kelvo {

namespace {

constexpr double kBeyondIntegers = 9223372036854775808.0;

JSONNode TextNode(String text) { return {JSONKind::text, std::move(text)}; }

JSONNode NullNode() { return {JSONKind::null, nullptr}; }

Variant AsVariant(const Guid& id) { return GuidText(id); }

Variant AsVariant(Variant value) { return value; }

template <class Items>
HRESULT FromItems(const Items& items, JSONNode* node, size_t depth) {
  std::vector<JSONNode> elements;
  elements.reserve(items.size());
  for (const auto& item : items) RETURN_IF_FAILED(JSONNode::From(AsVariant(item), &elements.emplace_back(), depth + 1));
  *node = JSONNode(Make<JSONArray>(std::move(elements)));
  return S_OK;
}

HRESULT FromProperties(IPropertySet* properties, JSONNode* node, size_t depth) {
  auto object = Make<JSONObject>();
  for (const NamedValue& property : properties->Items()) {
    JSONNode member;
    RETURN_IF_FAILED(JSONNode::From(property.value, &member, depth + 1));
    object->PutNode(property.name, std::move(member));
  }
  *node = JSONNode(object);
  return S_OK;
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
  if (std::in_range<int32_t>(integer)) return {JSONKind::integer, static_cast<int32_t>(integer)};
  return {JSONKind::integer, integer};
}

JSONNode JSONNode::OfNumber(double number) {
  if (!std::isfinite(number)) return NullNode();
  if (std::fabs(number) < kBeyondIntegers) {
    const auto whole = static_cast<int64_t>(number);
    if (static_cast<double>(whole) == number) return OfInteger(whole);
  }
  return {JSONKind::number, number};
}

JSONNode JSONNode::OfRaw(std::string_view json) {
  JSONNode node(JSONKind::absent, json);
  node.m_isRaw = true;
  return node;
}

JSONNode JSONNode::OfUnread(std::string_view object) {
  JSONNode node(JSONKind::object, {});
  node.m_unread = object;
  return node;
}

HRESULT JSONNode::ReadUnread() noexcept {
  String problem;
  return m_unread.empty() ? S_OK : Guarded([&] { return ParseNode(m_unread, this, &problem); });
}

HRESULT JSONNode::From(const Variant& value, JSONNode* node, size_t depth) {
  *node = SingleNode(value);
  if (!node->IsAbsent()) return S_OK;
  if (depth >= kDeepestJSON) return Refuse(E_INVALIDARG, "The value is nested too deeply for JSON.");
  if (value.IsArray()) return FromItems(value.Array().Items(), node, depth);
  IUnknown* object = value.Object();
  if (auto properties = query<IPropertySet>(object)) return FromProperties(properties, node, depth);
  if (auto list = query<ILongArray>(object)) return FromItems(list->Items(), node, depth);
  if (auto list = query<ILongLongArray>(object)) return FromItems(list->Items(), node, depth);
  if (auto list = query<IStringArray>(object)) return FromItems(list->Items(), node, depth);
  if (auto list = query<IObjectArray>(object)) return FromItems(list->Items(), node, depth);
  if (auto list = query<IObjectSet>(object)) return FromItems(list->Items(), node, depth);
  if (auto list = query<IGuidSet>(object)) return FromItems(list->Items(), node, depth);
  return Refuse(E_INVALIDARG, "The value has no form in JSON.");
}

JSONKind JSONNode::Kind() noexcept {
  if (!m_isRaw) return m_kind;
  JSONNode parsed;
  String problem;
  if (Succeeded(Guarded([&] { return ParseNode(m_value.Text(), &parsed, &problem); }))) *this = std::move(parsed);
  return m_kind;
}

HRESULT JSONNode::Get(bool* value) noexcept {
  if (!value) return E_POINTER;
  if (Kind() == JSONKind::boolean) {
    *value = m_value.Boolean();
    return S_OK;
  }
  // A form leaves "True" as a text, since it may be meant as one.
  const std::string_view text = Kind() == JSONKind::text ? m_value.Text() : "";
  if (!EqualNoCase(text, "true") && !EqualNoCase(text, "false")) return S_FALSE;
  *value = EqualNoCase(text, "true");
  return S_OK;
}

HRESULT JSONNode::Get(int32_t* value) noexcept {
  if (!value) return E_POINTER;
  if (Kind() != JSONKind::integer || m_value.Type() != VT_I4) return S_FALSE;
  *value = static_cast<int32_t>(m_value.Integer());
  return S_OK;
}

HRESULT JSONNode::Get(int64_t* value) noexcept {
  if (!value) return E_POINTER;
  if (Kind() != JSONKind::integer) return S_FALSE;
  *value = m_value.Integer();
  return S_OK;
}

HRESULT JSONNode::Get(double* value) noexcept {
  if (!value) return E_POINTER;
  if (Kind() != JSONKind::number && m_kind != JSONKind::integer) return S_FALSE;
  *value = m_value.Number();
  return S_OK;
}

HRESULT JSONNode::Get(String* value) noexcept {
  if (!value) return E_POINTER;
  if (Kind() != JSONKind::text) return S_FALSE;
  return Guarded([&] {
    *value = m_value.Text();
    return S_OK;
  });
}

template <class Child>
HRESULT JSONNode::GetChild(JSONKind kind, Child** child) noexcept {
  if (!child) return E_POINTER;
  *child = nullptr;
  if (Kind() != kind) return S_FALSE;
  RETURN_IF_FAILED(ReadUnread());
  *child = static_cast<Child*>(m_value.Object());
  (*child)->AddRef();
  return S_OK;
}

HRESULT JSONNode::Get(IJSONObject** value) noexcept { return GetChild(JSONKind::object, value); }

HRESULT JSONNode::Get(IJSONArray** value) noexcept { return GetChild(JSONKind::array, value); }

HRESULT JSONNode::Get(Variant* value) noexcept {
  if (!value) return E_POINTER;
  if (Kind() == JSONKind::absent) return S_FALSE;
  RETURN_IF_FAILED(ReadUnread());
  *value = m_value;
  return S_OK;
}

void JSONNode::WriteTo(JSONWriter* writer, const JSONName& name) const {
  if (m_isRaw) return writer->WriteRaw(name, m_value.Text());
  if (!m_unread.empty()) return writer->WriteRaw(name, m_unread);
  if (m_kind == JSONKind::object) return writer->Write(name, static_cast<IJSONObject*>(m_value.Object()));
  if (m_kind == JSONKind::array) return writer->Write(name, static_cast<IJSONArray*>(m_value.Object()));
  writer->Write(name, m_value);
}

}  // namespace kelvo
