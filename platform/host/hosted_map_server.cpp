/*
 * Builds the map service that a host runs and answers its REST requests. HandleRESTRequest gives
 * each request to the dispatcher, which works from kRoutes; the handlers get a MapCall with the
 * server and leave their answer in call.response, or refuse by throwing through Fail. Rights are
 * stated by route, except where they depend on a parameter. CreateHostedMapServer must load the
 * map before it hands the object out.
 */
#include "host/hosted_map_server.h"

#include "host/environment.h"
#include "host/map_requests.h"
#include "host/service_environment.h"
#include "host/start_doubts.h"
#include "host/stores.h"
#include "json/vocabulary.h"
#include "map/describe.h"
#include "map/map_server.h"

namespace kelvo {
namespace {

using MapCall = ServerCall<IMapServer>;

// The owner is above the capabilities.
void RequireQuery(MapCall& call) {
  if (CurrentCaller().isOwner) return;
  const RequestScope* scope = RequestScope::Current();
  // Without a scope or without the property the list counts as empty, not as unlimited, so a
  // caller who is not the owner is refused.
  const auto capabilities = Property<std::string_view>(scope ? scope->Properties() : nullptr, c_capabilities);
  if (!HasCapability(capabilities.value_or(""), "Query"))
    Fail(AnswerError(call.response, RestErrorKind::CapabilityError));
}

// Adapts a handler that takes call and map apart to the one-argument form that the route table
// holds. The handler is a template argument, so each has its own plain function and nothing is
// stored.
template <void (*handle)(RestCall& call, IMapServer& map)>
void Of(MapCall& call) {
  handle(call, call.server);
}

// Has a route of its own, open to everybody, so that clients read this reason whatever their
// capabilities are.
void RefuseRelatedRecords(MapCall& call) {
  Fail(AnswerError(call.response, 400, "A dynamic layer has no related records."));
}

void AddShortList(const char* key, std::span<IMapLayer* const> layers, IJSONObject* json) {
  const ComPtr<IJSONArray> list = json->AddArray(key);
  for (IMapLayer* layer : layers) {
    const LayerInfo& info = layer->Info();
    const ComPtr<IJSONObject> entry = list->AddObject();
    entry->Put(c_id, info.id);
    entry->Put(c_name, info.name);
    entry->Put(c_type, info.type);
    // Tables come through here as well; for them the key is left out, not written as null.
    if (!info.isTable) entry->Put("parentLayerId", info.parentId);
  }
}

void DescribeRoot(MapCall& call) {
  // Holding the pointer keeps the map alive while its Info() and layer lists are read below.
  const ComPtr<IMap> map = call.server.GetMap();
  const auto json = MakeJSONObject();
  AddRESTCurrentVersion(json, "currentVersion");
  json->Put("mapName", map->Info().name);
  json->Put("serviceDescription", map->Info().serviceDescription);
  json->Put(c_description, map->Info().description);
  json->Put("copyrightText", map->Info().copyright);
  AddShortList("layers", map->Layers(), json);
  AddShortList("tables", map->Tables(), json);
  call.response.body = json;
}

void DescribeLayers(MapCall& call) {
  const auto [layers, tables] = call.server.DescribeLayers();
  const auto json = MakeJSONObject();
  json->Put(c_layers, layers);
  json->Put("tables", tables);
  call.response.body = json;
}

// Everybody may read the description.
void DescribeLayer(MapCall& call) {
  const auto parameters = ReadRequest(call, kLayerParameters);
  if (parameters.returnUpdates) RequireQuery(call);
  HandleMapLayer(call, call.server, parameters);
}

// A row gives path, operation, handler, who may call it, its parameters and, where listed, its
// formats. For example, "query" on "layers/3" runs HandleComputedQuery for Readers("Query"). A
// handler that reads another parameter set than its row names, as DescribeLayer can for
// "dynamicLayer", has to work with both.
constexpr Route<IMapServer> kRoutes[] = {
    {"", "", DescribeRoot, kEverybody},
    {"layers", "", DescribeLayers, kEverybody},
    {"layers/*", "", DescribeLayer, kEverybody, kLayerParameters},
    {"layers/*", "query", Of<HandleComputedQuery>, Readers("Query"), kQueryParameters, "json,geojson,pbf"},
    {"layers/*", "queryAnalytic", Of<HandleQueryAnalytic>, Readers("Query"), kAnalyticParameters, "json,geojson,pbf"},
    {"layers/*", "generateRenderer", Of<HandleGenerateRenderer>, Readers("Query"), kRendererParameters, "json"},
    {"dynamicLayer", "", DescribeLayer, Readers("Query"), kDynamicLayerParameters},
    {"dynamicLayer", "query", Of<HandleComputedQuery>, Readers("Query"), kDynamicQueryParameters, "json,geojson,pbf"},
    {"dynamicLayer", "generateRenderer", Of<HandleGenerateRenderer>, Readers("Query"), kDynamicRendererParameters,
     "json"},
    {"dynamicLayer", "queryRelatedRecords", RefuseRelatedRecords, kEverybody},
};

class HostedMapServer : public Object<IMapServer, IRESTRequestHandler, IObjectActivate, IServerExtensionLookup,
                                      IServiceStores, IStartDoubts> {
 public:
  // The settings and the store are given the same folder and URL path. They must stay the same, or
  // files that the map writes and files put through the store would lie at different addresses.
  HostedMapServer(const HostConfiguration& host, const ServiceDefinition& service, IServerExtensionLookup* siblings)
      : Object(MapServerSettings{MakePropertySet(service.properties), host.OutputFolder(service.name).string(),
                                 OutputUrlPath(service.name)}),
        m_siblings(siblings),
        m_outputStore(MakeFolderStore(host.OutputFolder(service.name), OutputUrlPath(service.name))) {}

  HRESULT HandleRESTRequest(const RestRequest& request, RestResponse* response) noexcept override {
    return m_dispatcher.Dispatch(request, response);
  }

  HRESULT GetSchema(String* schema) noexcept override {
    return GuardedOut(schema, [&] { return m_dispatcher.Schema(); });
  }

  // Nothing is left to start: the map was loaded before anybody could get hold of this object.
  HRESULT Activate() noexcept override { return S_OK; }
  HRESULT Deactivate() noexcept override { return S_OK; }

  HRESULT FindExtension(std::string_view type, IUnknown** extension) noexcept override {
    return m_siblings->FindExtension(type, extension);
  }

  // The caller gets a reference of its own, so the store may outlive this server.
  HRESULT GetOutputStore(IStore** store) noexcept override { return m_outputStore.CopyTo(store); }

  // Hands out the list itself, for callers to read or add to; the reference ends with this object.
  std::vector<String>& StartDoubts() noexcept override { return m_doubts; }

 private:
  // Declared first, so it is built while m_siblings and m_outputStore do not exist yet: its
  // constructor must not call back into what uses them.
  const RestDispatcher m_dispatcher{static_cast<IMapServer&>(*this), kRoutes, RequireQuery};
  ComPtr<IServerExtensionLookup> m_siblings;
  ComPtr<IStore> m_outputStore;
  std::vector<String> m_doubts;
};

}  // namespace

ComPtr<IUnknown> CreateHostedMapServer(const HostConfiguration& host, const ServiceDefinition& service,
                                       IServerExtensionLookup* siblings) {
  // The folder comes first, since both the server and its store are given its path. If Load
  // throws, the ComPtr lets the object go and no half-loaded service gets out.
  CreateFolder(host.OutputFolder(service.name));
  const auto map = Make<HostedMapServer>(host, service, siblings);
  map->Load(service.map, service.mapDocument);
  return AsUnknown(map);
}

}  // namespace kelvo
