#pragma once

#include <map>
#include <memory>
#include <optional>
#include <span>
#include <vector>

#include "base/text.h"
#include "geodatabase/known_structure.h"
#include "geodatabase/table.h"
#include "host/server_object.h"
#include "host/webhooks.h"
#include "layer/orvane_info.h"
#include "map/map_server.h"
#include "module/connection_points.h"
#include "service/registry.h"
#include "service/service_call.h"
#include "service/settings.h"

// The feature service object and all that it knows of its map.
namespace orvane {

inline constexpr char kDefaultCapabilities[] = "Query,Create,Update,Delete";

// The map that is published.
struct ServiceMap {
  // Without a reference, since the host ends it after the service. Null before the start and after Shutdown.
  IMapServer* server = nullptr;
  ComPtr<IMap> map;
  String name;
  // Both end in "/". While a request runs the second is a whole URL.
  String outputDirectory, virtualOutputDirectory;
  bool isIndoorsService = false;
};

enum class WorkspaceKind : int32_t {
  // A GeoPackage with our catalogue, which keeps versions and history.
  Multiuser = 0,
  // A file of another program that may be written.
  Transactional = 1,
  // A geodatabase folder: served read-only, whatever the capabilities.
  FileGeodatabase = 2,
  Other = 3,
};

// What is known of the data, all of which lies in one workspace. The flags say that some layer or table is so.
struct DataFacts {
  // In the published state, with the name of its version; the name is empty for a file without versions.
  ComPtr<IWorkspace> workspace;
  String versionName;
  WorkspaceKind workspaceKind = WorkspaceKind::Other;
  Moment connectedAt = 0;

  // These are only recorded for a Multiuser workspace.
  bool hasNonVersionedData = false, hasVersionedData = false;
  bool hasBranchVersionedData = false, hasTraditionalVersionedData = false;
  bool hasArchivedData = false, hasNonVersionedArchivedData = false, hasChangeTrackedData = false;

  bool editorTrackingInUtc = false, editorTrackingInDatabaseTime = false;

  // Layer id by dataset name in lower case; empty when two layers show one dataset.
  std::map<String, int32_t> featureClassLayerIds;
  bool multipleLayersPerFeatureClass = false;
};

struct ServiceTimeZones {
  // UTC unless the configuration or the map names a zone; null when the dates are in an unknown zone.
  ComPtr<ITimeReference> dateFieldsTimeReference;
  bool hasDateFieldsTimeZone = false, datesInUnknownTimeZone = false;
  // UTC, or the zone of date fields where editors are tracked in database time.
  ComPtr<ITimeReference> editorTrackingTimeReference;
  bool useDateFieldTimeReferenceForEditorTracking = false;
};

// For callers that start the service inside their own process, in place of the host's Init and Construct.
struct IGraphicOrvaneInit : IUnknown {
  static constexpr Guid kIids[] = {"6790D29A-7EC2-4F84-BCCF-2B86E92491DA"_guid,
                                   "042E0499-8E8F-4C08-9976-73A2BED922B8"_guid};
  // With the settings as they stand. The caller keeps the map service alive; `mapProperties` may be null.
  virtual HRESULT Connect(IMapServer* mapServer, IPropertySet* mapProperties = nullptr) noexcept = 0;
  // Reads the settings, then connects.
  virtual HRESULT InitInProc(IMapServer* mapServer, IPropertySet* mapProperties, IPropertySet* serviceProperties,
                             bool inProcess) noexcept = 0;
  virtual HRESULT InitWebhooks() noexcept = 0;
  virtual ServiceSettings& Settings() noexcept = 0;
};

class TableEvents;

// The state of one feature service on one thread, and its life cycle. Operations are free functions that are handed
// this object; the class that a host creates stands on top of it in faces/.
//
// It has a connection point for ITableEvents: from the next Activate on, a sink hears of each row that is written to a
// layer, a table or their attachments.
class GraphicOrvane : public Object<ServerObjectBase, IServerObjectExtension, IObjectActivate, IGraphicOrvaneInit,
                                    ITableEvents, ConnectionPointContainer> {
 public:
  // The routes must outlive it.
  explicit GraphicOrvane(std::span<const Route<GraphicOrvane>> routes = {}, RouteHandler<GraphicOrvane> gate = nullptr);
  ~GraphicOrvane() override;

  // Plain state; the class in faces/ makes layers that callers outside the library can hold too.
  virtual ComPtr<GraphicFeatureLayer> MakeLayer(OrvaneLayerType type) { return Make<GraphicFeatureLayer>(type); }

  ServiceSettings settings;
  ServiceMap map;
  DataFacts data;
  ServiceTimeZones time;
  OrvaneLayers layers;
  RelationshipRegistry relationships;
  // What the root resource tells.
  ServiceFacts info;
  std::map<String, double, NoCaseLess> costUnitsPerRequest;
  // Every row that is written adds its bit here. Whoever saves an edit sends them; whoever undoes one calls Clear.
  WebhooksHelper webhooks;

  // Started by InitInProc for a caller in the same process, or for a job.
  bool inProcess = false;
  // False while a SOAP message is dispatched, which then does the timing and reporting of the COM methods.
  bool directComCall = true;

  HRESULT Init(IServerObjectHelper* helper) noexcept override;
  HRESULT Construct(IPropertySet* properties) noexcept override;
  HRESULT Shutdown() noexcept override;
  // E_FAIL, which has the host build the service anew, when its connections are down or another program has changed
  // the structure of its database.
  HRESULT Activate() noexcept override;
  HRESULT Deactivate() noexcept override;

  HRESULT Connect(IMapServer* mapServer, IPropertySet* mapProperties = nullptr) noexcept override;
  HRESULT InitInProc(IMapServer* mapServer, IPropertySet* mapProperties, IPropertySet* serviceProperties,
                     bool asInProcess) noexcept override;
  HRESULT InitWebhooks() noexcept override;
  ServiceSettings& Settings() noexcept override { return settings; }

  // For callers who write rows on a connection of their own. Rows of other tables are passed over.
  HRESULT OnCreate(IRow* row) noexcept override;
  HRESULT OnDelete(IRow* row) noexcept override;
  HRESULT OnChange(IRow* row) noexcept override;

 private:
  void CheckConnections();
  void CheckStructure();
  void ReadSettingsAndConnect(IMapServer* mapServer, IPropertySet* mapProperties, IPropertySet* properties,
                              std::string_view method);
  void Disconnect() noexcept;

  ComPtr<IServerObjectHelper> m_helper;
  ConnectionPoint& m_listeners = AddConnectionPoint(IidOf<ITableEvents>());
  // Null unless the service runs.
  std::unique_ptr<TableEvents> m_events;
  // Of the file that the layers were read from.
  KnownStructure m_structure;
  std::optional<String> m_relativeOutputDirectory;
  int64_t m_lastConnectionCheck;
  bool m_recycleRequested = false;
};

// The plain limit of records in one answer.
int32_t GetMaxRecordCount(const GraphicOrvane& service);
bool IsResponseCachingEnabledForLayer(const GraphicOrvane& service, int32_t id);
bool IsNonVersionedWithoutChangeTracking(const GraphicOrvane& service);
// Whether its dates go out as they are stored, so that a client must say that it knows this.
bool HasDateFieldsWithUnknownTimeReference(const GraphicFeatureLayer& layer);

}  // namespace orvane
