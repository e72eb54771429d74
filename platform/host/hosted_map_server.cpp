#include "host/hosted_map_server.h"

#include "base/text.h"
#include "com/error_info.h"
#include "host/environment.h"
#include "host/service_environment.h"
#include "host/stores.h"
#include "json/vocabulary.h"
#include "map/describe.h"
#include "map/map_server.h"
#include "map/result_sets.h"

namespace kelvo {
namespace {

constexpr int32_t kDynamicLayer = -1;
constexpr char kReturnUpdates[] = "returnUpdates";

using MapCall = ServerCall<IMapServer>;

HRESULT NoSuchLayer(std::string_view id) { return Refuse(E_NO_SUCH_LAYER, Format("There is no layer '%s'.", id)); }

HRESULT LayerIdOf(const MapCall& call, int32_t* id) {
  const auto given = call.ids.find("layers");
  *id = kDynamicLayer;
  if (given == call.ids.end()) return S_OK;
  const auto number = ParseInteger(given->second);
  if (!number || *number < 0 || !std::in_range<int32_t>(*number)) return NoSuchLayer(given->second);
  *id = static_cast<int32_t>(*number);
  return S_OK;
}

// Extensions forward some requests unchecked, so the capabilities are those of the outer request. The owner
// is above them.
HRESULT RequireQuery(MapCall& call) {
  if (CurrentCaller().isOwner) return S_OK;
  const RequestScope* scope = RequestScope::Current();
  const auto capabilities = Property<std::string_view>(scope ? scope->Properties() : nullptr, c_capabilities);
  return HasCapability(capabilities.value_or(""), "Query") ? S_OK
                                                           : AnswerError(call.response, RestErrorKind::CapabilityError);
}

bool AsksForUpdates(std::string_view input) {
  ComPtr<IJSONObject> json;
  return input.find(kReturnUpdates) != input.npos && Succeeded(ParseJSON(input, json.Out())) &&
         Member<bool>(json, kReturnUpdates) == true;
}

HRESULT RunOperation(MapCall& call) {
  int32_t id = 0;
  ComPtr<IJSONObject> input;
  String answer;
  RETURN_IF_FAILED(LayerIdOf(call, &id));
  RETURN_IF_FAILED(ParseJSON(call.request.input, input.Out()));
  const bool isQuery = EqualNoCase(call.route.operation, "query");
  RETURN_IF_FAILED(input->Add(kResultFormatKey, isQuery ? call.request.format : "json"));
  const HRESULT result = RunMapOperation(&call.server, id, call.route.operation, input, &answer);
  if (result == E_NOTIMPL || result == E_NO_SUCH_VERSION || result == E_HISTORY_MISSING) {
    return AnswerError(call.response, 400, {}, {.code = result});
  }
  RETURN_IF_FAILED(result);
  const bool isPbf = ReadResultFormat(input) == ResultFormat::Pbf;
  return AnswerBytes(call.response, std::move(answer), isPbf ? "application/x-protobuf" : kRestJsonType);
}

HRESULT RefuseRelatedRecords(MapCall& call) {
  return AnswerError(call.response, 400, "A dynamic layer has no related records.");
}

HRESULT AddShortList(const char* key, std::span<IMapLayer* const> layers, IJSONObject* json) {
  ComPtr<IJSONArray> list;
  RETURN_IF_FAILED(json->AddArray(key, list.Out()));
  for (IMapLayer* layer : layers) {
    const LayerInfo& info = layer->Info();
    ComPtr<IJSONObject> entry;
    RETURN_IF_FAILED(list->AddObject(entry.Out()));
    entry->Put(c_id, info.id);
    entry->Put(c_name, info.name);
    entry->Put(c_type, info.type);
    if (!info.isTable) entry->Put("parentLayerId", info.parentId);
  }
  return S_OK;
}

HRESULT DescribeRoot(MapCall& call) {
  ComPtr<IMap> map;
  RETURN_IF_FAILED(call.server.GetMap(map.Out()));
  const auto json = MakeJSONObject();
  AddRESTCurrentVersion(json, "currentVersion");
  json->Put("mapName", map->Info().name);
  json->Put("serviceDescription", map->Info().serviceDescription);
  json->Put(c_description, map->Info().description);
  json->Put("copyrightText", map->Info().copyright);
  RETURN_IF_FAILED(AddShortList("layers", map->Layers(), json));
  RETURN_IF_FAILED(AddShortList("tables", map->Tables(), json));
  call.response.body = json;
  return S_OK;
}

HRESULT DescribeLayers(MapCall& call) {
  ComPtr<IJSONArray> layers, tables;
  RETURN_IF_FAILED(call.server.DescribeLayers(layers.Out(), tables.Out()));
  const auto json = MakeJSONObject();
  json->Put(c_layers, layers);
  json->Put("tables", tables);
  call.response.body = json;
  return S_OK;
}

HRESULT AnswerLayer(MapCall& call, int32_t id) {
  ComPtr<IJSONObject> description;
  RETURN_IF_FAILED(call.server.DescribeLayer(id, description.Out()));
  call.response.body = description;
  return description ? S_OK : NoSuchLayer(std::to_string(id));
}

HRESULT DescribeLayer(MapCall& call) {
  if (AsksForUpdates(call.request.input)) {
    RETURN_IF_FAILED(RequireQuery(call));
    return RunOperation(call);
  }
  int32_t id = 0;
  RETURN_IF_FAILED(LayerIdOf(call, &id));
  return AnswerLayer(call, id);
}

HRESULT DescribeDynamicLayer(MapCall& call) {
  if (AsksForUpdates(call.request.input)) return RunOperation(call);
  ComPtr<IJSONObject> input;
  RETURN_IF_FAILED(ParseJSON(call.request.input, input.Out()));
  const auto id = Member<int32_t>(Member<ComPtr<IJSONObject>>(input, "layer").value_or(nullptr), "id");
  return id ? AnswerLayer(call, *id) : Refuse(E_PARAMETER_MISSING, "The parameter 'layer' needs the id of a layer.");
}

constexpr Route<IMapServer> kRoutes[] = {
    {"", "", DescribeRoot, kEverybody},
    {"layers", "", DescribeLayers, kEverybody},
    {"layers/*", "", DescribeLayer, kEverybody},
    {"layers/*", "query", RunOperation, Readers("Query"), "where,outStatistics,returnDistinctValues", "json"},
    {"layers/*", "queryAnalytic", RunOperation, Readers("Query"), "where,outAnalytics,analyticWhere", "json"},
    {"layers/*", "generateRenderer", RunOperation, Readers("Query"), "where,classificationDef", "json"},
    {"dynamicLayer", "", DescribeDynamicLayer, Readers("Query"), "layer", "json"},
    {"dynamicLayer", "query", RunOperation, Readers("Query"), "layer,where,outStatistics,returnDistinctValues", "json"},
    {"dynamicLayer", "generateRenderer", RunOperation, Readers("Query"), "layer,where,classificationDef", "json"},
    {"dynamicLayer", "queryRelatedRecords", RefuseRelatedRecords, kEverybody},
};

class HostedMapServer
    : public Object<MapServer, IRESTRequestHandler, IObjectActivate, IServerExtensionLookup, IServiceStores> {
 public:
  HostedMapServer(const HostConfiguration& host, const ServiceDefinition& service, IServerExtensionLookup* siblings)
      : Object(MapServerSettings{MakePropertySet(service.properties), host.OutputFolder(service.name).string(),
                                 OutputUrlPath(service.name)}),
        m_siblings(siblings),
        m_outputStore(MakeFolderStore(host.OutputFolder(service.name), OutputUrlPath(service.name))) {}

  HRESULT HandleRESTRequest(const RestRequest& request, RestResponse* response) noexcept override {
    return Guarded([&] {
      // What has changed is asked of the layer, whichever operation carries the question.
      RestRequest routed = request;
      if (AsksForUpdates(request.input)) routed.operation = {};
      return m_dispatcher.Dispatch(routed, response);
    });
  }

  HRESULT GetSchema(String* schema) noexcept override {
    if (!schema) return E_POINTER;
    return Guarded([&] {
      *schema = m_dispatcher.Schema();
      return S_OK;
    });
  }

  HRESULT Activate() noexcept override { return S_OK; }
  HRESULT Deactivate() noexcept override { return S_OK; }

  HRESULT FindExtension(std::string_view type, IUnknown** extension) noexcept override {
    return m_siblings->FindExtension(type, extension);
  }

  HRESULT GetOutputStore(IStore** store) noexcept override { return m_outputStore.CopyTo(store); }

 private:
  const RestDispatcher m_dispatcher{static_cast<IMapServer&>(*this), kRoutes, RequireQuery};
  ComPtr<IServerExtensionLookup> m_siblings;
  ComPtr<IStore> m_outputStore;
};

}  // namespace

HRESULT CreateHostedMapServer(const HostConfiguration& host, const ServiceDefinition& service,
                              IServerExtensionLookup* siblings, IUnknown** server) {
  RETURN_IF_FAILED(CreateFolder(host.OutputFolder(service.name)));
  const auto map = Make<HostedMapServer>(host, service, siblings);
  RETURN_IF_FAILED(map->Load(std::string_view(service.map)));
  return map.CopyTo(server);
}

}  // namespace kelvo
