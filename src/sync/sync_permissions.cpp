/*
 * Works out what the caller of a sync request may do, and words the refusals. GetSyncPermissions
 * combines what the service offers with what the current caller holds, while HowDataGetsReady
 * looks at the data itself and explains what it still lacks. The remaining functions answer small
 * questions from the request scope and the service.
 */
#include "sync/sync_permissions.h"

#include "base/caller.h"
#include "host/environment.h"
#include "module/service_capabilities.h"
#include "service/graphic_orvane.h"

namespace orvane {

SyncPermissions GetSyncPermissions(const ServiceCall& call) {
  const ServiceCapabilities offered(call.request.capabilities);
  SyncPermissions permissions{.canExtract = offered.extract, .canSync = offered.sync && offered.canQuery};
  if (!permissions.canSync) return permissions;

  const Caller& caller = CurrentCaller();
  // A caller without privileges to look at is not restricted here; a right to edit indoors counts
  // only where the map is an indoors service.
  const bool mayEdit =
      !caller.hasPrivileges || caller.mayEdit || (caller.mayEditIndoors && call.server.map.isIndoorsService);
  permissions.isEditable = offered.canCreate || offered.canUpdate || offered.canDelete;
  permissions.canUpload = caller.isOwner || (permissions.isEditable && mayEdit);
  return permissions;
}

std::vector<String> HowDataGetsReady(const GraphicOrvane& service) {
  std::vector<String> without;
  const auto& tables = service.layers.GetDataObjectTables();
  for (const auto& [id, layer] : tables) {
    if (layer->source.table->Info()->registration == Registration::NotVersioned) without.push_back(layer->name);
  }
  // Names are listed where some tables lack history but not all: 2 of 5 are named, while 5 of 5 go
  // on to the checks below.
  if (!without.empty() && without.size() < tables.size()) {
    return {
        Format("There are no replicas while these have no history: %s. 'orvane prepare' gives it to them by a plan.",
               Join(without, ", "))};
  }
  if (service.info.mapDataSupportsSync) return {};
  return {
      "Every layer and table needs global ids and the same kind of history: 'orvane prepare' gives them these by a "
      "plan with \"history\". None may be a view. An extract (syncModel=none) needs neither."};
}

bool IsScalableCaller() {
  const RequestScope* scope = RequestScope::Current();
  return scope && Property<String>(scope->Properties(), "callerTypeInProc") == "JavaRVK";
}

void CheckServiceTimeReference(const ServerAndRestLogReporter& reporter, const GraphicOrvane& service,
                               bool timeReferenceUnknownClient) {
  if (timeReferenceUnknownClient || !service.time.datesInUnknownTimeZone) return;
  Fail(reporter.RefuseWithStatus(400, Msg::DatabaseTimeExpected, "timeReferenceUnknownClient", "false", "true"));
}

String FeatureServiceUrl() { return ServiceUrl("Orvane"); }

}  // namespace orvane
