#include "sync/creation/replica_version.h"

#include "base/caller.h"
#include "base/time.h"
#include "geodatabase/versions.h"
#include "host/environment.h"
#include "module/log.h"
#include "service/graphic_orvane.h"

namespace orvane {
namespace {

constexpr char kGetVersionNameForReplica[] = "GraphicOrvane::GetVersionNameForReplica";
constexpr int32_t kMostAttempts = 100;

// Characters of the user's and the service's name together, and of the user's alone.
constexpr size_t kPerUserLength = 29, kLongestUser = 28;
constexpr size_t kPerDownloadLength = 15, kPerDownloadUser = 14;

String UserName() { return CurrentCaller().user.empty() ? "anonymous" : CurrentCaller().user; }

// Names are cut, and so may meet; the description tells for whom a version was made.
String DescriptionText() { return Message(Msg::ReplicaVersionDescription, ServiceName(), UserName()); }

String NameStem(size_t userLength, size_t length) {
  const String user(FirstChars(UserName(), userLength));
  const String service = PathOf(ServiceName()).filename();
  return Format("%s_%s", user, FirstChars(service, length - CountChars(user)));
}

String Sanitized(String name) {
  for (char& letter : name) {
    if (HasInvalidVersionNameChars({&letter, 1})) letter = '_';
  }
  return String(Trim(name));
}

// `attempt` counts from 0.
String GenerateVersionNameForReplica(VersionCreationRule rule, int32_t attempt) {
  if (rule != VersionCreationRule::PerDownloadedMap) {
    const String stem = Sanitized(NameStem(kLongestUser, kPerUserLength));
    return attempt == 0 ? stem : Format("%s_%d", stem, attempt + 1);
  }
  const Moment stamp = NowMoment() + attempt;
  String name = Format("%s_%I64d", NameStem(kPerDownloadUser, kPerDownloadLength), stamp);
  LogTrace("GraphicOrvane::GenerateVersionNameForReplica",
           "Username: %s, ServiceName: %s; Date: %20.14f; Milliseconds: %I64d; pre-sanitization VersionName: %s.",
           UserName(), ServiceName(), ToDate(stamp), stamp, name);
  return Sanitized(std::move(name));
}

void TraceVersions(const GraphicOrvane& service, std::string_view ofReplica) {
  LogTrace(kGetVersionNameForReplica,
           "Service has editing capabilities. Service Version name: %s. Replica Version name: %s.",
           service.data.versionName, ofReplica);
}

String VersionInfoToString(const VersionInfo& version) {
  const String description = version.description.empty() ? "" : ", Description: " + version.description;
  return Format("%s (Access: %s%s, Parent: %s)", version.name, TextOf(versionAccesses, version.access), description,
                kDefaultVersionName);
}

// Empty when there is none yet.
String FindVersionOfUser(IVersion* published) {
  if (const size_t length = CountChars(UserName()); length > kLongestUser) {
    const String text =
        Format("Username: %s with %d character is too big for the service' version creation rule.", UserName(), length);
    LogMessage(kLogStep, kGetVersionNameForReplica, LogCode::VersionCreated, text);
    Fail(E_FAIL, text);
  }
  const String name = GenerateVersionNameForReplica(VersionCreationRule::PerUser, 0);
  for (const VersionInfo& info : published->ListVersions({.owner = UserName(), .name = name, .includeHidden = true})) {
    if (!EqualNoCase(info.owner, UserName()) || !EqualNoCase(info.description, DescriptionText())) continue;
    LogMessage(kLogStep, kGetVersionNameForReplica, LogCode::ExistingVersionUsed, Msg::ReplicaVersionReused,
               VersionInfoToString(info));
    return info.name;
  }
  return {};
}

ComPtr<IVersion> CreateUnderFreeName(const GraphicOrvane& service, IVersion* parent, Moment moment) {
  const String description = DescriptionText();
  const VersionCreationRule rule = GetSyncVersionCreationRule(service);
  for (int32_t attempt = 0; attempt < kMostAttempts; ++attempt) {
    const String name = GenerateVersionNameForReplica(rule, attempt);
    ComPtr<IVersion> made;
    const HRESULT created = Guarded([&] { made = parent->CreateVersion({name, moment, description}); });
    if (Succeeded(created)) {
      if (attempt > 0)
        LogTrace(kGetVersionNameForReplica, "Generated a new non-existing version name: %s. Iteration number: %d.",
                 name, attempt);
      if (rule == VersionCreationRule::PerUser) {
        LogTrace(kGetVersionNameForReplica, "Created a new version name: %s.", name);
      } else {
        LogTrace(kGetVersionNameForReplica, "Created version: %s in %d attempt(s).", name, attempt + 1);
      }
      return made;
    }
    if (created == E_NO_PERMISSION) {
      LogMessage(kLogFailure, kGetVersionNameForReplica, LogCode::VersionNotCreated, Msg::MayNotCreateVersion,
                 UserName());
      Fail(created, Message(Msg::MayNotCreateVersion, UserName()));
    }
    if (created != E_VERSION_EXISTS) {
      LogMessage(kLogFailure, kGetVersionNameForReplica, LogCode::VersionNotCreated, Msg::ReplicaVersionNotCreated,
                 name);
      Fail(created);
    }
    ClearErrorInfo();
    LogMessage(kLogStep, kGetVersionNameForReplica, LogCode::VersionNotCreated, "%s i = %d.",
               Message(Msg::ReplicaVersionNotCreated, name), attempt);
  }
  LogMessage(kLogFailure, kGetVersionNameForReplica, LogCode::VersionNotCreated, Msg::NoFreeVersionName, kMostAttempts);
  Fail(E_FAIL, Message(Msg::NoFreeVersionName, kMostAttempts));
}

}  // namespace

ReplicaVersion GetVersionNameForReplica(const GraphicOrvane& service, SyncDirection direction) {
  const String& ofService = service.data.versionName;
  const auto published = query<IVersion>(service.data.workspace);
  if (!published || !service.data.hasVersionedData) return {.source = ofService};

  const VersionCreationRule rule = GetSyncVersionCreationRule(service);
  const bool isPerUser = rule == VersionCreationRule::PerUser;
  if (!Uploads(direction) || (!isPerUser && rule != VersionCreationRule::PerDownloadedMap)) {
    LogMessage(kLogSummary, kGetVersionNameForReplica, LogCode::ServiceVersionUsed, Msg::ServiceVersionUsed, ofService);
    return {.source = ofService};
  }
  const String ofUser = isPerUser ? FindVersionOfUser(published) : String();
  if (ofUser.empty()) return {.source = ofService, .isWanted = true};
  TraceVersions(service, ofUser);
  return {.source = ofUser};
}

String CreateReplicaVersion(const GraphicOrvane& service, IWorkspace* parent, Moment moment) {
  const ComPtr<IVersion> version = CreateUnderFreeName(service, query<IVersion>(parent), moment);
  version->SetForReplica(true);
  const VersionInfo info = version->GetInfo();
  LogMessage(kLogStep, kGetVersionNameForReplica, LogCode::VersionCreated, Msg::ReplicaVersionCreated,
             VersionInfoToString(info));
  TraceVersions(service, info.name);
  return info.name;
}

}  // namespace orvane
