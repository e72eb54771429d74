#pragma once

#include "request/answers.h"
#include "request/parameters.h"
#include "sibling/sessions.h"
#include "sibling/sibling_server.h"

// What the handlers of the version management server and of the validation server go through alike.
namespace orvane {

using SiblingCall = ServerCall<SiblingServer>;

// A client's geometry that names no reference lies in the map's.
HRESULT CompleteReference(IMapServer* map, ComPtr<ISpatialReference>* reference);

// One request. The methods that can fail have logged and answered the failure when they return it.
class SiblingOperation {
 public:
  explicit SiblingOperation(SiblingCall& call);
  virtual ~SiblingOperation() = default;

  SiblingCall& call;
  // After its route: "Post", "DiagnosticsVerify", "VersionResource".
  const String name;
  // As its handler: "ValidationServer::HandleREST_EvaluateOperation".
  const MethodLog log;

  // Logs `message` in the server's own form, and answers the code. The client sees `details`, not the message.
  virtual HRESULT Report(HRESULT failure, std::string_view message, std::string_view details = {}) const = 0;
  // Reports the result of a step if it is a failure.
  HRESULT Check(HRESULT result, LogText message, const auto&... arguments) const {
    return Failed(result) ? Report(result, message.With(arguments...)) : S_OK;
  }
  HRESULT ReportKey(HRESULT failure, std::string_view key) const;

  // The format must be JSON, and so must the input.
  HRESULT ParseInput(IJSONObject** input, const char* failure = "ParseString failure") const;
  // Runs the request later, and answers where to ask for its result.
  HRESULT AnswerWithJob(bool onlyReads = false) const;
};

}  // namespace orvane
