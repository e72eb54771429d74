/*
 * Writes what clients are told of a version, in a short form for lists and a long form for a
 * single version. Both are built from the same helpers, so their common members keep the same
 * names and the same treatment of unset dates. The long form adds what the session knows about
 * conflicts and what the version's locks show. Callers of the short form should test
 * HasKnownAccess first, while the long form tests it itself.
 */
#include "versionmanagement/version_documents.h"

#include <algorithm>

#include "base/text.h"
#include "json/vocabulary.h"

namespace orvane::versions {
namespace {

// Clients expect the member; the date of each lock is in lockInfos.
constexpr int32_t kNoLockDate = -1;

// A moment of 0 means that the event has not happened. It is written as null so that clients do
// not show it as 1 January 1970.
void WriteMomentOrNull(const char* key, Moment moment, JSONWriter& writer) {
  moment == 0 ? writer.Write(key, nullptr) : writer.Write(key, moment);
}

void WriteHead(const VersionInfo& version, JSONWriter& writer) {
  WriteVersionIdentity(version, writer);
  writer.Write("versionId", version.id);
  writer.Write(c_description, version.description);
  writer.Write(c_creationDate, version.created);
  writer.Write("modifiedDate", version.modified);
  WriteMomentOrNull("reconcileDate", version.reconciled, writer);
}

void WriteAncestors(const VersionInfo& version, JSONWriter& writer) {
  WriteMomentOrNull("previousAncestorDate", version.previousAncestor, writer);
  WriteMomentOrNull("commonAncestorDate", version.ancestor, writer);
}

}  // namespace

void WriteVersionIdentity(const VersionInfo& version, JSONWriter& writer) {
  writer.Write(c_versionName, version.name);
  writer.Write("versionGuid", GuidText(version.guid));
}

// An access without an entry in versionAccesses yields an empty text, which is how an unknown one
// is recognised.
bool HasKnownAccess(const VersionInfo& version) { return !TextOf(versionAccesses, version.access).empty(); }

void WriteVersionInfo(const JSONName& name, const VersionInfo& version, JSONWriter& writer) {
  writer.StartObject(name);
  WriteHead(version, writer);
  WriteMomentOrNull(c_evaluationDate, version.evaluated, writer);
  WriteAncestors(version, writer);
  writer.Write(c_access, TextOf(versionAccesses, version.access));
  writer.EndObject();
}

void VersionResponse(IVersion* version, const VersionInfo& info, const ServerSideSession& session, JSONWriter& writer) {
  // Tested before anything is written, so a failure leaves the writer as it was.
  if (!HasKnownAccess(info)) Fail(E_UNEXPECTED, Format("The version %s has an unknown access.", info.name));
  const SessionState state = session->GetState();
  const std::vector<VersionLock> locks = version->GetLocks();
  const auto readers = std::ranges::count(locks, kReadLock, &VersionLock::type);

  writer.StartObject();
  WriteHead(info, writer);
  WriteAncestors(info, writer);
  // DEFAULT is given 0 here, so its evaluation date is written as null whatever its record holds.
  WriteMomentOrNull(c_evaluationDate, info.isDefault ? 0 : info.evaluated, writer);
  // Any lock that is not a read lock counts as editing. With three locks of which two are read
  // locks, 2 < 3 makes this true and isBeingRead is true too; without locks both are false.
  writer.Write("isBeingEdited", readers < std::ssize(locks));
  writer.Write("isBeingRead", readers > 0);
  writer.Write(c_hasConflicts, state.hasConflicts);
  writer.Write("hasUninspectedConflicts", state.hasUninspected);
  writer.Write("isLocked", !locks.empty());
  // With several locks, the owner of the last one in the list is named; without locks the owner is
  // an empty string.
  writer.Write(c_lockOwner, locks.empty() ? String() : locks.back().owner);
  writer.Write(c_lockDate, kNoLockDate);
  writer.Write(c_access, TextOf(versionAccesses, info.access));
  writer.EndObject();
}

}  // namespace orvane::versions
