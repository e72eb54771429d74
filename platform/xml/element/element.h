/*
 * Presents one XML element as the data that objects are written to and read from. Writing goes by
 * name through the Add methods. Reading goes by index, which Find gives for a name or a caller
 * counts up to Count. Elements share one document, and each keeps its own node in that tree.
 */
#pragma once

#include <memory>
#include <pugixml.hpp>
#include <vector>

#include "base/property_set.h"
#include "xml/serialize.h"

// The XML elements behind xml/serialize.h.
namespace kelvo {

// Written documents declare the prefixes xsi, xsd and, for xmlNamespace, tns.
struct XMLDocument {
  pugi::xml_document tree;
  String xmlNamespace;
};

// Without its prefix.
std::string_view LocalName(std::string_view name);
std::vector<pugi::xml_node> ChildElements(pugi::xml_node node);

class XMLElement final : public Object<IXMLSerializeData> {
 public:
  XMLElement(std::shared_ptr<XMLDocument> document, pugi::xml_node node);

  // The overrides are noexcept, so an exception that leaves one of them ends the process.
  // Allocations by strings and vectors must be caught inside.
  HRESULT SetType(std::string_view xmlNamespace, std::string_view typeName) noexcept override;
  HRESULT GetNamespace(String* xmlNamespace) noexcept override;
  HRESULT Find(std::string_view name, int32_t* index) noexcept override;
  int32_t Count() noexcept override { return static_cast<int32_t>(m_members.size()); }

  HRESULT Get(int32_t index, bool* value) noexcept override;
  HRESULT Get(int32_t index, int32_t* value) noexcept override;
  HRESULT Get(int32_t index, int64_t* value) noexcept override;
  HRESULT Get(int32_t index, double* value) noexcept override;
  HRESULT Get(int32_t index, String* value) noexcept override;
  HRESULT Get(int32_t index, Variant* value) noexcept override;
  HRESULT Get(int32_t index, SafeArray* bytes) noexcept override;
  HRESULT GetObject(int32_t index, std::string_view xmlNamespace, std::string_view typeName,
                    IUnknown** object) noexcept override;
  HRESULT GetElement(int32_t index, IXMLSerializeData** element) noexcept override;

  HRESULT AddPlain(std::string_view name, const Variant& value) noexcept override;
  HRESULT AddVariant(std::string_view name, const Variant& value) noexcept override;
  HRESULT AddObject(std::string_view name, IUnknown* object) noexcept override;
  HRESULT AddElement(std::string_view name, IXMLSerializeData** element) noexcept override;

  HRESULT SetOption(std::string_view name, const Variant& value) noexcept override;
  HRESULT GetOption(std::string_view name, Variant* value) noexcept override;

  pugi::xml_node Node() const { return m_node; }

 private:
  // The cast turns a negative index into a huge one, so a single comparison refuses both ends:
  // with three members, 0 to 2 pass, while 3 and -1 do not.
  bool Has(int32_t index) const { return static_cast<size_t>(index) < m_members.size(); }
  // T and Held are deduced apart, so the accessor may return another type than the one the caller
  // receives.
  template <class T, class Held>
  HRESULT GetAs(int32_t index, VARTYPE type, Held (Variant::*held)() const noexcept, T* value) noexcept;
  // These helpers are not noexcept, unlike the public methods, so a noexcept caller has to catch
  // what they throw.
  HRESULT GetSingle(int32_t index, VARTYPE type, Variant* value);
  HRESULT GetArray(int32_t index, Variant* value);
  HRESULT AddArray(std::string_view name, const SafeArray& array);
  pugi::xml_node Append(std::string_view name);

  // A pugi node is only a handle into its document's memory. Sharing ownership keeps m_node and
  // m_members valid for as long as this element lives.
  std::shared_ptr<XMLDocument> m_document;
  pugi::xml_node m_node;
  std::vector<pugi::xml_node> m_members;
  std::vector<NamedValue> m_options;
  int32_t m_depth = 0;
};

}  // namespace kelvo
