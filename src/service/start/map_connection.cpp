/*
 * Takes a service from its map server to a state in which it can answer, or fails the start with a
 * message. ConnectToMap runs the steps in a fixed order over the shared GraphicOrvane: the time
 * zones are chosen first because layers are built with them, then layers and tables are
 * registered, and what follows reads the filled registry and the facts about the data. Failures
 * that the start must explain go through FailStart, which attaches the message as error
 * information. Response caching comes last and is the one step here whose failure is tolerated.
 */
#include "service/start/map_connection.h"

#include "base/time.h"
#include "geodatabase/templates.h"
#include "host/environment.h"
#include "module/com_object.h"
#include "module/log.h"
#include "module/results.h"
#include "request/work_folder.h"
#include "service/response_caching.h"
#include "service/setting_text.h"
#include "service/start/steps.h"

namespace orvane {
namespace {

constexpr char kConnect2[] = "GraphicOrvane::Connect2";

String WithSeparator(String folder) {
  if (!folder.ends_with('/')) folder += '/';
  return folder;
}

void ReadMapFacts(ServiceMap& map) {
  map.map = map.server->GetMap();
  map.name = map.map->Info().name;
  LogDetail(kConnect2, Msg::DefaultMapName, map.name);
  LogTrace(kConnect2, "Optimized map (msd) is used to publish the Service.");
  const auto [folder, url] = map.server->GetOutput();
  map.outputDirectory = WithSeparator(folder);
  map.virtualOutputDirectory = WithSeparator(url);
  // Tests the folder as the server gave it: WithSeparator makes "/" of an empty one, and the
  // cleaning would then run on the root of the file system.
  if (!folder.empty()) RemoveAbandonedWorkFolders(folder);
  map.isIndoorsService = map.map->Definition().indoors;
  LogDetail(kConnect2, "isIndoorsService = %s.", BoolText(map.isIndoorsService));
}

// That of the service's own settings comes before that of the map service's. It counts where the map names none.
void ChooseDateFieldsZone(GraphicOrvane& service, IPropertySet* mapProperties) {
  ServiceTimeZones& time = service.time;
  // With a zone from the service's settings, the properties of the map service are not read at
  // all. Otherwise UTC is put in first, so that ReadTimeFields starts from a valid reference.
  if (!time.hasDateFieldsTimeZone) {
    ThrowIfFailed(CreateTimeReference("UTC", time.dateFieldsTimeReference.Out()));
    ReadTimeFields(service, mapProperties);
  }
  time.datesInUnknownTimeZone = service.map.server->DatesInUnknownTimeZone();
  // An unknown zone overrides whatever was chosen above. The reference is then null, also for the
  // server below, and the flag is cleared so that ChooseEditorTrackingZone does not rely on a
  // zone.
  if (time.datesInUnknownTimeZone) {
    time.dateFieldsTimeReference.Reset();
    time.hasDateFieldsTimeZone = false;
  }
  service.map.server->PutZoneOfService(time.dateFieldsTimeReference);
}

struct TrackingCounts {
  int32_t utc = 0, database = 0;
};

// Data that cannot be opened is reported by the passes over layers and tables.
void CountTracking(std::span<IMapLayer* const> mapLayers, TrackingCounts* counts) {
  for (IMapLayer* mapLayer : mapLayers) {
    const ComPtr<ITable> table = mapLayer->TryTable();
    if (!table) continue;
    const TableInfoPtr info = table->Info();
    const Tracking& tracking = info->tracking;
    // Tracking counts only if it is enabled and names a field for the moment of creation or of
    // editing. One such field is enough.
    if (!tracking.enabled || (tracking.created.empty() && tracking.edited.empty())) continue;
    ++(tracking.utc ? counts->utc : counts->database);
  }
}

void ChooseEditorTrackingZone(GraphicOrvane& service) {
  TrackingCounts counts;
  CountTracking(service.map.map->Layers(), &counts);
  CountTracking(service.map.map->Tables(), &counts);
  // One reference serves the whole service, so the two kinds cannot be mixed: two layers that
  // track in UTC and one table in database time already stop the start.
  if (counts.utc > 0 && counts.database > 0) {
    LogMessage(kLogFailure, kConnect2, LogCode::EditorTrackingMixed, Msg::TrackingZoneCounts, counts.utc,
               counts.database);
    FailStart(E_TRACKING_ZONES_MIXED, Msg::TrackingZonesMixed);
  }

  ServiceTimeZones& time = service.time;
  ThrowIfFailed(CreateTimeReference("UTC", time.editorTrackingTimeReference.Out()));
  // UTC stands unless some dataset tracks in database time. That case needs a known zone for the
  // date fields, and without one the start fails, except for packaging.
  time.useDateFieldTimeReferenceForEditorTracking = counts.database > 0;
  if (counts.database == 0) return;
  if (!time.hasDateFieldsTimeZone && !service.settings.isUsedForPackaging) {
    LogMessage(kLogFailure, kConnect2, LogCode::EditorTrackingWithoutTimeZone, Msg::DateFieldsZoneMissing);
    FailStart(E_DATE_FIELDS_ZONE_MISSING, Msg::DateFieldsZoneMissing);
  }
  // The reference is null when the dates are in an unknown zone. Packaging gets this far even
  // then, and the tracking reference stays UTC, so that AddLayerOrTable has one to ask.
  if (time.dateFieldsTimeReference) time.editorTrackingTimeReference = time.dateFieldsTimeReference;
  LogMessage(kLogSummary, kConnect2, LogCode::EditorTrackingUsesDateFields, Msg::TrackingUsesDateFieldsZone);
}

// What is left for datasets that track editors without naming a date field.
void CheckEditorTrackingZones(const GraphicOrvane& service) {
  // Relies on the facts in service.data, so it must run after the layers and tables are
  // registered. Database time passes only if no dataset records in UTC and
  // ChooseEditorTrackingZone has already settled on the zone of the date fields.
  if (!service.data.editorTrackingInDatabaseTime) return;
  if (service.data.editorTrackingInUtc) {
    LogError(kConnect2,
             "Initialization failed; Map has datasets that record Editor Tracking time stamps in UTC and database time "
             "zones.");
    FailStart(E_TRACKING_ZONES_DIFFER, Msg::TrackingZonesDiffer);
  }
  if (service.time.useDateFieldTimeReferenceForEditorTracking) return;
  LogError(kConnect2, Msg::MapTimeZoneMissing);
  FailStart(E_MAP_TIME_ZONE_MISSING, Msg::MapTimeZoneMissing);
}

// Tools that only describe a map put up with data from several workspaces.
WorkspaceCheck ChooseWorkspaceCheck(IPropertySet* mapProperties) {
  const bool isGenerator = Says(SettingText(mapProperties, "CallingContext"), "SDGenerator");
  // The calling context counts only outside a server; the publishing tools are accepted wherever
  // they run.
  const bool isTool = (isGenerator && !ServerLogger::IsRunningInServer()) || IsInPublishingTools();
  return isTool ? WorkspaceCheck::Tolerant : WorkspaceCheck::Strict;
}

void RegisterLayersAndTables(GraphicOrvane& service, WorkspaceCheck check) {
  // The catch only adds a line to the log; the failure goes on to the caller and ends the start.
  try {
    InitializeLayers(service, check);
  } catch (const HResultError&) {
    LogMessage(kLogDegraded, kConnect2, LogCode::LayersNotInitialized, Msg::LayersNotInitialized);
    throw;
  }
  LogDetail(kConnect2, Msg::LayersInitialized, service.layers.GetGraphicFeatureLayers().size());
  InitializeStandAloneTables(service, check);
  LogDetail(kConnect2, Msg::TablesInitialized, service.layers.GetTables().size());
  DoControllerLayerSpecificInitializations(service, check);
  // Asked only after the step for controller layers, since that one can still add and remove
  // layers.
  if (!service.layers.GetDataObjectTables().empty()) return;
  LogError(kConnect2, "Initialization failed.");
  FailStart(E_NOTHING_INITIALIZED, Msg::NothingInitialized);
}

// Needs the workspace in service.data, and so must follow the registration of the layers.
void CheckSharedTemplates(const GraphicOrvane& service) {
  if (!service.settings.sharedTemplateEditingEnabled || WorkspaceSupportsEditingTemplates(service.data.workspace))
    return;
  LogError(kConnect2, Msg::SharedTemplatesNotSupported);
  FailStart(E_ABORT, Msg::SharedTemplatesNotSupported);
}

// The order of the tests matters: a map with versioned and non-versioned data is called mixed,
// whether its versions are branch or traditional. Only when all data is versioned does the kind of
// versioning decide.
const char* DescribeVersioning(const DataFacts& data) {
  if (!data.hasVersionedData) return "The data is not versioned.";
  if (data.hasNonVersionedData) return "Map has both versioned and non-versioned data.";
  if (!data.hasBranchVersionedData) return "The data is traditional versioned.";
  return data.hasTraditionalVersionedData ? "The map has traditional versioned and branch versioned data."
                                          : "The data is branch versioned.";
}

void LogSyncFlags(const ServiceFacts& info) {
  const String models = Format("true, supportsPerLayerSync = %s., supportsPerReplicaSync = %s.",
                               BoolText(info.supportsPerLayerSync), BoolText(info.supportsPerReplicaSync));
  LogTrace(kConnect2, "dataInGdb = %s, mapDataSupportsDisconnectedEditing = %s, mapDataSupportsSync = %s",
           BoolText(info.dataInGdb), BoolText(info.supportsDisconnectedEditing),
           info.mapDataSupportsSync ? models : "false.");
}

}  // namespace

bool IsInPublishingTools() { return Says(SettingText(GetServerEnvironment(), "inPublishingTools"), "true"); }

void FailStart(HRESULT failure, Msg message) {
  // Taken by its position in the list of interfaces: a change of that order would put another id
  // into the error information.
  constexpr Guid kObjectConstructId = IServerObjectExtension::kIids[1];
  Fail(SetComErrorInfo(kGraphicOrvaneClass, failure, MessageFormat(message), kObjectConstructId));
}

// ScrutinizeRelations must precede DescribeService, which copies the relationships it has entered.
// The tracking zones are checked once more after the passes, because ChooseEditorTrackingZone
// counts only datasets that name a tracking date field.
void ConnectToMap(GraphicOrvane& service, IPropertySet* mapProperties) {
  ReadMapFacts(service.map);
  ChooseDateFieldsZone(service, mapProperties);
  ChooseEditorTrackingZone(service);
  RegisterLayersAndTables(service, ChooseWorkspaceCheck(mapProperties));
  CheckSharedTemplates(service);
  ScrutinizeRelations(service);
  LogTrace(kConnect2, "Scrutinized Relationships.");
  CollectTableNames(service);
  LogTrace(kConnect2, "Populate Feature Class And Attachment Table Name Hash.");
  LogTrace(kConnect2, DescribeVersioning(service.data));
  InitializeSyncAndDataFlags(service);
  LogSyncFlags(service.info);
  CheckEditorTrackingZones(service);
  DescribeService(service);
  if (!service.settings.enableQueryResponseCaching) return;
  // The service works without this cache, so a failure is logged and the start still succeeds.
  try {
    InitObjectStoreForResponseCaching(service);
  } catch (const HResultError&) {
    LogMessage(kLogNotable, kConnect2, LogCode::Detail, Msg::ResponseCacheNotEnabled);
  }
}

}  // namespace orvane
