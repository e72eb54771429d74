#pragma once

#include "sibling/operation.h"

// What every handler of the version management server goes through: the lines of the log, the reading of its
// parameters, the version of its address, the client's session, and the answer.
namespace orvane::versions {

using Call = SiblingCall;
using Members = std::initializer_list<std::pair<const char*, Variant>>;

// What most operations of a version begin with.
struct SessionParameters : ChangingParameters {
  Guid sessionId;
};

class Operation : public SiblingOperation {
 public:
  using SiblingOperation::SiblingOperation;

  // The line has the words of the code behind the message.
  HRESULT Report(HRESULT failure, std::string_view message, std::string_view details = {}) const override;
  // For the steps whose line is the message alone.
  HRESULT ReportPlainly(HRESULT failure, std::string_view message, std::string_view details = {}) const;
  auto CheckPlainly(auto&& step, LogText message, const auto&... arguments) const {
    return Checked(step, [&](HRESULT failure) { return ReportPlainly(failure, message.With(arguments...)); });
  }

  // Logs the first line, and reads the parameters.
  template <class Parameters>
  Parameters Begin(const ParameterTable<Parameters>& table) {
    Parameters parameters;
    const ComPtr<IJSONObject> input = Begin();
    const HRESULT read = Guarded([&] { table.Read(input, &parameters); });
    if (Failed(read)) Fail(ReportKey(read, parameters.badKey));
    if constexpr (std::is_base_of_v<SessionParameters, Parameters>) sessionId = parameters.sessionId;
    return parameters;
  }
  ComPtr<IJSONObject> Begin() const;
  // Logs the last line, with that behind the operation's name.
  void End(LogText more = "", const auto&... arguments) const {
    if (WillLog(kLogEverything)) LogEnd(more.With(arguments...));
  }

  // The published workspace as a version, through which the others are found and listed.
  ComPtr<IVersion> GetVersions() const;

  // Success, with these members.
  void Answer(Members members = {}) const;

  // The one that the parameters name.
  Guid sessionId;

 private:
  void LogEnd(std::string_view more) const;
};

// A request to versions/*.
class VersionOperation : public Operation {
 public:
  using Operation::Operation;

  // Both fill the members below, and differ in what they log. With null the answer to a version that is not there is
  // the host's plain error document.
  void Open(const char* failure = "GetVersion from boundVariables failure");
  void OpenByGuid();
  void RefuseDefault() const;

  // Check, for a step whose line names the session.
  auto CheckSession(auto&& work, std::string_view step) const {
    return Check(work, "%s failure (sessionID: %s)", step, GuidText(sessionId));
  }
  // With its lock, which is renewed.
  void Resume() const { session->Resume(sessionId, true); }
  // E_SESSION_NOT_EDITING unless the joined session edits. Neither this nor Resume reports.
  void RequireEditing() const;
  // Both, reported.
  void ResumeEditing() const;
  // For those that only read: joins the session, if one is named and still has its lock, and refuses while another
  // one edits the version.
  void JoinAsReader() const;

  // End, with the version and the session before `more`.
  void EndInSession(LogText more = "", const auto&... arguments) const {
    if (WillLog(kLogEverything))
      End(";Version Name:%s;Session ID:%s%s", info.name, GuidText(sessionId), more.With(arguments...));
  }

  ComPtr<IVersion> version;
  ComPtr<IWorkspace> workspace;
  VersionInfo info;
  ServerSideSession session;

 private:
  String GuidInAddress() const;
  void FindVersion();
};

// With the operation and the version.
inline constexpr char kNotEditing[] = "%s must be in an edit session (StartEditing) (version name: %s)";

}  // namespace orvane::versions
