/*
 * Runs one map service: it loads the map, starts the extensions on it, and passes REST and SOAP
 * requests to the object that is asked for. Handle and HandleMessage differ in the call they wrap,
 * while Serve gives both the environment, the activation, the time limit and the error handling.
 * When an object is missing or refuses its activation, Serve takes everything down with End and
 * builds it again from m_definition, so a pointer from Find may not outlast the next request. The
 * objects reach each other through ServiceLinks, which knows the map before the first extension
 * starts.
 */
#include "host/service_instance.h"

#include "base/disk_room.h"
#include "base/process.h"
#include "base/text.h"
#include "base/write_access.h"
#include "com/error_info.h"
#include "geodatabase/history.h"
#include "geodatabase/rule_zone.h"
#include "geometry/unreadable_reference.h"
#include "host/environment.h"
#include "host/host_log.h"
#include "host/hosted_map_server.h"
#include "host/result_space.h"
#include "host/service_environment.h"
#include "host/service_library.h"
#include "host/start_doubts.h"
#include "json/vocabulary.h"
#include "map/databases.h"
#include "map/map_server.h"
#include "xml/message.h"

namespace kelvo {

// How the objects of one instance find each other. They may keep it beyond the instance's end; then it finds nothing.
class ServiceLinks : public Object<IServerObjectHelper, IServerExtensionLookup> {
 public:
  struct Extension {
    String type;
    ComPtr<IUnknown> object;
  };

  HRESULT GetServerObject(IUnknown** server) noexcept override {
    RETURN_IF_FAILED(ComPtr(map).CopyTo(server));
    return map ? S_OK : E_FAIL;
  }

  HRESULT FindExtension(std::string_view type, IUnknown** extension) noexcept override {
    RETURN_IF_FAILED(ComPtr(Find(type)).CopyTo(extension));
    // S_FALSE counts as success, so a caller has to look at the pointer to learn that the
    // extension is not there.
    return *extension ? S_OK : S_FALSE;
  }

  IUnknown* Find(std::string_view type) const noexcept {
    for (const Extension& extension : extensions) {
      if (EqualNoCase(extension.type, type)) return extension.object;
    }
    return nullptr;
  }

