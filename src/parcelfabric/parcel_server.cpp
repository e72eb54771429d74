#include "parcelfabric/parcel_server.h"

#include "parcelfabric/method_trace.h"
#include "sibling/controller_layers.h"

namespace orvane::parcelfabric {
namespace {

template <class Work>
HRESULT Traced(std::string_view method, Work&& work) noexcept {
  return Guarded([&] {
    const MethodTrace trace(Format("ParcelFabricServer::%s", method));
    return work();
  });
}

// The input as the log may have it: without tokens. What is no JSON cannot be searched for them.
String RedactedInput(std::string_view text) {
  const ComPtr<IJSONObject> input = TryParseJSON(text);
  return input ? RedactedText(input) : "";
}

}  // namespace

HRESULT ParcelServer::Init(IServerObjectHelper* helper) noexcept {
  // What the helper lacks is for Construct to find.
  return Traced("Init", [&] {
    Ignore(SiblingServer::Init(helper));
    return S_OK;
  });
}

HRESULT ParcelServer::Construct(IPropertySet* properties) noexcept {
  return Traced("Construct", [&] { return properties && !Map() ? E_FAIL : SiblingServer::Construct(properties); });
}

HRESULT ParcelServer::Shutdown() noexcept {
  m_layer.Reset();
  return Traced("Shutdown", [&] { return SiblingServer::Shutdown(); });
}

HRESULT ParcelServer::Activate() noexcept {
  return Traced("Activate", [&] { return SiblingServer::Activate(); });
}

HRESULT ParcelServer::Deactivate() noexcept {
  return Traced("Deactivate", [] { return S_OK; });
}

HRESULT ParcelServer::GetSchema(String* schema) noexcept {
  return Traced("GetSchema", [&] { return SiblingServer::GetSchema(schema); });
}

HRESULT ParcelServer::HandleRESTRequest(const RestRequest& request, RestResponse* response) noexcept {
  return Guarded([&] {
    const MethodTrace trace("ParcelFabricServer::HandleRESTRequest");
    if (WillLog(kLogEverything)) {
      trace.Log(
          "capabilities=%s;resourceName=%s;operationName=%s;operationInput=%s;outputFormat=%s;requestProperties=%s",
          request.capabilities, request.resource, request.operation, RedactedInput(request.input), request.format,
          RedactedText(request.properties));
    }
    return SiblingServer::HandleRESTRequest(request, response);
  });
}

void ParcelServer::ConnectMore(const MethodLog&) {
  constexpr char kConstruct[] = "ParcelFabricServer::Construct";
  m_layer.Reset();
  const auto layers = Map()->GetMap()->GetLayers(ControllerLayerIds(DatasetType::ParcelFabric).front());
  if (layers.empty()) {
    Fail(ReportHResult(kConstruct, Refuse(E_FAIL, "The map has no parcel fabric layer."), "Cannot get Parcel Layer"));
  }
  m_layer = query<IControllerLayer>(layers.front());
  if (layers.size() > 1)
    LogMessage(kLogDegraded, kConstruct, LogCode::ParcelWarning, "Multiple Parcel layers found. Using the first one.");
}

ComPtr<IControllerDataset> ParcelServer::GetPublishedFabric() const {
  if (!m_layer) Fail(E_LAYER_MISSING);
  return m_layer->GetDataset();
}

ComPtr<IWorkspace> ParcelServer::GetWorkspace() const {
  const MethodTrace trace("ParcelFabricServer::GetWorkspace");
  trace.Step("Cannot get Parcel Dataset", [&] { return GetPublishedFabric(); });
  return Tables().GetWorkspace();
}

ComPtr<IParcelFabric> ParcelServer::GetParcelDataset(IWorkspace* version) const {
  const MethodTrace trace("ParcelFabricServer::GetParcelDataset");
  const ComPtr<IControllerDataset> shown = GetPublishedFabric();
  const auto fabric = query<IParcelFabric>(
      trace.Step("Cannot get the parcel fabric dataset by name", [&] { return OpenControllerIn(version, shown); }));
  if (!fabric) Fail(E_UNEXPECTED);
  parcels::CheckFabric(fabric);
  return fabric;
}

}  // namespace orvane::parcelfabric
