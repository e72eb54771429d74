#pragma once

#include <optional>
#include <string_view>

#include "com/error_info.h"
#include "xml/namespaces.h"
#include "xml/serialize.h"

// SOAP messages and faults.
namespace kelvo {

// A response is named after its operation and "Response" and holds at most "Result".
struct SoapMessage {
  // Without parameters yet; objects added to them are written for that namespace.
  explicit SoapMessage(std::string_view name = {}, std::string_view xmlNamespace = PresentNamespace());

  String name;
  String xmlNamespace;
  // Never null.
  ComPtr<IXMLSerializeData> parameters;
};

// What is no well-formed envelope with one element in its body is E_INVALIDARG.
HRESULT ReadSoap(std::string_view bytes, SoapMessage* request);
HRESULT WriteSoap(const SoapMessage& response, String* bytes);
// An envelope with the code and the text of a failure.
String SoapFault(HRESULT code, const std::optional<ErrorInfo>& info);
// Whether the bytes came from SoapFault and not from WriteSoap.
bool IsSoapFault(std::string_view bytes);

}  // namespace kelvo