  // Not counted: the map is itself given this object, and two counted pointers could keep each
  // other alive. End clears it before it lets the map go.
  IUnknown* map = nullptr;
  // In the order of their start. Serve takes the front one to activate the map service, and End
  // stops them from the back.
  std::vector<Extension> extensions;
};

namespace {

void StartExtension(IUnknown* object, IServerObjectHelper* helper, const Settings& properties) {
  const auto extension = query<IServerObjectExtension>(object);
  if (!extension) Fail(E_NOINTERFACE);
  if (const auto logging = query<ILogSupport>(object)) ThrowIfFailed(logging->InitLogging(nullptr));
  try {
    ThrowIfFailed(extension->Init(helper));
    ThrowIfFailed(extension->Construct(MakePropertySet(properties)));
  } catch (const std::exception&) {
    // Init may have succeeded before Construct failed, so the object is told to let go of what it
    // took. The first error is the one that goes on to the caller.
    Ignore(extension->Shutdown());
    throw;
  }
}

// A map that could not be loaded (null) gets the first type, under whose name the service then says that it is down.
std::vector<ExtensionDefinition> OfferedExtensions(const HostConfiguration& host, IMapServer* map, const String& file) {
  std::vector<ExtensionDefinition> offered;
  for (const ExtensionType& type : host.extensionTypes) {
    // A copy, since `offer` may change the words to suit this map and the host's own type has to
    // stay as it is.
    String capabilities = type.capabilities;
    const bool isReady = map && type.offer && type.offer(map, &capabilities);
    // The first type is taken even when it is not ready. If only C of the types A, B and C is
    // ready, A and C are offered.
    if (isReady || offered.empty()) offered.push_back({type.name, capabilities, type.offeredProperties});
    if (isReady || !map || type.needs.empty()) continue;
    FormattingLogger(kLogSummary, "ServiceInstance", kHostInformationCode)
        .Log("%s is not ready for %s. That needs a writable file, prepared with %s in its plan (docs/prepare.md).",
             file, type.name, type.needs);
  }
  return offered;
}

// A handler may have taken an interrupted step for a failed row, or for no failure at all.
template <class Work>
HRESULT WorkInTime(const HostConfiguration& host, IPropertySet* environment, WorkWatch* watch, RestResponse& response,
                   Work work) {
  // It takes in the caller's watch and becomes the watch of the limits below. It has to outlive
  // `deadline`, which is therefore declared after it.
  ResultSpace space(host, environment, watch);
  TimeLimits limits = host.timeLimits;
  limits.watch = &space;
  const DeadlineScope deadline(limits);
  const HRESULT result = Guarded(work);
  const bool isDiskFull = space.IsUsedUp() || SortingLimit::HasStruck();
  if (!deadline.HasStruck() && !isDiskFull) return result;
  // Whatever the handler has written so far is dropped, so that no half answer goes out under the
  // error status.
  response = {};
  if (isDiskFull) return AnswerError(response, 503, ResultSpace::kRefusal);
  // For the log alone: nobody waits for this answer.
  if (watch && !watch->MayGoOn(MonotonicMilliseconds())) return AnswerError(response, 499, "The client has left.");
  // The division is done in floating point, so that 1500 milliseconds become 1.5 seconds and not
  // 1.
  return AnswerError(response, 504,
                     Format("The request took more than %s seconds. It was ended and has changed nothing. "
                            "Try a smaller area, or a job (\"async\") where the operation offers one.",
                            NumberText(static_cast<double>(limits.milliseconds) / 1000)));
}

}  // namespace

std::unique_ptr<ServiceInstance> ServiceInstance::Create(const HostConfiguration& host,
                                                         const ServiceDefinition& definition, const Settled& settled) {
  const SharedDatabases databases;
  std::unique_ptr<ServiceInstance> made(new ServiceInstance(host, CompleteDefinition(host, definition)));
  std::exception_ptr failure;
  try {
    made->LoadMap();
  } catch (const std::exception&) {
    // Held back until `settled` has heard of the extensions, then thrown again. The destructor
    // then ends what LoadMap had begun.
    failure = std::current_exception();
  }
  ServiceDefinition& own = made->m_definition;
  // A list that the definition brings stays as it is. One that is filled here stays in
  // m_definition, so a later Build does not choose again.
  if (own.extensions.empty()) own.extensions = OfferedExtensions(host, query<IMapServer>(made->m_map), own.map);
  if (settled) settled(own);
  if (failure) std::rethrow_exception(failure);
  made->StartExtensions();
  return made;
}

ServiceInstance::ServiceInstance(const HostConfiguration& host, ServiceDefinition definition)
    : m_host(host), m_definition(std::move(definition)) {}

ServiceInstance::~ServiceInstance() {
  // End calls into extensions, and an exception that left a destructor would end the process.
  Ignore(Guarded([&] { End(); }));
}

// For work outside any request, such as building and ending: the facts of the service without a
// caller's values.
RequestScope ServiceInstance::OwnScope() const {
  return RequestScope(MakeServiceEnvironment(m_host, m_definition, nullptr), &m_host, &m_definition);
}

void ServiceInstance::LoadMap() {
  const RequestScope scope = OwnScope();
  ClearErrorInfo();
  m_failures.clear();
  // Each build gets new links, since objects of the last one may still hold the old. The map is
  // given them while it is being made, so its own pointer can be entered only afterwards.
  m_links = Make<ServiceLinks>();
  // Once a document has been read it stays in the definition, and later builds do not read it
  // again.
  if (m_definition.mapDocument.empty()) m_definition.mapDocument = MapDefinition::ReadDocument(m_definition.map);
  m_map = CreateHostedMapServer(m_host, m_definition, m_links);
  m_links->map = m_map;
}

void ServiceInstance::StartExtensions() {
  const RequestScope scope = OwnScope();
  ClearErrorInfo();
  // Without extensions the map can be queried. With them it starts closed, and AddExtension opens
  // it once one that has "Query" is running.
  m_mapCapabilities = m_definition.extensions.empty() ? "Query" : "";
  for (const ExtensionDefinition& extension : m_definition.extensions) AddExtension(extension);
}

// The map comes first, because the extensions get at it through the links. Whatever an earlier
// build left must have been ended before.
void ServiceInstance::Build() {
  const SharedDatabases databases;
  LoadMap();
  StartExtensions();
}

void ServiceInstance::AddExtension(const ExtensionDefinition& definition) {
  const ExtensionType& type = *m_host.FindType(definition.type);
  ComPtr<IUnknown> object;
  HRESULT result = Guarded([&] { object = CreateLibraryObject(type, type.classId); });
  // A library that cannot be loaded fails the whole build, while the other failures here cost this
  // one extension.
  if (result == REGDB_E_CLASSNOTREG) Fail(result);
  // Success without an object means that the library lacks the class. With a code of its own it is
  // reported below like any other failure.
  if (Succeeded(result) && !object) result = CLASS_E_CLASSNOTAVAILABLE;
  if (Succeeded(result)) result = Guarded([&] { StartExtension(object, m_links, definition.properties); });
  if (Failed(result)) {
    m_failures.push_back(Format("%s did not start: %s", type.name, TakeFailureText(result)));
    FormattingLogger(kLogFailure, "ServiceInstance", kHostFailureCode)
        .Log("%s/%s", m_definition.name, m_failures.back());
    return;
  }
  // Entered only after a successful start: an extension that is starting can look up those before
  // it, but neither itself nor those that follow.
  m_links->extensions.push_back({type.name, std::move(object)});
  // The map service shows data only where an extension does, which also has told it whose rows may be seen.
  if (HasCapability(*definition.capabilities, "Query")) m_mapCapabilities = "Query";
}

std::vector<String> ServiceInstance::Doubts() const {
  const RequestScope scope = OwnScope();
  const auto server = query<IMapServer>(m_map);
  if (!server) return {};
  // A copy, so that the doubts added here do not pile up in the map's own list with each call.
  std::vector<String> doubts = query<IStartDoubts>(m_map)->StartDoubts();
  // Several layers may show the same table or file, and sets tell of each one once.
  std::set<String> files, lost;
  const ComPtr<IMap> map = server->GetMap();
  // Without webhooks nobody waits for edits, so the question is settled from the start. With them,
  // one table that has a history is enough.
  bool tellsOfEdits = m_definition.webhooks.empty();
  for (const auto layers : {map->Layers(), map->Tables()}) {
    for (IMapLayer* layer : layers) {
      // Guarded layer by layer, so that one that cannot be opened becomes a doubt and the others
      // are still looked at.
      const HRESULT opened = Guarded([&] {
        if (!layer->GetFields()) return;
        const ComPtr<ITable> table = layer->GetTable();
        files.insert(table->GetWorkspace()->GetPath());
        tellsOfEdits |= IsChangeTracked(*table->Info());
        if (const String& reason = ReasonUnreadable(table->GetSpatialReference()); !reason.empty()) {
          lost.insert(
              Format("'%s' has no place on a map: its spatial reference is unknown. %s", table->Name(), reason));
        }
      });
      if (Failed(opened)) doubts.push_back(Format("'%s' is left out: %s", layer->Info().name, TakeFailureText(opened)));
    }
  }
  std::ranges::copy(lost, std::back_inserter(doubts));
  if (!tellsOfEdits)
    doubts.emplace_back("Its webhooks hear of no edit, since no table has a history: 'orvane prepare' gives it one.");
  for (const String& file : files) {
    if (LiesOnNetwork(file))
      doubts.push_back(Format("%s lies on a network drive. No other machine may open it: edits would be lost.", file));
  }
  return doubts;
}

std::set<String> ServiceInstance::Databases() const {
  std::set<String> databases;
  // A map that is made of its data may show none of it yet.
  if (m_definition.mapDocument.empty()) databases.insert(m_definition.map);
  const auto server = query<IMapServer>(m_map);
  if (!server) return databases;
  const ComPtr<IMap> map = server->GetMap();
  for (const auto layers : {map->Layers(), map->Tables()}) {
    for (IMapLayer* layer : layers) databases.insert(layer->Definition().database);
  }
  databases.erase("");
  return databases;
}

void ServiceInstance::End() {
  // Nothing is built, or it has been ended already, so a second call does no harm.
  if (!m_links) return;
  // Shutting down may overwrite the thread's error information, which can still hold the reason
  // for an earlier failure. It is put back at the end.
  std::optional<ErrorInfo> reason = TakeErrorInfo();
  const RequestScope scope = OwnScope();
  // The last one started stops first. Each is removed after its Shutdown, so while it stops it can
  // still look up the map and those started before it.
  for (auto& extensions = m_links->extensions; !extensions.empty(); extensions.pop_back()) {
    WarnIfFailed(query<IServerObjectExtension>(extensions.back().object)->Shutdown(), "An extension did not shut down");
  }
  // An extension may keep the links for longer than this instance does, and would otherwise reach
  // a map that is gone.
  m_links->map = nullptr;
  m_links.Reset();
  m_map.Reset();
  if (reason) SetErrorInfo(std::move(*reason));
}

// Null after End, and also for an extension that did not start.
IUnknown* ServiceInstance::Find(std::string_view type) const {
  if (!m_links) return nullptr;
  return EqualNoCase(type, kMapServerType) ? m_map.Get() : m_links->Find(type);
}

// This asks the definition and not the running objects, so an extension that is off has its words
// too. A type that is not listed there, such as the map service, gets those of the map.
std::string_view ServiceInstance::CapabilitiesOf(std::string_view type) const {
  const ExtensionDefinition* extension = m_definition.FindExtension(type);
  return extension ? *extension->capabilities : m_mapCapabilities;
}

template <class Work>
RestResponse ServiceInstance::Serve(std::string_view type, IPropertySet* asked, RequestMeter* meter, WorkWatch* watch,
                                    Work work) {
  RestResponse response;
  // False when the object wants to be built anew.
  const auto attempt = [&](IUnknown* object) {
    const ExtensionDefinition* extension = m_definition.FindExtension(type);
    const ComPtr<IPropertySet> environment = MakeServiceEnvironment(m_host, m_definition, asked);
    // Set after the caller's values were copied in, so that the service's capabilities replace any
    // that came with the request.
    ThrowIfFailed(environment->SetProperty(c_capabilities, CapabilitiesOf(type)));
    ThrowIfFailed(
        environment->SetProperty(kExtensionTypeKey, extension ? std::string_view(extension->type) : kMapServerType));
    const RequestScope scope(environment, &m_host, &m_definition);
    const RuleZoneScope zone([&](ITable* table) { return query<IMapServer>(m_map)->GetMap()->GetDatesOf(table); });
    const auto metered = query<IMetered>(object);
    // The map service answers by the rules of the first extension, which also notices when the data has changed.
    const bool usesFirst = object == m_map.Get() && !m_links->extensions.empty();
    const auto activation = query<IObjectActivate>(usesFirst ? m_links->extensions.front().object.Get() : object);
    if (metered) metered->Meter() = {};
    ClearErrorInfo();
    // A failed activation is how an object says that it is out of date. The response is still
    // untouched then, so the same request can be tried on a new object.
    if (const HRESULT activated = activation ? activation->Activate() : S_OK; Failed(activated)) {
      WarnIfFailed(activated, Format("%s/%s is built anew", m_definition.name, type));
      return false;
    }
    const HRESULT result = WorkInTime(m_host, environment, watch ? watch : m_host.timeLimits.watch, response,
                                      [&] { return work(object, CapabilitiesOf(type), response); });
    // Deactivate follows failed work too and may replace the reason for the failure, which is
    // therefore put aside until Finish needs it.
    std::optional<ErrorInfo> reason = TakeErrorInfo();
    if (activation) WarnIfFailed(activation->Deactivate(), "A request did not end cleanly");
    if (reason) SetErrorInfo(std::move(*reason));
    Finish(result, response);
    // If no attempt gets this far, the caller's meter stays as it was.
    if (metered && meter) *meter = std::move(metered->Meter());
    return true;
  };

  IUnknown* object = Find(type);
  if (object && attempt(object)) return response;
  // An extension that is missing gets another chance too: what kept it from starting may have passed. One that is there
  // may be out of date again, while another program goes on changing the structure of the data.
  constexpr int kMostBuilds = 3;
  // The first round runs even without an object, the others only if one was found and refused. A
  // missing extension thus costs one build, while one that goes on refusing gets four attempts:
  // one as it stands and one after each of three builds.
  for (int builds = 0; builds == 0 || (object && builds < kMostBuilds); ++builds) {
    End();
    if (const HRESULT built = Guarded([&] { Build(); }); Failed(built)) {
      WarnIfFailed(built, Format("%s could not be built anew", m_definition.name));
      // Drops what was half built. Find then gives null, which ends the loop, and the next request
      // begins with a fresh build.
      End();
    }
    object = Find(type);
    if (object && attempt(object)) return response;
  }
  Ignore(AnswerError(response, 503, Format("The service %s/%s is not available.", m_definition.name, type)));
  return response;
}

RestResponse ServiceInstance::Handle(std::string_view type, const RestRequest& request, IPropertySet* environment,
                                     RequestMeter* meter, WorkWatch* watch) {
  const auto ask = [&](IUnknown* object, std::string_view capabilities, RestResponse& response) {
    const auto handler = query<IRESTRequestHandler>(object);
    if (!handler) return AnswerError(response, 404, Format("%s takes no REST requests.", type));
    // A copy, because the request belongs to the caller and its capabilities are replaced by those
    // of the service.
    RestRequest configured = request;
    configured.capabilities = capabilities;
    return handler->HandleRESTRequest(configured, &response);
  };
  return Serve(type, environment, meter, watch, ask);
}

RestResponse ServiceInstance::HandleMessage(std::string_view type, std::string_view message, IPropertySet* environment,
                                            RequestMeter* meter) {
  const auto ask = [&](IUnknown* object, std::string_view capabilities, RestResponse& response) {
    const auto handler = query<IRequestHandler>(object);
    // This lambda returns nothing, so the refusal leaves as an exception, which Guarded turns back
    // into a result code.
    if (!handler) Fail(AnswerError(response, 404, Format("%s takes no SOAP messages.", type)));
    String answer;
    ThrowIfFailed(handler->HandleStringRequest(capabilities, message, &answer));
    // The handler gives a fault back as an ordinary answer, but SOAP over HTTP sends it with the
    // status 500.
    if (IsSoapFault(answer)) response.Properties()->Put(kRestStatus, 500);
    AnswerBytes(response, std::move(answer), "text/xml");
  };
  return Serve(type, environment, meter, nullptr, ask);
}

}  // namespace kelvo
