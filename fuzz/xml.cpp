/*
 * Reads a SOAP message, copies those parameters that can be had as values or as objects into a
 * response, and demands that the response, once written, can be read again.
 */
#include "fuzz.h"
#include "xml/message.h"

namespace kelvo {

void Feed(std::string_view bytes) {
  SoapMessage request, response("Response");
  if (Failed(ReadSoap(bytes, &request))) return;
  for (int32_t i = 0; i < request.parameters->Count(); ++i) {
    Variant value;
    ComPtr<IUnknown> object;
    if (request.parameters->Get(i, &value) == S_OK) Ignore(response.parameters->Add("Value", value));
    if (request.parameters->GetObject(i, request.xmlNamespace, "PropertySet", object.Out()) == S_OK) {
      Ignore(response.parameters->Add("Object", object));
    }
  }
  String written;
  if (Succeeded(WriteSoap(response, &written))) {
    Require(Succeeded(ReadSoap(written, &request)), "what was written can be read");
  }
}

}  // namespace kelvo
