// The validation server: its routes, who may call them, and the class that a host creates. It keeps nothing between
// requests; errors and dirty areas are rows of the geodatabase.

#include "module/com_object.h"
#include "module/object_map.h"
#include "request/jobs.h"
#include "sibling/rights.h"
#include "sibling/server_interfaces.h"
#include "validation/handlers.h"

namespace orvane::validation {
namespace {

constexpr const char* kSupported[] = {"supportsTopologyValidation", "supportsTopologyErrorModification",
                                      "supportsWriteErrors", "supportsWriteErrorsWithSketchGeometries"};

void HandleREST_RootResource(Call& call) {
  const auto root = MakeJSONObject(), capabilities = MakeJSONObject();
  for (const char* name : kSupported) capabilities->Put(name, true);
  root->Put(c_name, "Validation Server");
  root->Put(c_type, "Map Server Extension");
  root->Put(c_capabilities, capabilities);
  AnswerDocument(call.response, root);
}

void HandleREST_JobResource(Call& call) { AnswerJobDocument(call, "Validation Tools"); }

// Path, operation, handler, who may call it, the table of its parameters; then its formats, which only describe.
constexpr Route<SiblingServer> kRoutes[] = {
    {"", "", HandleREST_RootResource, kEverybody},
    {"jobs", "", Unsupported<kNoJobs>, kEverybody},
    {"jobs/*", "", HandleREST_JobResource, kEverybody},
    {"", c_updateErrors, HandleREST_UpdateErrorsOperation, Editors(c_updateErrors), kUpdateErrorsParameters, "json"},
    {"", c_evaluate, HandleREST_EvaluateOperation, Editors(c_evaluate), kEvaluateParameters, "json"},
    {"", c_writeErrors, HandleREST_WriteErrorsOperation, Editors(c_writeErrors), kWriteErrorsParameters, "json"},
};

void CheckCapabilities(Call& call) {
  // Here the word may stand anywhere in the text.
  const CallRule& rule = call.route.rule;
  const bool isEnabled = ToUpper(call.server.Capabilities()).find(ToUpper(rule.word)) != String::npos;
  const HRESULT judged = isEnabled ? CheckCallRule(rule, rule.word) : E_OPERATION_NOT_ENABLED;
  Operation(call).Check(judged, "CheckCapabilities failure");
}

constexpr ClassIdentity kValidationServerClass = {"70746902-C61E-4522-A30C-46A6CA91A9F5"_guid, "ValidationServer",
                                                  nullptr, "kelvoVedrix.ValidationServer"};

class ValidationServer final : public ComObject<SiblingServer, IValidationServer, IRESTCallback> {
 public:
  ValidationServer()
      : ComObject(kValidationServerClass.name, "Evaluate",
                  RestDispatcher(static_cast<SiblingServer&>(*this), kRoutes, CheckCapabilities)) {}

  const ClassIdentity& Identity() const noexcept override { return kValidationServerClass; }

  HRESULT Connect(IUnknown* mapServer) noexcept override {
    return Guarded([&] { ConnectTo(query<IMapServer>(mapServer)); });
  }
  HRESULT TakesCallback(std::string_view, std::string_view, std::string_view operation) noexcept override {
    return EqualNoCase(operation, c_updateErrors) || EqualNoCase(operation, "validate") ? S_OK : E_NOTIMPL;
  }
};

constexpr ObjectMapEntry kClasses[] = {EntryOf<ValidationServer>(kValidationServerClass)};
const ObjectMapRegistration kRegistration(kClasses);

}  // namespace
}  // namespace orvane::validation
