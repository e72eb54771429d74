#pragma once

#include <string_view>
#include <vector>

#include "module/service_capabilities.h"
#include "service/service_call.h"

// Who may do what: the service's capabilities, the kind of its data and the caller's privileges together.
namespace orvane {

class GraphicOrvane;

// Message stands for SOAP, and for requests that go on to the map service.
enum class RequestOrigin { Message, Rest };

// Of the interface through which such a request comes in.
const Guid& InterfaceOf(RequestOrigin origin);

struct AllowedOperations {
  bool query = false, create = false, update = false, remove = false;
  // One of create, update and remove.
  bool edit = false;
  bool sync = false, extract = false, attach = false, append = false, editTemplates = false;
};

struct AllowedCapabilities {
  // What the service offers, and what of it is left to the caller. Being its owner does not count here.
  AllowedOperations service, user;
};

AllowedCapabilities ResolveAllowedCapabilities(const GraphicOrvane& service, const ServiceCapabilities& capabilities,
                                               RequestOrigin origin);

// `operation` is a name of service/operation_capabilities.h; any other is E_FAIL. A refusal is logged and has its
// words: E_CAPABILITY_NOT_SUPPORTED, or E_USER_PRIVILEGES for what the service offers, but not to this caller. Also
// sets the request's category.
void CheckOperationCapability(GraphicOrvane& service, std::string_view capabilities, std::string_view operation,
                              RequestOrigin origin);

// The gate of the routes: the same for the word of the rule, with a refusal answered.
void AuthorizeRoute(ServiceCall& call);
// For a route whose parameters decide that it needs more than its rule says. The details tell how the service could
// offer what it does not.
void AuthorizeOperation(ServiceCall& call, std::string_view operation, std::vector<String> details = {});
// For the status of a job: open to whoever may ask for any "job", or may run this one's operation. That is empty for
// a job that was not found.
void AuthorizePoll(ServiceCall& call, std::string_view jobOperation);

}  // namespace orvane
