// The locks that sessions hold on versions: two lists of them, and the way to break them.

#include <algorithm>

#include "base/time.h"
#include "versionmanagement/handlers.h"
#include "versionmanagement/parameter_readers.h"
#include "versionmanagement/version_documents.h"

namespace orvane::versions {

// The object has two bases because it is used twice: the table of keys fills it as parameters, and
// ListVersions takes it as a VersionFilter. The owner, name and hidden filters therefore work on
// the versions, while the three members declared here are tested lock by lock in Takes.
struct LockFilter : RequestParameters, VersionFilter {
  String lockOwner;
  int32_t lockType = 0;  // kReadLock, kWriteLock, or both
  bool includeExpired = false;
};

struct PurgeParameters : ChangingParameters {
  String versionName;
};

namespace {

constexpr int64_t kMillisecondsPerHour = 3'600'000;

constexpr ParameterKey<LockFilter> kLockInfosKeys[] = {
    {"versionOwnerFilter", Plain<&LockFilter::owner>, Need::Exact},
    {"versionNameFilter", Plain<&LockFilter::name>, Need::Exact},
    {"lockOwnerFilter", Plain<&LockFilter::lockOwner>, Need::Exact},
    {"lockTypeFilter", Word<&LockFilter::lockType, lockTypes>, Need::Exact},
    {"includeHiddenVersions", Plain<&LockFilter::includeHidden>, Need::Exact},
    {"includeExpiredLocks", Plain<&LockFilter::includeExpired>, Need::Exact},
};

constexpr ParameterKey<PurgeParameters> kPurgeKeys[] = {
    {c_versionName, Plain<&PurgeParameters::versionName>, Need::Required},
};

// A lockType of 0 and an empty lockOwner let every lock pass. A lock runs out at its date plus its
// hours in milliseconds, and at that very moment it still counts as held: one of 2 hours dated
// 1,000,000 lasts through 8,200,000 and is left out from 8,200,001 on, unless includeExpired is
// set.
bool Takes(const LockFilter& filter, const VersionLock& lock, Moment now) {
  return (filter.lockType == 0 || lock.type == filter.lockType) &&
         (filter.lockOwner.empty() || EqualNoCase(lock.owner, filter.lockOwner)) &&
         (filter.includeExpired || now <= lock.date + lock.hours * kMillisecondsPerHour);
}

enum class Form { Short, Long };

// Short has the version's identity, the owner and the type; Long adds the session, the date, the
// duration and canPost. A type other than kReadLock is written as "write".
void WriteLock(const VersionInfo& version, const VersionLock& lock, Form form, JSONWriter& writer) {
  writer.StartObject();
  WriteVersionIdentity(version, writer);
  writer.Write(c_lockOwner, lock.owner);
  if (form == Form::Long) {
    writer.Write(c_sessionId, lock.session);
    writer.Write(c_lockDate, lock.date);
    writer.Write("lockDuration", lock.hours);
  }
  writer.Write("lockType", lock.type == kReadLock ? "read" : "write");
  if (form == Form::Long) writer.Write("canPost", lock.canPost);
  writer.EndObject();
}

// The list of versions leaves out those that the caller may not see, and their locks go with them.
void AnswerLocks(const Operation& operation, const LockFilter& filter, Form form) {
  const ComPtr<IVersion> versions = operation.GetVersions();
  // The filters on versions reach the locks through this list alone. ListLocks takes no filter, so
  // the loop below drops a lock whose version is not found here, which includes a version made
  // between the two calls.
  const std::vector<VersionInfo> list =
      operation.Check([&] { return versions->ListVersions(filter); }, "GetVersions failure");
  const std::vector<VersionLock> locks =
      operation.Check([&] { return query<IBranchSessions>(versions)->ListLocks(); }, "GetAllBranchLocks failure");

  JSONWriter writer;
  writer.StartObject();
  writer.StartArray("locks");
  // One moment serves the whole list, so two locks that run out together are judged alike.
  const Moment now = NowMoment();
  for (const VersionLock& lock : locks) {
    const auto version = std::ranges::find(list, lock.version, &VersionInfo::id);
    if (version != list.end() && Takes(filter, lock, now)) WriteLock(*version, lock, form, writer);
  }
  writer.EndArray();
  writer.EndObject();
  AnswerDocument(operation.call.response, writer);
  operation.End();
}

}  // namespace

constinit const ParameterTable<LockFilter> kLockInfosParameters = TableOf<kLockInfosKeys>;
constinit const ParameterTable<PurgeParameters> kPurgeLockParameters = TableOf<kPurgeKeys>;

void HandleREST_LocksResource(Call& call) {
  const Operation operation(call);
  operation.Begin();
  // The default filter takes both types and every owner, but not the locks that have run out.
  AnswerLocks(operation, {}, Form::Short);
}

void HandleREST_LockInfosOperation(Call& call) {
  Operation operation(call);
  const LockFilter filter = operation.Begin(kLockInfosParameters);
  AnswerLocks(operation, filter, Form::Long);
}

void HandleREST_PurgeLockOperation(Call& call) {
  Operation operation(call);
  const String name = operation.Begin(kPurgeLockParameters).versionName;
  const ComPtr<IVersion> versions = operation.GetVersions();
  ComPtr<IVersion> version;
  // Guarded holds the failure back so that an unknown name can get its own message before Check
  // reports it.
  const HRESULT found = Guarded([&] { version = versions->FindVersion(name); });
  operation.Check(
      found,
      found == E_NO_SUCH_VERSION ? "Version not found (version name: %s)" : "FindBranchInfo failure (version name: %s)",
      name);
  const VersionInfo info =
      operation.Check([&] { return version->GetInfo(); }, "FindBranchInfo failure (version name: %s)", name);
  // The name only serves to find the version. The locks are broken by its id, with no session or
  // owner given to narrow them.
  operation.Check([&] { query<IBranchSessions>(versions)->PurgeLocks(info.id); },
                  "DeleteBranchLocks failure (branch id: %d, version name: %s)", info.id, name);
  operation.End(";Version Name:%s;", name);
  operation.Answer();
}

}  // namespace orvane::versions
