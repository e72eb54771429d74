/*
 * Starts a Container in this process with a single service and turns short calls into requests to
 * it. The public methods differ in the extension type, resource and operation that they name, and
 * all go through Handle, which adds the properties and the environment and throws on any status
 * but 200. A service that did not start well throws from the constructor, so no figure measures a
 * broken one.
 */
#include "hosted_service.h"

#include "figure.h"
#include "host/service_environment.h"
#include "json/vocabulary.h"
#include "module/class_identity.h"
#include "service/graphic_orvane.h"
#include "support/test_service.h"

namespace kelvo::bench {
namespace {

constexpr char kName[] = "sites", kType[] = "Orvane";

}  // namespace

HostedService::HostedService(const String& map, int32_t workers, const Settings& properties) {
  HostConfiguration host;
  // The container keeps its state in this folder. `m_state` is declared before `m_container`, so
  // the folder is removed after the container has gone.
  host.state = m_state.Path();
  host.workers = workers;
  host.extensionTypes = {{.name = kType,
                          .classId = orvane::kGraphicOrvaneClass.id,
                          .capabilities = "Query,Create,Update,Delete,Editing,Sync"}};
  for (const auto& [type, classId, capabilities] : {test::kVersionManagementServer, test::kValidationServer}) {
    host.extensionTypes.push_back(
        {.name = type, .classId = classId, .capabilities = capabilities, .offer = [](IMapServer*, String*) {
           return true;
         }});
  }
  host.services = {{.name = kName, .map = map, .properties = properties}};
  m_container = Container::Start(host);
  // Start returns even if the service has failures, so they are looked up here and made into one
  // complaint.
  const std::vector<String> failures = m_container->Services().front().failures;
  Require(failures.empty(), Join(failures, " "));
}

RestResponse HostedService::Ask(std::string_view operation, std::string_view input, std::string_view format) const {
  // The empty first field stands for the properties, which Handle fills in for every request.
  return Handle(kType, {{}, "layers/0", operation, input, format});
}

RestResponse HostedService::AskRoot(std::string_view operation, std::string_view input) const {
  return Handle(kType, {{}, "", operation, input, "json"});
}

RestResponse HostedService::AskVersions(std::string_view resource, std::string_view operation,
                                        std::string_view input) const {
  return Handle(test::kVersionManagementServer.type, {{}, resource, operation, input, "json"});
}

RestResponse HostedService::Evaluate(std::string_view input) const {
  return Handle(test::kValidationServer.type, {{}, "", "evaluate", input, "json"});
}

// Takes the request by value, as it sets the properties on its own copy. Everything else is made
// anew for each call.
RestResponse HostedService::Handle(std::string_view type, RestRequest request) const {
  const ComPtr<IJSONObject> properties = MakeJSONObject();
  request.properties = properties;
  properties->Put("aggregate", false);
  const auto environment = MakePropertySet({{c_requestContextUrl, "http://localhost"}});
  RestResponse response = m_container->Handle(kName, type, request, environment);
  // The body goes into the exception, so the table shows what the service answered.
  Require(response.Status() == 200, response.body.Bytes());
  return response;
}

}  // namespace kelvo::bench
