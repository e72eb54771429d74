#pragma once

#include <string_view>
#include <vector>

#include "module/platform.h"
#include "xml/message.h"

namespace orvane {

class GraphicOrvane;

// Authorises one SOAP message, reads its elements and runs it through the service's interfaces. After a failure the
// response is as it was.
void DispatchMessage(GraphicOrvane& service, std::string_view capabilities, const SoapMessage& request,
                     SoapMessage& response);

// For the reference: elements with the types of their objects, and in brackets where they may be missing.
struct SoapMessageNote {
  String name, elements;
};
std::vector<SoapMessageNote> SoapMessageNotes();

}  // namespace orvane
