#include "service/graphic_orvane.h"

#include "base/process.h"
#include "base/time.h"
#include "geodatabase/workspace.h"
#include "host/environment.h"
#include "host/generations.h"
#include "host/host_log.h"
#include "layer/output_encoding.h"
#include "module/log.h"
#include "request/webhook_queue.h"
#include "service/cost_keys.h"
#include "service/start/map_connection.h"
#include "service/structure_check.h"
#include "service/table_events.h"

namespace orvane {
namespace {

constexpr const char* kCostKeys[] = {kCostOfCount, kCostOfObject, kCostOfFeature, kCostOfAttachment, kCostOfPopup};

constexpr char kWebhookMethod[] = "GraphicOrvane::InitWebhookQueue";
constexpr WebhookKeys kInProcessWebhookKeys = {c_QVWebhookEventsInProc, c_queueIdInProc, c_queueConnectionInProc};

// A value comes out the same in a statistic as in a feature.
OutputRules OutputRulesOf(const GraphicOrvane& service) {
  return [&service](int32_t layerId, const Field& field, RowHook* hook) {
    const GraphicFeatureLayer* layer = service.layers.GetLayer(layerId);
    if (!layer) return S_FALSE;
    return GuardedOut(hook, [&] { return MakeOutputHook(*layer, {field}); });
  };
}

RestDispatcher InitREST(GraphicOrvane& service, std::span<const Route<GraphicOrvane>> routes,
                        RouteHandler<GraphicOrvane> gate) {
  constexpr char kInitREST[] = "GraphicOrvane::InitREST";
  LogTrace(kInitREST, "Initializing RESTDispatcher.");
  RestDispatcher dispatcher(service, routes, gate);
  LogTrace(kInitREST, "Initialized RESTDispatcher.");
  return dispatcher;
}

template <class Start>
void TimeStart(std::string_view method, Msg started, Msg ended, Start start) {
  Stopwatch watch;
  const int32_t timing = watch.Start();
  LogMessage(kLogSummary, method, LogCode::StartBegin, started);
  start();
  ServerLogger::LogMessage(kLogSummary, method, LogCode::StartEnd, watch.Stop(timing), MessageFormat(ended));
}

}  // namespace

GraphicOrvane::GraphicOrvane(std::span<const Route<GraphicOrvane>> routes, RouteHandler<GraphicOrvane> gate)
    : Object("GraphicOrvane", kDefaultCapabilities, InitREST(*this, routes, gate)),
      m_lastConnectionCheck(MonotonicMilliseconds()) {}

GraphicOrvane::~GraphicOrvane() = default;

HRESULT GraphicOrvane::Init(IServerObjectHelper* helper) noexcept {
  if (!helper) return E_POINTER;
  m_helper = helper;
  ComPtr<IUnknown> server;
  RETURN_IF_FAILED(helper->GetServerObject(server.Out()));
  map.server = query<IMapServer>(server);
  return map.server ? S_OK : E_POINTER;
}

HRESULT GraphicOrvane::Construct(IPropertySet* properties) noexcept {
  constexpr char kConstruct[] = "GraphicOrvane::Construct";
  return Guarded([&] {
    TimeStart(kConstruct, Msg::ConstructStarted, Msg::ConstructEnded, [&] {
      if (!map.server) Fail(E_POINTER);
      ReadSettingsAndConnect(map.server, nullptr, properties, kConstruct);
      if (settings.syncEnabled && !info.mapDataSupportsSync) {
        LogError(kConstruct, Msg::LayersNotReadyForSync);
        FailStart(E_ABORT, Msg::LayersNotReadyForSync);
      }
      for (const char* key : kCostKeys) costUnitsPerRequest[key] = map.server->GetCostUnits(key);
      map.server->PutOutputRules(OutputRulesOf(*this));
    });
  });
}

HRESULT GraphicOrvane::InitInProc(IMapServer* mapServer, IPropertySet* mapProperties, IPropertySet* serviceProperties,
                                  bool asInProcess) noexcept {
  constexpr char kInitInProc2[] = "GraphicOrvane::InitInProc2";
  if (!mapServer || !serviceProperties) return E_POINTER;
  inProcess = asInProcess;
  return Guarded([&] {
    TimeStart(kInitInProc2, Msg::InProcessStarted, Msg::InProcessEnded,
              [&] { ReadSettingsAndConnect(mapServer, mapProperties, serviceProperties, kInitInProc2); });
  });
}

void GraphicOrvane::ReadSettingsAndConnect(IMapServer* mapServer, IPropertySet* mapProperties, IPropertySet* properties,
                                           std::string_view method) {
  map.server = mapServer;
  time = {};
  CheckPropertyNames(properties);
  try {
    ReadProperties(*this, properties);
  } catch (const HResultError& error) {
    LogError(method, Msg::PropertiesNotRead);
    FailStart(error.code, Msg::PropertiesNotRead);
  }
  ThrowIfFailed(Connect(mapServer, mapProperties));
  SetLayersXssPrevention(*this, properties);
  TellLayersWithoutOwners(*this);
}

HRESULT GraphicOrvane::Connect(IMapServer* mapServer, IPropertySet* mapProperties) noexcept {
  if (!mapServer) return E_POINTER;
  return Guarded([&] {
    Disconnect();
    map.server = mapServer;
    ConnectToMap(*this, mapProperties);
    m_structure.Learn(*data.workspace);
    WarnIfFailed(Guarded([&] { NoticeBackup(data.workspace); }), "It is not known whether a backup was put back");
    m_events = std::make_unique<TableEvents>(layers, webhooks, m_listeners);
  });
}

void GraphicOrvane::Disconnect() noexcept {
  m_events.reset();
  m_structure = {};
  m_relativeOutputDirectory.reset();
  relationships = {};
  layers.Clear();
  data = {};
  map = {};
  info = {};
}

HRESULT GraphicOrvane::Shutdown() noexcept {
  if (m_helper && map.server) map.server->PutOutputRules({});
  m_helper.Reset();
  Disconnect();
  time = {};
  return S_OK;
}

HRESULT GraphicOrvane::Activate() noexcept {
  return Guarded([&] {
    IPropertySet* environment = GetServerEnvironment();
    if (!environment) Fail(Logged(E_UNEXPECTED, "GraphicOrvane::Activate", "Server Environment not found."));
    if (!map.server || !data.workspace) Fail(E_UNEXPECTED, "The service is not started.");
    CheckConnections();
    CheckStructure();
    if (!settings.realm.empty()) ThrowIfFailed(environment->SetProperty(c_realm, settings.realm));
    // A job worker starts the service as the server does, and says who it is only with its one request.
    if (Property<String>(environment, c_serviceUrlInproc)) inProcess = true;

    InitWebhookQueue(webhooks, environment, kServerWebhookKeys, kWebhookMethod);
    m_events->ListenWhileWanted();

    const std::optional<String> baseUrl = Property<String>(environment, c_requestContextUrl);
    if (baseUrl && !map.virtualOutputDirectory.starts_with("http") && !m_relativeOutputDirectory) {
      m_relativeOutputDirectory = map.virtualOutputDirectory;
      map.virtualOutputDirectory.insert(0, Trim(*baseUrl));
    }
  });
}

HRESULT GraphicOrvane::Deactivate() noexcept {
  if (m_relativeOutputDirectory) map.virtualOutputDirectory = std::move(*m_relativeOutputDirectory);
  m_relativeOutputDirectory.reset();
  return S_OK;
}

HRESULT GraphicOrvane::InitWebhooks() noexcept {
  return Guarded([&] {
    if (IPropertySet* environment = GetServerEnvironment()) {
      InitWebhookQueue(webhooks, environment, inProcess ? kInProcessWebhookKeys : kServerWebhookKeys, kWebhookMethod);
    }
  });
}

HRESULT GraphicOrvane::OnCreate(IRow* row) noexcept {
  if (m_events) m_events->Report(row, &ITableEvents::OnCreate);
  return S_OK;
}

HRESULT GraphicOrvane::OnDelete(IRow* row) noexcept {
  if (m_events) m_events->Report(row, &ITableEvents::OnDelete);
  return S_OK;
}

HRESULT GraphicOrvane::OnChange(IRow* row) noexcept {
  if (m_events) m_events->Report(row, &ITableEvents::OnChange);
  return S_OK;
}

void GraphicOrvane::CheckConnections() {
  constexpr char kCheckWorkspaceConnectionStatus[] = "GraphicOrvane::CheckWorkspaceConnectionStatus";
  const int32_t interval = map.server->ConnectionCheckInterval();
  if (interval == 0) return;
  const int64_t now = MonotonicMilliseconds(), elapsed = (now - m_lastConnectionCheck) / 1000;
  if (elapsed <= interval) {
    LogTrace(kCheckWorkspaceConnectionStatus,
             "connectionCheckInterval : %d s. Will perform workspace connection check in %d s. ", interval,
             interval - elapsed);
  } else {
    LogTrace(kCheckWorkspaceConnectionStatus,
             "Validate workspace database connections as elapsed time: %d s > connectionCheckInterval: %d s. Last "
             "checked time: %d s. ",
             elapsed, interval, m_lastConnectionCheck / 1000);
    m_lastConnectionCheck = now;
    int32_t down = 0, available = 0;
    CountConnections(&down, &available);
    m_recycleRequested = down > 0 && available == 0;
    LogTrace(kCheckWorkspaceConnectionStatus,
             "QueryConnectionSummary results. connectionsDown: %d, connectionsAvailable: %d.", down, available);
  }
  if (!m_recycleRequested) return;
  constexpr char kRecycling[] = "Recycling the Wexhost process due to inconsistent database connections.";
  LogTrace(kCheckWorkspaceConnectionStatus, kRecycling);
  Fail(E_FAIL, kRecycling);
}

// Layers know their fields by position, so they must not meet a table that has others by now.
void GraphicOrvane::CheckStructure() { orvane::CheckStructure(*data.workspace, m_structure); }

int32_t GetMaxRecordCount(const GraphicOrvane& service) {
  if (!service.map.server) Fail(E_POINTER);
  return service.map.server->GetMaxRecordCount();
}

bool IsResponseCachingEnabledForLayer(const GraphicOrvane& service, int32_t id) {
  return service.settings.layerCacheExpirations.contains(id);
}

bool IsNonVersionedWithoutChangeTracking(const GraphicOrvane& service) {
  return service.data.hasNonVersionedData && !service.data.hasArchivedData;
}

bool HasDateFieldsWithUnknownTimeReference(const GraphicFeatureLayer& layer) {
  return !layer.time.dateFields.empty() && layer.time.isTimeReferenceUnknown;
}

}  // namespace orvane
