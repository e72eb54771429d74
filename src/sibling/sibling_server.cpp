/*
 * Carries a server through its life beside a map server. Init finds the map, Construct checks the
 * configuration and connects, Activate compares the data with what was learned and prepares the
 * webhooks, and Shutdown lets go of it all. ConnectTo fills the tables, the workspace and the
 * known structure, on which the later calls rest. The first request fixes the capabilities for
 * those that follow.
 */
#include "sibling/sibling_server.h"

#include "host/environment.h"
#include "request/webhook_queue.h"
#include "service/settings.h"
#include "service/structure_check.h"

namespace orvane {
namespace {

// The words by which its routes are granted.
String RightsIn(SiblingServer& server) {
  String text;
  ThrowIfFailed(server.GetSchema(&text));
  const ComPtr<IJSONObject> schema = ParseJSON(text);
  const auto routes = Member<ComPtr<IJSONArray>>(schema, "routes").value();
  std::vector<String> words;
  ComPtr<IJSONObject> route;
  // Get ends the loop by returning false past the last route. A route without a word makes value()
  // throw.
  for (int32_t i = 0; routes->Get(i, &route); ++i) words.push_back(Member<String>(route, "word").value());
  return Join(words, ",");
}

}  // namespace

SiblingServer::SiblingServer(std::string_view className, std::string_view defaultCapabilities,
                             RestDispatcher dispatcher)
    : Object(className, defaultCapabilities, std::move(dispatcher)),
      m_className(className),
      m_defaultCapabilities(defaultCapabilities) {
  const MethodLog log = LogOf("InitREST");
  log.Begin("Start InitREST");
  log.Trace("End InitREST");
}

bool SiblingServer::Answers(const Guid& iid) {
  // Accepts each interface id but those of ILogSupport and IRequestHandler.
  return iid != IidOf<ILogSupport>() && std::ranges::count(IRequestHandler::kIids, iid) == 0;
}

HRESULT SiblingServer::HandleRESTRequest(const RestRequest& request, RestResponse* response) noexcept {
  return Guarded([&] {
    if (!m_capabilities) {
      // It is served read-only, whatever the capabilities.
      const bool isFolder = m_workspace && m_workspace->Factory() == kFolderGeodatabaseFactory;
      // A null data pointer means that no capabilities were given, and the defaults apply. An
      // empty text that was given is kept and grants nothing.
      const std::string_view given = request.capabilities.data() ? request.capabilities : m_defaultCapabilities;
      m_capabilities.emplace(isFolder ? "" : given);
    }
    ClearErrorInfo();
    return ServerObjectBase::HandleRESTRequest(request, response);
  });
}

HRESULT SiblingServer::Init(IServerObjectHelper* helper) noexcept {
  m_helper = helper;
  // Cleared first, so that a failed Init leaves no pointer to an earlier map.
  m_map = nullptr;
  if (!helper) return E_POINTER;
  ComPtr<IUnknown> server;
  RETURN_IF_FAILED(helper->GetServerObject(server.Out()));
  m_map = query<IMapServer>(server).Get();
  return m_map ? S_OK : E_POINTER;
}

HRESULT SiblingServer::Construct(IPropertySet* properties) noexcept {
  return Guarded([&] {
    const MethodLog log = LogOf("Construct");
    log.Begin("Begin Construct");
    if (!properties) return E_POINTER;
    if (!m_helper) return E_FAIL;
    CheckCapabilityWords(m_className, RightsIn(*this));
    // No property is known here, so a single one is enough to refuse the configuration, and the
    // message names the first.
    if (properties->Count() > 0) {
      return LogAndRefuse(E_INVALIDARG, log.Method(), "extensions.%s.properties has the unknown member '%s'.",
                          m_className, properties->Items().front().name);
    }
    // Guarded on its own, so that the end of Construct is logged after a failed connection too.
    const HRESULT connected = Guarded([&] { ConnectTo(m_map); });
    log.Trace("End Construct");
    return connected;
  });
}

void SiblingServer::ConnectTo(IMapServer* map) {
  const MethodLog log = LogOf("Connect");
  log.Begin("Begin Connect");
  if (!map) Fail(E_POINTER);
  m_map = map;
  m_tables.Read(map, log);
  const auto& tables = m_tables.ByLayerId();
  // The tables are sorted by id, so this is the workspace of the lowest layer, the one that Read
  // kept.
  m_workspace = tables.empty() ? nullptr : tables.begin()->second->GetWorkspace();
  if (m_workspace) m_structure.Learn(*m_workspace);
  // Comes last, so that an override finds the tables, the workspace and the structure ready.
  ConnectMore(log);
  log.Trace("End Connect");
}

HRESULT SiblingServer::Shutdown() noexcept {
  m_tables = {};
  m_workspace.Reset();
  m_map = nullptr;
  m_helper.Reset();
  return S_OK;
}

HRESULT SiblingServer::Activate() noexcept {
  return Guarded([&] {
    // m_structure was learned in ConnectTo, so changes made to the data since then show up here.
    if (m_workspace) CheckStructure(*m_workspace, m_structure);
    if (IPropertySet* environment = GetServerEnvironment())
      InitWebhookQueue(m_webhooks, environment, kServerWebhookKeys, LogOf("Activate").Method());
    return S_OK;
  });
}

MethodLog SiblingServer::LogOf(std::string_view method) const {
  return MethodLog(Format("%s::%s", m_className, method));
}

ComPtr<IVersion> SiblingServer::FindVersion(std::string_view text) const {
  // GetWorkspace refreshes the workspace on each call, and fails for a map without tables before
  // the version is looked up.
  const auto own = query<IVersion>(m_tables.GetWorkspace());
  if (!own) Fail(E_NOT_BRANCH_VERSIONED);
  return text.empty() ? own->GetDefaultVersion() : own->FindVersion(text);
}

}  // namespace orvane
