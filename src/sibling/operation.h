#pragma once

#include "request/answers.h"
#include "request/parameters.h"
#include "request/sessions.h"
#include "sibling/sibling_server.h"

// What the handlers of the version management server and of the validation server go through alike.
namespace orvane {

using SiblingCall = ServerCall<SiblingServer>;

// A client's geometry that names no reference lies in the map's.
void CompleteReference(IMapServer* map, ComPtr<ISpatialReference>* reference);

// Answers jobs/*: the members of the result, "status", "submissionTime", "lastUpdatedTime", the progress of a job
// that tells it, and of a failed job "error". `tools` names the server where a job has failed without an error
// document: "Validation Tools".
void AnswerJobDocument(SiblingCall& call, std::string_view tools);

// One request. A failure that one of these throws has been logged and answered.
class SiblingOperation {
 public:
  explicit SiblingOperation(SiblingCall& call);
  virtual ~SiblingOperation() = default;

  SiblingCall& call;
  // After its route: "Post", "DiagnosticsVerify", "VersionResource".
  const String name;
  // As its handler: "ValidationServer::HandleREST_EvaluateOperation".
  const MethodLog log;

  // Logs `message` in the server's own form, answers the code, and gives what to throw. The client sees `details`, not
  // the message.
  virtual HRESULT Report(HRESULT failure, std::string_view message, std::string_view details = {}) const = 0;
  // Reports and throws the failure of a step, which must not have reported it.
  auto Check(auto&& step, LogText message, const auto&... arguments) const {
    return Checked(step, [&](HRESULT failure) { return Report(failure, message.With(arguments...)); });
  }
  HRESULT ReportKey(HRESULT failure, std::string_view key) const;

  // The format must be JSON, and so must the input.
  ComPtr<IJSONObject> ParseInput(const char* failure = "ParseString failure") const;
  // Runs the request later, and answers where to ask for its result.
  void AnswerWithJob(bool onlyReads = false) const;
};

}  // namespace orvane
