#pragma once

#include "json/writer.h"
#include "request/sessions.h"

// What clients are told of a version. Moments are milliseconds since 1970.
namespace orvane::versions {

// "versionName" and "versionGuid", into the open object.
void WriteVersionIdentity(const VersionInfo& version, JSONWriter& writer);

// False for a record whose access is none that we know; nothing of it can be written.
bool HasKnownAccess(const VersionInfo& version);

// The short form, for lists.
void WriteVersionInfo(const JSONName& name, const VersionInfo& version, JSONWriter& writer);

// The long form, with its locks and conflicts.
void VersionResponse(IVersion* version, const VersionInfo& info, const ServerSideSession& session, JSONWriter& writer);

}  // namespace orvane::versions
