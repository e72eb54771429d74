/*
 * Converts between SOAP envelopes and SoapMessage, and builds the fault envelopes sent when a call
 * fails. ReadSoap parses the bytes into a shared XMLDocument, finds the one element in the body
 * and wraps it as the parameters, so that members are read from the parsed tree later. WriteSoap
 * goes the other way: it starts a new tree and copies the parameter nodes under an element named
 * after the message. WriteSoap and SoapFault share StartEnvelope and BytesOf, so answers and
 * faults have the same frame and differ in what stands in the body.
 */
#include "xml/message.h"

#include "base/errors.h"
#include "base/text.h"
#include "base/text_limits.h"
#include "xml/element/element.h"

namespace kelvo {

namespace {

// A text of blanks alone is a value.
constexpr unsigned kParseOptions = pugi::parse_default | pugi::parse_ws_pcdata_single;

struct Declaration {
  const char* name;
  const char* xmlNamespace;
};

constexpr Declaration kDeclarations[] = {
    {"xmlns:soap", "http://schemas.xmlsoap.org/soap/envelope/"},
    {"xmlns:xsi", "http://www.w3.org/2001/XMLSchema-instance"},
    {"xmlns:xsd", "http://www.w3.org/2001/XMLSchema"},
};

// pugixml hands over its output in chunks, so each call appends to the bytes instead of replacing
// them.
struct StringWriter : pugi::xml_writer {
  void write(const void* data, size_t size) override {
    bytes += WithCarriageReturns({static_cast<const char*>(data), size});
  }

  String bytes;
};

// Answers the body.
pugi::xml_node StartEnvelope(pugi::xml_document* tree) {
  pugi::xml_node envelope = tree->append_child("soap:Envelope");
  for (const Declaration& row : kDeclarations) envelope.append_attribute(row.name) = row.xmlNamespace;
  return envelope.append_child("soap:Body");
}

String BytesOf(const pugi::xml_document& tree) {
  StringWriter writer;
  // Raw format with no indent puts no blanks between elements; ReadSoap's parse options could
  // otherwise take such blanks for text.
  tree.save(writer, "", pugi::format_raw, pugi::encoding_utf8);
  return std::move(writer.bytes);
}

// Null unless there is exactly one.
pugi::xml_node OnlyElement(pugi::xml_node parent) {
  const std::vector<pugi::xml_node> elements = ChildElements(parent);
  return elements.size() == 1 ? elements.front() : pugi::xml_node();
}

// Local names are compared, so the sender may bind any prefix to the envelope and the body. A
// header beside the body does no harm, since the body is picked by name.
pugi::xml_node FindMessage(const pugi::xml_document& tree) {
  const pugi::xml_node envelope = OnlyElement(tree);
  if (LocalName(envelope.name()) != "Envelope") return {};
  return OnlyElement(envelope.find_child([](pugi::xml_node child) { return LocalName(child.name()) == "Body"; }));
}

String NamespaceOfElement(pugi::xml_node element) {
  const auto [prefix, localName] = SplitOnce(element.name(), ':');
  // "tns:GetMap" looks for "xmlns:tns", a plain "GetMap" for "xmlns". The null data pointer is
  // what tells a name without a colon.
  const String declaration = localName.data() ? "xmlns:" + String(prefix) : "xmlns";
  // The nearest declaration wins, as XML scoping demands, so the walk starts at the element itself
  // and goes outwards.
  for (pugi::xml_node node = element; node; node = node.parent()) {
    if (const pugi::xml_attribute found = node.attribute(declaration.c_str())) return found.value();
  }
  return {};
}

}  // namespace

SoapMessage::SoapMessage(std::string_view name, std::string_view xmlNamespace)
    : name(name), xmlNamespace(xmlNamespace) {
  const auto document = std::make_shared<XMLDocument>();
  document->xmlNamespace = xmlNamespace;
  // The element's own name never reaches the wire: WriteSoap copies its children under the
  // message's name.
  parameters = Make<XMLElement>(document, document->tree.append_child("Parameters"));
}

HRESULT ReadSoap(std::string_view bytes, SoapMessage* request) {
  if (!request) return E_POINTER;
  const auto document = std::make_shared<XMLDocument>();
  // load_buffer copies the bytes, so the tree does not depend on the caller's buffer afterwards.
  const pugi::xml_parse_result parsed = document->tree.load_buffer(bytes.data(), bytes.size(), kParseOptions);
  if (!parsed) {
    return Refuse(E_INVALIDARG, Format("Invalid XML at position %d: %s.", parsed.offset, parsed.description()));
  }
  const pugi::xml_node message = FindMessage(document->tree);
  if (!message) return Refuse(E_INVALIDARG, "A SOAP envelope with one element in its body is expected.");
  // The request is first touched here, after both refusals, so a refused text leaves it as it was.
  request->name = LocalName(message.name());
  request->xmlNamespace = document->xmlNamespace = NamespaceOfElement(message);
  request->parameters = Make<XMLElement>(document, message);
  return S_OK;
}

HRESULT WriteSoap(const SoapMessage& response, String* bytes) {
  // The nodes are needed to copy them, so another implementation of the interface is refused just
  // like a null one.
  const auto* parameters = dynamic_cast<const XMLElement*>(response.parameters.Get());
  if (!parameters || !bytes) return E_POINTER;
  if (response.name.empty()) return Refuse(E_INVALIDARG, "A SOAP message needs a name.");
  pugi::xml_document tree;
  pugi::xml_node message = StartEnvelope(&tree).append_child(("tns:" + response.name).c_str());
  // XML forbids a prefix for no namespace, which is what a careless request has.
  const std::string_view xmlNamespace = response.xmlNamespace.empty() ? PresentNamespace() : response.xmlNamespace;
  message.append_attribute("xmlns:tns") = CarriableText(xmlNamespace).c_str();
  for (const pugi::xml_node parameter : parameters->Node().children()) {
    // append_copy copies the whole subtree and leaves the response intact, so it can be written
    // again.
    if (!message.append_copy(parameter)) return E_OUTOFMEMORY;
  }
  *bytes = BytesOf(tree);
  return S_OK;
}

String SoapFault(HRESULT code, const std::optional<ErrorInfo>& info) {
  // From the most specific text to the least: the recorded error, the general text of the code,
  // then its name.
  String text = info ? ErrorInfoText(*info) : String();
  if (text.empty()) text = ErrorText(code);
  if (text.empty()) text = ErrorName(code);
  pugi::xml_document tree;
  // This element must stay without attributes, because IsSoapFault searches for the bare tag.
  pugi::xml_node fault = StartEnvelope(&tree).append_child("soap:Fault");
  fault.append_child("faultcode").text() = code == E_INVALIDARG ? "soap:Client" : "soap:Server";
  fault.append_child("faultstring").text() = CarriableText(text).c_str();
  fault.append_child("detail").append_child("code").text() = code;
  return BytesOf(tree);
}

// No text can hold the bracket as it stands, and the elements of an answer have another prefix.
bool IsSoapFault(std::string_view bytes) { return bytes.find("<soap:Fault>") != bytes.npos; }

}  // namespace kelvo
