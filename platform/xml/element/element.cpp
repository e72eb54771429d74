/*
 * Reads and writes one element of an XML document held by pugixml. A reader looks up a member with
 * Find and gets it by index in the wanted type, while a writer appends members one after another.
 * Indexes count child elements only; the list is gathered at construction and grows with Append,
 * so it must stay in step with the tree. Nested elements are objects of the same class that share
 * the document and are one level deeper. Work that may throw runs inside Guarded, because the
 * interface methods are noexcept and return an HRESULT.
 */
#include "xml/element/element.h"

#include "base/text.h"
#include "com/error_info.h"
#include "com/stream.h"
#include "xml/element/objects.h"
#include "xml/element/values.h"

namespace kelvo {

namespace {

// An element at this depth neither gives out nor adds nested elements, which bounds recursion for
// reading and writing alike.
constexpr int32_t kDeepestElement = 64;
// A SafeArray that is no array of bytes.
constexpr std::string_view kValueArrayType = "ArrayOfValue";

// Senders choose their own prefix for xsi.
std::string_view InstanceAttribute(pugi::xml_node node, std::string_view wanted) {
  // Accepts "xsi:type" as well as "i:type", but not a plain "type". A declaration such as
  // "xmlns:type" has the same local name and is passed over.
  for (const pugi::xml_attribute attribute : node.attributes()) {
    const std::string_view name = attribute.name();
    if (name != wanted && LocalName(name) == wanted && !name.starts_with("xmlns:")) return attribute.value();
  }
  return {};
}

// Without its prefix, so "xsd:int" gives "int".
std::string_view TypeOf(pugi::xml_node node) { return LocalName(InstanceAttribute(node, "type")); }

bool IsNil(pugi::xml_node node) {
  const std::string_view nil = InstanceAttribute(node, "nil");
  // XML Schema allows both spellings for true.
  return nil == "true" || nil == "1";
}

// Nothing when it has members. Comments and CDATA cut a text into pieces.
std::optional<String> TextOf(pugi::xml_node node) {
  // An element without children gives an empty text, which is not the same as nothing.
  String text;
  for (const pugi::xml_node child : node.children()) {
    if (child.type() == pugi::node_element) return std::nullopt;
    text += child.value();
  }
  return text;
}

void PutAttribute(pugi::xml_node node, const char* name, std::string_view prefix, std::string_view value) {
  // A second call replaces the attribute. Two of the same name would make the document ill-formed.
  node.remove_attribute(name);
  // When the attribute could not be appended, setting the value of the empty handle fails too, so
  // one test covers both.
  if (!node.append_attribute(name).set_value(String(prefix).append(value).c_str())) throw std::bad_alloc();
}

HRESULT RefuseValue(pugi::xml_node node, std::string_view wanted) {
  return Refuse(E_INVALIDARG, Format("The element '%s' is no valid %s.", LocalName(node.name()), wanted));
}

HRESULT RefuseDepth() { return Refuse(E_FAIL, "The XML document is nested too deeply."); }

}  // namespace

// Without a colon, find returns npos, and adding 1 wraps to 0, which keeps the whole name.
std::string_view LocalName(std::string_view name) { return name.substr(name.find(':') + 1); }

std::vector<pugi::xml_node> ChildElements(pugi::xml_node node) {
  std::vector<pugi::xml_node> elements;
  for (const pugi::xml_node child : node.children()) {
    if (child.type() == pugi::node_element) elements.push_back(child);
  }
  return elements;
}

XMLElement::XMLElement(std::shared_ptr<XMLDocument> document, pugi::xml_node node)
    : m_document(std::move(document)), m_node(node), m_members(ChildElements(node)) {}

HRESULT XMLElement::SetType(std::string_view xmlNamespace, std::string_view typeName) noexcept {
  return Guarded([&] {
    const bool isForeign = !xmlNamespace.empty() && xmlNamespace != m_document->xmlNamespace;
    // The prefix is declared on the element itself, so elements of several foreign namespaces can
    // each use it.
    if (isForeign) PutAttribute(m_node, "xmlns:own", {}, xmlNamespace);
    PutAttribute(m_node, "xsi:type", isForeign ? "own:" : "tns:", typeName);
    return S_OK;
  });
}

HRESULT XMLElement::GetNamespace(String* xmlNamespace) noexcept {
  if (!xmlNamespace) return E_POINTER;
  return Guarded([&] {
    *xmlNamespace = m_document->xmlNamespace;
    return S_OK;
  });
}

HRESULT XMLElement::Find(std::string_view name, int32_t* index) noexcept {
  if (!index) return E_POINTER;
  // The caller's index is the loop counter, so it is right already on a hit. The first of several
  // members with the same name wins.
  for (*index = 0; *index < Count(); ++*index) {
    if (LocalName(m_members[*index].name()) == name) return S_OK;
  }
  *index = -1;
  Variant refusesSlips;
  // The search for misspellings costs a second pass and may refuse a document, so it runs only
  // when the option is set.
  if (GetOption(kRefuseSlips, &refusesSlips) != S_OK) return S_FALSE;
  return Guarded([&] {
    for (const pugi::xml_node member : m_members) {
      const std::string_view given = LocalName(member.name());
      // Only a member with content is refused; an empty one would lose nothing when ignored.
      if (member.first_child() && IsSlipOf(name, given))
        return Refuse(E_INVALIDARG, Format("The element '%s' is misspelt: '%s' is known.", given, name));
    }
    return S_FALSE;
  });
}

// Does not check the index, so callers must do that first. A member with elements inside has no
// text and is refused like a text that does not parse.
HRESULT XMLElement::GetSingle(int32_t index, VARTYPE type, Variant* value) {
  const pugi::xml_node member = m_members[index];
  const std::optional<String> text = TextOf(member);
  const std::optional<Variant> parsed = text ? ParseSchemaText(*text, type) : std::nullopt;
  if (!parsed) return RefuseValue(member, SchemaTypeOf(type));
  *value = *parsed;
  return S_OK;
}

// The shared path of the typed getters: the text is parsed as the given type, and the matching
// accessor then takes the value out of the Variant.
template <class T, class Held>
HRESULT XMLElement::GetAs(int32_t index, VARTYPE type, Held (Variant::*held)() const noexcept, T* value) noexcept {
  if (!value) return E_POINTER;
  if (!Has(index)) return E_INVALIDARG;
  // Comes before the parsing, as a nil element has an empty text that may not be valid for the
  // type. The caller's value stays as it is.
  if (IsNil(m_members[index])) return S_FALSE;
  return Guarded([&] {
    Variant single;
    RETURN_IF_FAILED(GetSingle(index, type, &single));
    *value = static_cast<T>((single.*held)());
    return S_OK;
  });
}

HRESULT XMLElement::Get(int32_t index, bool* value) noexcept { return GetAs(index, VT_BOOL, &Variant::Boolean, value); }

HRESULT XMLElement::Get(int32_t index, int32_t* value) noexcept {
  return GetAs(index, VT_I4, &Variant::Integer, value);
}

HRESULT XMLElement::Get(int32_t index, int64_t* value) noexcept {
  return GetAs(index, VT_I8, &Variant::Integer, value);
}

HRESULT XMLElement::Get(int32_t index, double* value) noexcept { return GetAs(index, VT_R8, &Variant::Number, value); }

HRESULT XMLElement::Get(int32_t index, String* value) noexcept { return GetAs(index, VT_BSTR, &Variant::Text, value); }

HRESULT XMLElement::Get(int32_t index, SafeArray* bytes) noexcept {
  return GetAs(index, kBytesType, &Variant::Array, bytes);
}

HRESULT XMLElement::Get(int32_t index, Variant* value) noexcept {
  if (!value) return E_POINTER;
  if (!Has(index)) return E_INVALIDARG;
  return Guarded([&] {
    const pugi::xml_node member = m_members[index];
    const std::string_view type = TypeOf(member);
    // Keeps two kinds of nothing apart: nil gives Null, and an empty element without a type gives
    // an empty Variant. With a type, an empty element goes on and is parsed, so a text can be
    // empty.
    if (IsNil(member) || (type.empty() && !member.first_child())) {
      *value = IsNil(member) ? Variant::Null() : Variant();
      return S_OK;
    }
    // Content without a type is taken as text.
    if (const auto single = type.empty() ? VT_BSTR : VariantTypeOf(type)) return GetSingle(index, *single, value);
    if (type == kValueArrayType) return GetArray(index, value);
    // A type that is neither a simple one nor the array is taken as the name of an object's type.
    ComPtr<IUnknown> object;
    RETURN_IF_FAILED(GetObject(index, {}, type, object.Out()));
    *value = object;
    return S_OK;
  });
}

HRESULT XMLElement::GetArray(int32_t index, Variant* value) {
  ComPtr<IXMLSerializeData> element;
  RETURN_IF_FAILED(GetElement(index, element.Out()));
  SafeArray array(VT_VARIANT);
  for (int32_t i = 0; i < element->Count(); ++i) {
    Variant item;
    // Reads each item as a Variant of its own, so arrays may hold arrays. GetElement limits how
    // deep that goes.
    RETURN_IF_FAILED(element->Get(i, &item));
    RETURN_IF_FAILED(array.Add(item));
  }
  *value = array;
  return S_OK;
}

// Type names are the same in all namespaces of ours.
HRESULT XMLElement::GetObject(int32_t index, std::string_view, std::string_view typeName, IUnknown** object) noexcept {
  if (!object) return E_POINTER;
  *object = nullptr;
  return Guarded([&] {
    ComPtr<IXMLSerializeData> element;
    RETURN_IF_FAILED(GetElement(index, element.Out()));
    const std::string_view ownType = TypeOf(m_members[index]);
    // Both cases succeed with a null object. An element that names its type is read even when it
    // is empty, because an object may have nothing but defaults.
    if (IsNil(m_members[index]) || (ownType.empty() && element->Count() == 0)) return S_OK;
    // The type named in the document wins over the one that the caller expects.
    return ReadObject(element, ownType.empty() ? typeName : ownType, object);
  });
}

HRESULT XMLElement::GetElement(int32_t index, IXMLSerializeData** element) noexcept {
  if (!element) return E_POINTER;
  *element = nullptr;
  if (!Has(index)) return E_INVALIDARG;
  if (m_depth >= kDeepestElement) return RefuseDepth();
  return Guarded([&] {
    const std::optional<String> text = TextOf(m_members[index]);
    // Blank text is allowed, as indented documents have it. Something like "<P>5</P>" is no object
    // and is refused.
    if (text && !Trim(*text).empty()) return RefuseValue(m_members[index], "object");
    const auto child = Make<XMLElement>(m_document, m_members[index]);
    // Carrying the depth on is what makes the limit hold along the whole chain.
    child->m_depth = m_depth + 1;
    // A copy, so an option set on this element later does not reach children made earlier.
    child->m_options = m_options;
    return child.CopyTo(element);
  });
}

pugi::xml_node XMLElement::Append(std::string_view name) {
  if (name.empty()) Fail(E_INVALIDARG, "An XML element needs a name.");
  const pugi::xml_node member = m_node.append_child(String(name).c_str());
  // The append gives an empty handle when it fails, and that must not get into the list.
  if (!member) throw std::bad_alloc();
  return m_members.emplace_back(member);
}

HRESULT XMLElement::AddPlain(std::string_view name, const Variant& value) noexcept {
  return Guarded([&] {
    // The text is made before the element is appended, so a value without a form in XML leaves
    // nothing behind.
    const std::optional<String> text = value.IsNothing() ? String() : SchemaText(value);
    if (!text) return Refuse(E_INVALIDARG, Format("The value of '%s' has no form in XML.", name));
    const pugi::xml_node member = Append(name);
    // Tells Null from an empty Variant, both of which have an empty text. Get relies on this mark.
    if (value.Type() == VT_NULL) PutAttribute(member, "xsi:nil", {}, "true");
    return text->empty() || member.text().set(text->c_str()) ? S_OK : E_OUTOFMEMORY;
  });
}

HRESULT XMLElement::AddVariant(std::string_view name, const Variant& value) noexcept {
  return Guarded([&] {
    // Must come before the test for objects, since a memory stream is one too. Its content is
    // written as bytes, and so it is read back as bytes and not as a stream.
    if (const auto stream = query<IMemoryStream>(value.Object())) {
      return AddVariant(name, Variant::FromBytes(String(stream->Bytes())));
    }
    if (value.Object()) return AddObject(name, value.Object());
    if (value.Type() == VT_UNKNOWN) return AddPlain(name, nullptr);
    // Bytes are excluded because they have a text form and go out as a single value.
    if (value.IsArray() && !value.IsBytes()) return AddArray(name, value.Array());
    RETURN_IF_FAILED(AddPlain(name, value));
    // Without its type, a number would be read back as text. The last member is the one that
    // AddPlain has just appended.
    if (!value.IsNothing()) PutAttribute(m_members.back(), "xsi:type", "xsd:", SchemaTypeOf(value.Type()));
    return S_OK;
  });
}

HRESULT XMLElement::AddArray(std::string_view name, const SafeArray& array) {
  ComPtr<IXMLSerializeData> element;
  RETURN_IF_FAILED(AddElement(name, element.Out()));
  // This name is what leads Get to GetArray when the value is read back.
  RETURN_IF_FAILED(element->SetType({}, kValueArrayType));
  for (const Variant& item : array.Items()) RETURN_IF_FAILED(element->AddVariant("Value", item));
  return S_OK;
}

HRESULT XMLElement::AddObject(std::string_view name, IUnknown* object) noexcept {
  // A null object leaves no element, not even an empty one.
  if (!object) return S_OK;
  ComPtr<IXMLSerializeData> element;
  RETURN_IF_FAILED(AddElement(name, element.Out()));
  const HRESULT result = Guarded([&] { return WriteObject(object, element); });
  if (Succeeded(result)) return S_OK;
  // Half an object would read as a whole one with defaults.
  m_node.remove_child(m_members.back());
  m_members.pop_back();
  return result;
}

HRESULT XMLElement::AddElement(std::string_view name, IXMLSerializeData** element) noexcept {
  if (!element) return E_POINTER;
  *element = nullptr;
  // Tested before the append; otherwise GetElement would refuse the new element only after it was
  // in the document.
  if (m_depth >= kDeepestElement) return RefuseDepth();
  return Guarded([&] {
    Append(name);
    return GetElement(Count() - 1, element);
  });
}

HRESULT XMLElement::SetOption(std::string_view name, const Variant& value) noexcept {
  return Guarded([&] {
    // Removes an earlier value of the same name, as GetOption returns the first match.
    std::erase_if(m_options, [&](const NamedValue& option) { return option.name == name; });
    m_options.push_back({String(name), value});
    return S_OK;
  });
}

HRESULT XMLElement::GetOption(std::string_view name, Variant* value) noexcept {
  if (!value) return E_POINTER;
  for (const NamedValue& option : m_options) {
    if (option.name != name) continue;
    *value = option.value;
    return S_OK;
  }
  // An option that was not set is no failure, and the caller's value stays untouched.
  return S_FALSE;
}

}  // namespace kelvo
