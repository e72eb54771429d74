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

// Path, operation, handler, who may call it, the table of its parameters; then its formats, which only describe.
constexpr Route<SiblingServer> kRoutes[] = {
    {"", "", HandleREST_RootResource, kEverybody},
    {"jobs", "", Unsupported<kNoJobs>, kEverybody},
    {"jobs/*", "", HandleREST_JobResource, kEverybody},
    {"versions", "", HandleREST_VersionsResource, kEverybody},
    {"versions/*", "", HandleREST_VersionResource, kEverybody},
    {"locks", "", HandleREST_LocksResource, kEverybody},
    {"diagnostics", "", HandleREST_DiagnosticsResource, kEverybody},

    {"", "create", HandleREST_CreateOperation, Editors("create"), kCreateParameters, "json"},
    {"", "delete", HandleREST_DeleteOperation, Editors("delete"), kDeleteParameters, "json"},
    {"", "versionInfos", HandleREST_VersionInfosOperation, Readers("versionInfos"), kVersionInfosParameters, "json"},
    {"", "lockInfos", HandleREST_LockInfosOperation, Editors("lockInfos"), kLockInfosParameters, "json"},
    {"", "purgeLock", HandleREST_PurgeLockOperation, Editors("purgeLock"), kPurgeLockParameters, "json"},

    {"versions/*", "startEditing", HandleREST_StartEditingOperation, Editors("startEditing"), kSessionParameters,
     "json"},
    {"versions/*", "stopEditing", HandleREST_StopEditingOperation, Editors("stopEditing"), kStopEditingParameters,
     "json"},
    {"versions/*", "startReading", HandleREST_StartReadingOperation, Holders("startReading"), kSessionParameters,
     "json"},
    {"versions/*", "stopReading", HandleREST_StopReadingOperation, Holders("stopReading"), kSessionParameters, "json"},
    {"versions/*", "deleteForwardEdits", HandleREST_DeleteForwardEditsOperation, Editors("deleteForwardEdits"),
     kDeleteForwardEditsParameters, "json"},
    {"versions/*", "alter", HandleREST_AlterOperation, Editors("alter"), kAlterParameters, "json"},
    {"versions/*", "differences", HandleREST_DifferencesOperation, Editors("differences"), kDifferencesParameters,
     "json"},
    {"versions/*", "reconcile", HandleREST_ReconcileOperation, Editors("reconcile"), kReconcileParameters, "json"},
    {"versions/*", "conflicts", HandleREST_ConflictsOperation, Editors("conflicts"), kConflictsParameters, "json"},
    {"versions/*", "inspectConflicts", HandleREST_InspectConflictsOperation, Editors("inspectConflicts"),
     kInspectConflictsParameters, "json"},
    {"versions/*", "post", HandleREST_PostOperation, Editors("post"), kPostParameters, "json"},
    {"versions/*", "restoreRows", HandleREST_RestoreRowsOperation, Editors("restoreRows"), kRestoreRowsParameters,
     "json"},
    {"versions/*", "partialPost", HandleREST_PartialPostOperation, Editors("post"), kPartialPostParameters, "json"},

    {"diagnostics", "verify", HandleREST_DiagnosticsVerifyOperation, Editors("diagnostics"), kVerifyParameters, "json"},
};

// They touch no rows, so the privilege to manage versions is enough.
constexpr std::string_view kManagingWords[] = {"create", "delete", "alter", "lockInfos", "diagnostics"};

// Judges a call by its route's rule and the server's capabilities, and returns quietly if it may
// go on. A caller who may manage versions is let through despite E_OPERATION_NOT_PERMITTED, but
// just for the words in kManagingWords. Such a caller can "create" without the editing capability,
// but cannot "reconcile".
void CheckCapabilities(Call& call) {
  const CallRule& rule = call.route.rule;
  const HRESULT judged = CheckCallRule(rule, call.server.Capabilities());
  // The comparison is with the word of the rule, not with the operation in the path. The verify
  // operation matches through "diagnostics", and partialPost is judged as "post". A new route with
  // a new word gets no exception until that word is added to the list.
  const bool manages = CurrentCaller().mayManageVersions && std::ranges::count(kManagingWords, rule.word) > 0;
  // The exception covers this one code. Any other failure from CheckCallRule stops a version
  // manager as well.
  if (Succeeded(judged) || (judged == E_OPERATION_NOT_PERMITTED && manages)) return;
  // The operation is created on the failing path alone, where its log and its report are needed.
  // The code that Report returns is the one the call fails with.
  const Operation operation(call);
  Fail(operation.Report(operation.log.Failure(judged, "CheckCapabilities failure"), "CheckCapabilities failure"));
}

// The constructor, Identity and the object map entry all take the class's identity from this
// constant, so the three cannot disagree.
constexpr ClassIdentity kVersionManagementServerClass = {"63F46902-C61E-4522-A30C-46A6CA91A9F5"_guid,
                                                         "VersionManagementServer", nullptr,
                                                         "kelvoVedrix.VersionManagementServer"};

// Adds to the shared server base what is particular to this service: its identity, its routes with
// their capability check, and the way it is connected to a map server.
class VersionManagementServer final : public ComObject<SiblingServer, IVersionManagementServer, IRESTCallback> {
 public:
  // The dispatcher receives a reference to this object while the base is still being constructed.
  // Its constructor must therefore not call through that reference.
  VersionManagementServer()
      : ComObject(kVersionManagementServerClass.name, "Reconcile",
                  RestDispatcher(static_cast<SiblingServer&>(*this), kRoutes, CheckCapabilities)) {}

  const ClassIdentity& Identity() const noexcept override { return kVersionManagementServerClass; }

  // Being noexcept, this method would end the process if an exception escaped. Guarded turns a
  // failure of the query or of ConnectTo into the HRESULT that a COM caller expects.
  HRESULT Connect(IUnknown* mapServer) noexcept override {
    return Guarded([&] { ConnectTo(query<IMapServer>(mapServer)); });
  }
};

constexpr ObjectMapEntry kClasses[] = {EntryOf<VersionManagementServer>(kVersionManagementServerClass)};
// Nothing else mentions this object, because its constructor does the work when the module's
// static objects are initialised. It looks unused, but without it kClasses would not be
// registered.
const ObjectMapRegistration kRegistration(kClasses);

}  // namespace
}  // namespace orvane::versions
