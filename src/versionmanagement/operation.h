#pragma once

#include "request/answers.h"
#include "request/parameters.h"
#include "sibling/sessions.h"
#include "sibling/sibling_server.h"

// What every handler of the version management server goes through: the lines of the log, the reading of its
// parameters, the version of its address, the client's session, and the answer to a failure.
namespace orvane::versions {

using Call = ServerCall<SiblingServer>;

// One request. The methods that can fail have logged and answered the failure when they return it.
class Operation {
 public:
  // The name "Create" logs as "VersionManagementServer::HandleREST_CreateOperation".
  Operation(Call& call, std::string_view name, std::string_view kind = "Operation");

  Call& call;
  const MethodLog log;

  // Logs `message` with the words of the code, and answers the code. The client sees `details`, not the message.
  HRESULT Report(HRESULT failure, std::string_view message, std::string_view details = {}) const;
  // Reports the result of a step if it is a failure.
  HRESULT Check(HRESULT result, LogText message, const auto&... arguments) const {
    return Failed(result) ? Report(result, message.With(arguments...)) : S_OK;
  }

  // The format must be JSON, and so must the input.
  HRESULT ParseInput(IJSONObject** input, const char* failure = "ParseString failure") const;
  template <const auto& keys, class Parameters>
  HRESULT Read(Parameters* parameters, const char* parseFailure = "ParseString failure") const {
    ComPtr<IJSONObject> input;
    RETURN_IF_FAILED(ParseInput(input.Out(), parseFailure));
    const HRESULT read = ReadKeys<keys>(input, parameters);
    return Failed(read) ? ReportKey(read, parameters->badKey) : S_OK;
  }
  HRESULT ReportKey(HRESULT failure, std::string_view key) const;

  // The published workspace as a version, through which the others are found and listed.
  HRESULT GetVersions(IVersion** versions) const;

  // Success, with these members.
  HRESULT Answer(std::initializer_list<std::pair<const char*, Variant>> members = {}) const;
  // Runs the request later, and answers where to ask for its result.
  HRESULT AnswerWithJob() const;

 private:
  std::string_view m_name;
};

// A request to versions/*.
class VersionOperation : public Operation {
 public:
  using Operation::Operation;

  // Fills the members below. `failure` is logged when there is no such version; it may have a %s for the GUID.
  // With null the answer is the host's plain error document.
  HRESULT Open(const char* failure = "GetVersion from boundVariables failure");
  HRESULT RefuseDefault() const;

  // With its lock, which is renewed.
  HRESULT Resume(const Guid& sessionId, const char* failure = "ResumeServerSideSession failure (sessionID: %s)") const;
  // For the joined session. `operation` begins the line of the log.
  HRESULT RequireEditing(std::string_view operation) const;
  // For those that only read: joins the session, if one is named and still has its lock, and refuses while another
  // one edits the version.
  HRESULT JoinAsReader(const Guid& sessionId) const;

  ComPtr<IVersion> version;
  ComPtr<IWorkspace> workspace;
  VersionInfo info;
  ServerSideSession session;

 private:
  HRESULT FindVersion(std::string_view guid);
};

inline constexpr char kVersionByGuidFailure[] = "GetVersion failure (version GUID: %s)";

}  // namespace orvane::versions
