// Making, listing, changing and deleting versions.

#include <algorithm>

#include "base/markup.h"
#include "base/text.h"
#include "host/configuration.h"
#include "host/environment.h"
#include "versionmanagement/handlers.h"
#include "versionmanagement/parameter_readers.h"
#include "versionmanagement/version_documents.h"

namespace orvane::versions {

// Of create, delete and alter. In alter an empty text leaves what is there.
struct VersionParameters : SessionParameters {
  // Create and alter take versionName as the new name, while delete looks up an existing version
  // by it. Only alter has a key for ownerName.
  String versionName, description, ownerName;
  int32_t access = kNotGiven;
  // Only create has a key for this; 0, when none came, goes into the plan unchanged.
  Moment moment = 0;

  // Stays in access when the request names none: create then makes the version Private, and alter
  // leaves the access alone.
  static constexpr int32_t kNotGiven = -1;
};

// Being a VersionFilter itself, the parsed request goes to ListVersions as it is.
struct VersionListParameters : RequestParameters, VersionFilter {};

namespace {

// The name is read unchecked because CheckName judges it later, with a failure code and message of
// its own.
constexpr ParameterKey<VersionParameters> kCreateKeys[] = {
    {c_versionName, Unchecked<&VersionParameters::versionName>, Need::Required},
    {c_description, Plain<&VersionParameters::description>, Need::Exact},
    {c_accessPermission, Word<&VersionParameters::access, versionAccesses>, Need::Exact},
    {c_moment, PastMoment<&VersionParameters::moment>, Need::Exact},
};

constexpr ParameterKey<VersionParameters> kDeleteKeys[] = {
    {c_versionName, Plain<&VersionParameters::versionName>, Need::Required},
    {c_sessionId, Plain<&VersionParameters::sessionId>, Need::Exact},
};

// No key is required: what is absent stays empty or kNotGiven, and Alter passes over it. The
// version to change comes from operation.Open(), so versionName is free to hold the new name.
constexpr ParameterKey<VersionParameters> kAlterKeys[] = {
    {c_versionName, Unchecked<&VersionParameters::versionName>, Need::Exact},
    {"ownerName", Plain<&VersionParameters::ownerName>, Need::Exact},
    {c_description, Plain<&VersionParameters::description>, Need::Exact},
    {c_accessPermission, Word<&VersionParameters::access, versionAccesses>, Need::Exact},
};

constexpr ParameterKey<VersionListParameters> kListKeys[] = {
    {"ownerFilter", Plain<&VersionListParameters::owner>, Need::Exact},
    {"nameFilter", Plain<&VersionListParameters::name>, Need::Exact},
    {"includeHidden", Plain<&VersionListParameters::includeHidden>, Need::Exact},
};

// What an overlong text is refused with, so that CheckLength serves names, descriptions and owners
// alike.
struct TextLimit {
  size_t characters;
  HRESULT failure;
  Msg words;
};

// The limit itself is still allowed: a name of 62 characters passes and one of 63 fails.
constexpr TextLimit kNameLimit = {62, E_VERSION_NAME_LIMIT, Msg::VersionNameTooLong};
constexpr TextLimit kDescriptionLimit = {64, E_TEXT_TOO_LONG, Msg::VersionDescriptionTooLong};
constexpr TextLimit kOwnerLimit = {255, E_TEXT_TOO_LONG, Msg::VersionOwnerTooLong};

// Does not return for an overlong text, so a caller goes on only with one within the limit. The
// length is what CountChars gives, not text.size().
void CheckLength(const Operation& operation, std::string_view text, const TextLimit& limit) {
  if (CountChars(text) > limit.characters) Fail(operation.Report(limit.failure, "", Message(limit.words, text)));
}

// Other users' clients list the name, so it may hold no script.
void CheckName(const Operation& operation, std::string_view name) {
  // Forbidden characters give the same failure code as an overlong name; only the message tells
  // them apart. As this test comes first, a name with both faults is reported as invalid.
  if (HasInvalidVersionNameChars(name) || !IsSafeText(name))
    Fail(operation.Report(E_VERSION_NAME_LIMIT, "", Message(Msg::VersionNameInvalid, name)));
  CheckLength(operation, name, kNameLimit);
}

// The caller's own locks do not count, whatever the case of the name, and a version without locks
// passes because all_of is true for an empty list. One lock of another owner is enough to refuse.
void RefuseLockedByOthers(const VersionOperation& operation) {
  const String& name = operation.info.name;
  const std::vector<VersionLock> locks = operation.Check([&] { return operation.version->GetLocks(); },
                                                         "IsVersionLockedByOthers failure;Version Name:%s;", name);
  const auto isCallers = [](const VersionLock& lock) { return EqualNoCase(lock.owner, CallerName()); };
  // Check takes a ready HRESULT as well as a step to run, so this verdict is reported like a
  // failed call.
  operation.Check(std::ranges::all_of(locks, isCallers) ? S_OK : E_VERSION_IN_USE, "Version is in use;Version Name:%s;",
                  name);
}

// A host that lists no accounts knows nobody, and takes any name.
bool IsKnownUser(std::string_view name) {
  const HostConfiguration* const host = RequestScope::Host();
  const auto isHis = [&](const Account& account) { return EqualNoCase(account.user, name); };
  // A request without a host configuration takes any name too. The null test must stay first,
  // since the other two read through the pointer.
  return !host || host->accounts.empty() || std::ranges::any_of(host->accounts, isHis);
}

// One after the other; a later failure leaves the earlier changes.
void Alter(const VersionOperation& operation, const VersionParameters& wanted) {
  // Each text is checked just before its own change, not up front: a good new name with a
  // description of 65 characters renames the version and then fails.
  IVersion* const version = operation.version;
  if (!wanted.versionName.empty()) {
    CheckName(operation, wanted.versionName);
    operation.Check([&] { version->Rename(wanted.versionName); }, "put_VersionName failure (name: %s)",
                    wanted.versionName);
  }
  if (!wanted.description.empty()) {
    CheckLength(operation, wanted.description, kDescriptionLimit);
    operation.Check([&] { version->SetDescription(wanted.description); }, "put_Description failure (description: %s)",
                    wanted.description);
  }
  if (wanted.access != VersionParameters::kNotGiven)
    operation.Check([&] { version->SetAccess(wanted.access); }, "put_Access failure (access: %d)", wanted.access);
  if (wanted.ownerName.empty()) return;
  CheckLength(operation, wanted.ownerName, kOwnerLimit);
  // The user is looked up inside the step, so an unknown name is reported with the put_Owner
  // message, just as a failing SetOwner is.
  operation.Check(
      [&] {
        if (!IsKnownUser(wanted.ownerName)) Fail(E_INVALIDARG, Format("There is no user %s.", wanted.ownerName));
        version->SetOwner(wanted.ownerName);
      },
      "put_Owner failure (owner: %s)", wanted.ownerName);
}

}  // namespace

// With constinit the tables are ready before any code runs, so they do not depend on the order in
// which other globals are initialised.
constinit const ParameterTable<VersionParameters> kCreateParameters = TableOf<kCreateKeys>,
                                                  kDeleteParameters = TableOf<kDeleteKeys>,
                                                  kAlterParameters = TableOf<kAlterKeys>;
constinit const ParameterTable<VersionListParameters> kVersionInfosParameters = TableOf<kListKeys>;

void HandleREST_CreateOperation(Call& call) {
  Operation operation(call);
  const VersionParameters wanted = operation.Begin(kCreateParameters);
  // Both texts are checked before the versions are opened, so a refused request has made nothing.
  CheckName(operation, wanted.versionName);
  CheckLength(operation, wanted.description, kDescriptionLimit);

  const ComPtr<IVersion> versions = operation.GetVersions();
  // The new version is made from the default version; the request has no key to choose another
  // parent.
  const ComPtr<IVersion> parent =
      operation.Check([&] { return versions->GetDefaultVersion(); }, "get_DefaultVersion failure");
  const bool hasAccess = wanted.access != VersionParameters::kNotGiven;
  const NewVersion plan{.name = wanted.versionName,
                        .at = wanted.moment,
                        .description = wanted.description,
                        .access = hasAccess ? static_cast<VersionAccess>(wanted.access) : VersionAccess::Private};
  ComPtr<IVersion> made;
  // Guarded hands the failure back as an HRESULT, so that the report can name the version together
  // with its owner: the caller ann asking for roads gives ann.roads.
  if (const HRESULT created = Guarded([&] { made = parent->CreateVersion(plan); }); Failed(created)) {
    const String name = Format("%s.%s", CallerName(), wanted.versionName);
    Fail(operation.Report(created, Format("CreateBranchEx failure (version name: %s)", name), name));
  }
  // Read back from the new version, so the answer and the log show what it holds and not what was
  // asked for.
  const VersionInfo info = operation.Check([&] { return made->GetInfo(); }, "get_VersionInfo failure");

  JSONWriter writer;
  writer.StartObject();
  WriteVersionInfo("versionInfo", info, writer);
  writer.EndObject();
  operation.End(";Version Name:%s;", info.name);
  AnswerDocument(call.response, writer);
}

void HandleREST_DeleteOperation(Call& call) {
  Operation operation(call);
  const VersionParameters parameters = operation.Begin(kDeleteParameters);
  // The & belongs to name alone: name refers into parameters, while sessionId is a text of its
  // own, made for the messages.
  const String &name = parameters.versionName, sessionId = GuidText(parameters.sessionId);

  const ComPtr<IVersion> version =
      operation.Check([&] { return call.server.FindVersion(name); }, "GetVersion failure (version name: %s)", name);
  const ServerSideSession session(version);
  // Must come before the session is used: a version that gives no session is refused here.
  if (!session) Fail(operation.Report(E_NOT_BRANCH_VERSIONED, "Not branch versioning"));
  // Joined before the delete, so a session that cannot be resumed ends the request while the
  // version still exists.
  operation.Check([&] { session.JoinIfLocked(parameters.sessionId); },
                  "ResumeServerSideSessionWithoutLock failure (sessionID: %s, version name: %s)", sessionId, name);
  operation.Check([&] { version->Delete(); }, "Delete version failure (version name: %s)", name);
  operation.End(";Version Name:%s;Session ID:%s", name, sessionId);
  operation.Answer();
}

void HandleREST_VersionInfosOperation(Call& call) {
  Operation operation(call);
  const VersionListParameters filter = operation.Begin(kVersionInfosParameters);
  const ComPtr<IVersion> versions = operation.GetVersions();
  const std::vector<VersionInfo> list =
      operation.Check([&] { return versions->ListVersions(filter); }, "get_VersionsWithFilters failure");

  JSONWriter writer;
  writer.StartObject();
  writer.StartArray(c_versions);
  for (const VersionInfo& version : list) {
    // A version whose access has no known word is logged and passed over, so that it does not cost
    // the caller the rest of the list.
    if (HasKnownAccess(version)) {
      WriteVersionInfo({}, version, writer);
    } else {
      LogError(operation.log.Method(), "The version %s has an unknown access and is not listed.", version.name);
    }
  }
  writer.EndArray();
  writer.EndObject();
  operation.End();
  AnswerDocument(call.response, writer);
}

void HandleREST_AlterOperation(Call& call) {
  VersionOperation operation(call);
  const VersionParameters wanted = operation.Begin(kAlterParameters);
  operation.Open();
  // Comes before the first change, since Alter does not undo what it has done.
  RefuseLockedByOthers(operation);
  Alter(operation, wanted);
  // A rename makes the info that was read on opening out of date; without this step End would log
  // the old name.
  operation.Check([&] { operation.info = operation.version->GetInfo(); }, "get_VersionInfo failure");
  operation.End(";Version Name:%s;", operation.info.name);
  operation.Answer();
}

}  // namespace orvane::versions
