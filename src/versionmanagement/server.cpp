// The version management server: its routes, who may call them, and the class that a host creates. It keeps nothing
// between requests; versions, sessions and locks live in the geodatabase.

#include "base/caller.h"
#include "module/com_object.h"
#include "module/object_map.h"
#include "request/jobs.h"
#include "sibling/rights.h"
#include "sibling/server_interfaces.h"
#include "versionmanagement/handlers.h"

namespace orvane::versions {
namespace {

// Path, operation, handler, who may call it; then parameters and formats, which only describe.
constexpr Route<SiblingServer> kRoutes[] = {
    {"", "", HandleREST_RootResource, kEverybody},
    {"jobs", "", Unsupported<kNoJobs>, kEverybody},
    {"jobs/*", "", HandleREST_JobResource, kEverybody},
    {"versions", "", HandleREST_VersionsResource, kEverybody},
    {"versions/*", "", HandleREST_VersionResource, kEverybody},
    {"locks", "", HandleREST_LocksResource, kEverybody},
    {"diagnostics", "", HandleREST_DiagnosticsResource, kEverybody},

    {"", "create", HandleREST_CreateOperation, Editors("create"), "versionName,description,accessPermission,moment",
     "json"},
    {"", "delete", HandleREST_DeleteOperation, Editors("delete"), "versionName,sessionId", "json"},
    {"", "versionInfos", HandleREST_VersionInfosOperation, Readers("versionInfos"),
     "nameFilter,ownerFilter,includeHidden", "json"},
    {"", "lockInfos", HandleREST_LockInfosOperation, Editors("lockInfos"),
     "versionNameFilter,versionOwnerFilter,lockOwnerFilter,lockTypeFilter,includeHiddenVersions,includeExpiredLocks",
     "json"},
    {"", "purgeLock", HandleREST_PurgeLockOperation, Editors("purgeLock"), "versionName", "json"},

    {"versions/*", "startEditing", HandleREST_StartEditingOperation, Editors("startEditing"), "sessionId", "json"},
    {"versions/*", "stopEditing", HandleREST_StopEditingOperation, Editors("stopEditing"), "sessionId,saveEdits",
     "json"},
    {"versions/*", "startReading", HandleREST_StartReadingOperation, Readers("startReading"), "sessionId", "json"},
    {"versions/*", "stopReading", HandleREST_StopReadingOperation, Readers("stopReading"), "sessionId", "json"},
    {"versions/*", "deleteForwardEdits", HandleREST_DeleteForwardEditsOperation, Editors("deleteForwardEdits"),
     "sessionId,moment", "json"},
    {"versions/*", "alter", HandleREST_AlterOperation, Editors("alter"),
     "ownerName,versionName,description,accessPermission", "json"},
    {"versions/*", "differences", HandleREST_DifferencesOperation, Editors("differences"),
     "sessionId,fromMoment,moment,resultType,layers,async,outSR", "json"},
    {"versions/*", "reconcile", HandleREST_ReconcileOperation, Editors("reconcile"),
     "sessionId,abortIfConflicts,conflictDetection,withPost,async", "json"},
    {"versions/*", "conflicts", HandleREST_ConflictsOperation, Editors("conflicts"), "sessionId,outSR", "json"},
    {"versions/*", "inspectConflicts", HandleREST_InspectConflictsOperation, Editors("inspectConflicts"),
     "sessionId,setInspected,inspectAll,conflicts", "json"},
    {"versions/*", "post", HandleREST_PostOperation, Editors("post"), "sessionId,rows,async", "json"},
    {"versions/*", "restoreRows", HandleREST_RestoreRowsOperation, Editors("restoreRows"), "sessionId,rows", "json"},
    {"versions/*", "partialPost", HandleREST_PartialPostOperation, Editors("post"),
     "sessionId,rows,conflictDetection,async", "json"},

    {"diagnostics", "verify", HandleREST_DiagnosticsVerifyOperation, Editors("diagnostics"),
     "gdbVersion,sessionId,moment,extent,objects,types", "json"},
};

// They touch no rows, so the privilege to manage versions is enough.
constexpr std::string_view kManagingWords[] = {"create", "delete", "alter", "lockInfos", "diagnostics"};

HRESULT CheckCapabilities(Call& call) {
  const CallRule& rule = call.route.rule;
  const HRESULT judged = CheckCallRule(rule, call.server.Capabilities());
  const bool manages = CurrentCaller().mayManageVersions && std::ranges::count(kManagingWords, rule.word) > 0;
  if (Succeeded(judged) || (judged == E_OPERATION_NOT_PERMITTED && manages)) return S_OK;
  const Operation operation(call);
  return operation.Report(operation.log.Failure(judged, "CheckCapabilities failure"), "CheckCapabilities failure");
}

constexpr ClassIdentity kVersionManagementServerClass = {"63F46902-C61E-4522-A30C-46A6CA91A9F5"_guid,
                                                         "VersionManagementServer", nullptr,
                                                         "kelvoVedrix.VersionManagementServer"};

class VersionManagementServer final : public ComObject<SiblingServer, IVersionManagementServer> {
 public:
  VersionManagementServer()
      : ComObject(kVersionManagementServerClass.name, "Reconcile",
                  RestDispatcher(static_cast<SiblingServer&>(*this), kRoutes, CheckCapabilities)) {}

  const ClassIdentity& Identity() const noexcept override { return kVersionManagementServerClass; }

  HRESULT Connect(IUnknown* mapServer) noexcept override {
    return Guarded([&] { return ConnectTo(query<IMapServer>(mapServer)); });
  }
};

constexpr ObjectMapEntry kClasses[] = {EntryOf<VersionManagementServer>(kVersionManagementServerClass)};
const ObjectMapRegistration kRegistration(kClasses);

}  // namespace
}  // namespace orvane::versions
