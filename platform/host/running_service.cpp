/*
 * Runs the requests of one service on a pool of workers. The constructor has the first instance
 * surveyed, which fills the status, the routes and the parameter names; after that they are only
 * read. Handle looks up the route to learn what kind of work a request is, while HandleMessage has
 * no route to go by. Both then go through Serve, which checks the type, gives the work to the
 * pool, turns a failure to run it into an answer and writes the access log.
 */
#include "host/running_service.h"

#include <algorithm>
#include <chrono>

#include "base/disk_room.h"
#include "base/log.h"
#include "geodatabase/following.h"
#include "host/configuration_factories.h"
#include "host/environment.h"
#include "host/host_log.h"
#include "host/route_path.h"
#include "json/parameters.h"
#include "json/vocabulary.h"

namespace kelvo {
namespace {

// A long query does not hold up the others of its client.
constexpr unsigned kFewestWorkers = 2;

constexpr char kPictureWidth[] = "w";

// By these other services choose rows or versions, so in an address they are no gateway's.
constexpr std::string_view kSelectionElsewhere[] = {"id", "ids", "fid", "oid", "bbox", "filter", "limit", "version"};

// The service's own number goes before the host's, and zero or less means that none is set. The
// minimum holds only for the number taken from the processor: a configured 1 stays 1, while a
// machine with one thread, or one that reports 0 because it cannot tell, gets 2.
size_t WorkerCount(const HostConfiguration& host, const ServiceDefinition& service) {
  const int32_t configured = service.workers > 0 ? service.workers : host.workers;
  return configured > 0 ? static_cast<size_t>(configured)
                        : std::max(kFewestWorkers, std::thread::hardware_concurrency());
}

// A space would begin another field.
String Escaped(std::string_view value) { return Replace(value, " ", "%20"); }

// The size comes from the meter if the service has set one, otherwise from the body. The client
// key is written only for work that is more than reading and has no user to name.
void LogAccess(const String& service, std::string_view type, const RestRequest& request, IPropertySet* environment,
               const RestResponse& response, const RequestMeter& meter, WorkKind kind, double seconds) {
  const auto bytes = meter.responseSize > 0 ? meter.responseSize : static_cast<int64_t>(response.body.Bytes().size());
  const auto user = Property<String>(environment, c_serverLoggedInUser).value_or("");
  const bool isNameless = user.empty() && !OnlyReads(kind);
  ServerLogger::LogMessage(
      kLogNotable, "Access", kHostAccessCode, seconds,
      Format("service=%s/%s resource=%s category=%s operation=%s status=%d milliseconds=%.1f bytes=%d user=%s "
             "objects=%d editedObjects=%d cost=%s%s%s",
             Escaped(service), Escaped(type), Escaped(request.resource), meter.category, Escaped(request.operation),
             response.Status(), seconds * 1000, bytes, Escaped(user), meter.objects, meter.editedObjects,
             NumberText(meter.cost), isNameless ? " client=" : "",
             isNameless ? Property<String>(environment, kClientKey).value_or("") : String()));
}

// Asks whether the client is still there. Without a callback, whether the pointer is null or the
// function empty, the work goes on.
struct ClientWatch final : WorkWatch {
  explicit ClientWatch(const HasLeft* hasLeft) : hasLeft(hasLeft) {}
  bool MayGoOn(int64_t) noexcept override {
    try {
      return !hasLeft || !*hasLeft || !(*hasLeft)();
    } catch (const std::exception&) {
      // Nothing may leave a noexcept method, and a question that fails is no proof that the client
      // has gone.
      return true;
    }
  }

  // Not owned: the callback must outlive the watch.
  const HasLeft* hasLeft;
};

}  // namespace

// The pool comes after m_status and m_isStarted in the class, because its builder uses both and
// WorkerCount reads the definition. The survey runs as the pool's first work, so it sees a
// finished instance. If no instance could be built, m_routes stays empty and Serve answers 503 for
// the service's types without asking the pool.
RunningService::RunningService(const HostConfiguration& host, ServiceDefinition definition)
    : m_host(host),
      m_status{std::make_shared<const ServiceDefinition>(std::move(definition))},
      m_pool(WorkerCount(host, *m_status.definition), [this] { return BuildInstance(); }) {
  const WorkEnd surveyed = m_pool.Run(-1, {}, WorkKind::reading, [&](ServiceInstance& instance) {
    for (const ExtensionDefinition& extension : m_status.definition->extensions) Survey(instance, extension.type);
    Survey(instance, kMapServerType);
    m_status.failures = instance.Failures();
    std::ranges::move(instance.Doubts(), std::back_inserter(m_status.failures));
    m_otherPrograms = std::make_unique<OtherProgramsWatch>(instance.Databases());
  });
  // From here on BuildInstance leaves m_status alone, so later instances neither replace the
  // definition nor add failures.
  m_isStarted = true;
  if (surveyed != WorkEnd::done) m_pool.Close();
  // Must follow the survey, since the first instance may have replaced the definition.
  if (!m_status.definition->webhooks.empty())
    m_webhooks = std::make_unique<WebhookDelivery>(m_host, m_status.definition);
}

std::unique_ptr<ServiceInstance> RunningService::BuildInstance() {
  // The first instance decides for all; nobody else knows of the service yet.
  const auto settle = [this](const ServiceDefinition& definition) {
    if (m_isStarted) return;
    m_status.definition = std::make_shared<const ServiceDefinition>(definition);
    TellFactories(m_host, definition, ServiceEvent::start);
  };
  // Keeps the definition alive during Create: settle may replace the pointer in m_status while
  // Create still works with the old object.
  const std::shared_ptr<const ServiceDefinition> given = m_status.definition;
  try {
    return ServiceInstance::Create(m_host, *given, settle);
  } catch (const std::exception&) {
    const String reason = TakeFailureText(ResultOfException());
    FormattingLogger(kLogFailure, "Container", kHostFailureCode)
        .Log("%s did not start: %s", m_status.definition->name, reason);
    // Only a failure of the first instance belongs to the status; a later one is just logged.
    if (!m_isStarted) m_status.failures.push_back(reason);
    return nullptr;
  }
}

void RunningService::Survey(ServiceInstance& instance, const String& type) {
  IUnknown* object = instance.Find(type);
  if (!object) return;
  m_status.types.push_back(type);
  // Makes an entry even if no schema follows. Serve takes the entry as the sign that the type
  // answers, so an object without routes can still be sent messages.
  std::vector<Route>& routes = m_routes[type];

  const auto handler = query<IRESTRequestHandler>(object);
  String text;
  if (!handler || Failed(handler->GetSchema(&text))) return;
  const auto list = Member<ComPtr<IJSONArray>>(TryParseJSON(text), "routes");
  ComPtr<IJSONObject> route;
  for (int32_t i = 0; list && (*list)->Get(i, &route); ++i) {
    const auto callers = Member<String>(route, "callers");
    const std::vector<String> parameters = Split(Member<String>(route, "parameters").value_or(""), ",");
    // Routes are appended in the order of the schema, which FindRoute depends on. Callers other
    // than editors and holders, or none at all, count as reading. A row with callers "editors" and
    // parameters "f,w" becomes editing work that takes a width.
    routes.push_back({Split(Member<String>(route, "path").value_or(""), "/"),
                      Member<String>(route, "operation").value_or(""),
                      callers == "editors"   ? WorkKind::editing
                      : callers == "holders" ? WorkKind::holding
                                             : WorkKind::reading,
                      std::ranges::count(parameters, kPictureWidth) > 0});
    m_parameters.insert(parameters.begin(), parameters.end());
  }
}

bool RunningService::EndsInOperation(std::string_view type, std::span<const String> path) const {
  const auto routes = m_routes.find(type);
  if (routes == m_routes.end() || path.empty()) return false;
  // A resource of that name comes first, then an operation, then an item that happens to be called so.
  bool isOperation = false;
  for (const Route& route : routes->second) {
    // The path is not empty, so a route that fits it has a last element to look at.
    if (FitsRoute(route.path, path) && route.path.back() != kAnyId) return false;
    isOperation |= FitsRoute(route.path, path.first(path.size() - 1)) && !route.operation.empty() &&
                   EqualNoCase(route.operation, path.back());
  }
  return isOperation;
}

// The pointer leads into m_routes and stays valid because nothing is added after the constructor.
// Null means an unknown type or no fitting route.
const RunningService::Route* RunningService::FindRoute(std::string_view type, const RestRequest& request) const {
  const auto routes = m_routes.find(type);
  if (routes == m_routes.end()) return nullptr;
  const std::vector<std::string_view> path = SplitRoutePath(request.resource);
  // They stand in the dispatcher's order: the first that fits counts.
  const auto found = std::ranges::find_if(routes->second, [&](const Route& route) {
    return FitsRoute(route.path, path) && EqualNoCase(route.operation, request.operation);
  });
  return found == routes->second.end() ? nullptr : &*found;
}

// Holding counts as a change as well. A request without a route changes nothing.
bool RunningService::Changes(std::string_view type, const RestRequest& request) const {
  const Route* route = FindRoute(type, request);
  return route && route->kind != WorkKind::reading;
}

// Looks through the parameters of all types together, so a name known to one type is known for the
// whole service.
bool RunningService::KnowsParameter(std::string_view name) const {
  // A slip is there to be refused.
  const auto isMeant = [&](std::string_view known) { return known == name || IsMisspelt(known, name); };
  return std::ranges::any_of(m_parameters, isMeant) || std::ranges::any_of(kSelectionElsewhere, isMeant);
}

template <class Work>
RestResponse RunningService::Serve(std::string_view type, const RestRequest& request, WorkKind kind,
                                   IPropertySet* environment, Work work) {
  // Taken before the pool is asked, so the logged time includes the wait for a worker.
  const auto start = std::chrono::steady_clock::now();
  const ServiceDefinition& service = *m_status.definition;
  const auto client = Property<String>(environment, kClientKey).value_or("");
  RestResponse response;
  RequestMeter meter;
  // The map service itself need not be among the extensions.
  if (!service.FindExtension(type) && !EqualNoCase(type, kMapServerType)) {
    Ignore(AnswerError(response, 404, Format("Service not found: %s/%s", service.name, type)));
  } else {
    const auto run = [&](ServiceInstance& instance) { response = work(instance, &meter); };
    // A type that is configured but was not found in the first instance is refused here without
    // waiting for a worker. That gives 503, while an unconfigured type gives 404.
    const WorkEnd end =
        m_routes.contains(type) ? m_pool.Run(m_host.workerWaitMilliseconds, client, kind, run) : WorkEnd::refused;
    if (end != WorkEnd::done) {
      Ignore(AnswerError(response, 503,
                         Format(end == WorkEnd::late ? "The service %s/%s is busy. Try again later."
                                                     : "The service %s/%s is not available.",
                                service.name, type)));
    }
  }
  // Only an explicit true turns the entry off; a missing property does not. Answers with 404 and
  // 503 are logged too.
  if (ServerLogger::WillLog(kLogNotable) && Member<bool>(request.properties, "disableMetering") != true) {
    const std::chrono::duration<double> elapsed = std::chrono::steady_clock::now() - start;
    LogAccess(service.name, type, request, environment, response, meter, kind, elapsed.count());
  }
  return response;
}

// A request without a route still goes to the instance as reading, but without a watch on the
// client.
RestResponse RunningService::Handle(std::string_view type, const RestRequest& request, IPropertySet* environment,
                                    const HasLeft& hasLeft) {
  const Route* route = FindRoute(type, request);
  WorkKind kind = route ? route->kind : WorkKind::reading;
  if (route && route->takesWidth && IsGiven(TryParseJSON(request.input), kPictureWidth)) kind = WorkKind::resizing;
  // An edit runs to its end, whoever still listens.
  ClientWatch watch(route && OnlyReads(kind) ? &hasLeft : nullptr);
  return Serve(type, request, kind, environment, [&](ServiceInstance& instance, RequestMeter* meter) {
    std::optional<SortingLimit> limit;
    // Lives until the work returns, so it covers the second attempt as well.
    if (OnlyReads(kind)) limit.emplace();
    const auto ask = [&] { return instance.Handle(type, request, environment, meter, &watch); };
    RestResponse response = ask();
    // A table that another program has taken away meanwhile fails in many ways. Who asks now is told to try again.
    const bool mayBeSo = OnlyReads(kind) && (response.Status() == 400 || response.Status() == 500);
    // Asks again once at most, and the second answer stands whatever it is. Edits are left out,
    // since a repeated one could take effect twice.
    return mayBeSo && SeesTablesInMaking() ? ask() : std::move(response);
  });
}

// The request made up here serves only the access log, where the operation reads soap.
RestResponse RunningService::HandleMessage(std::string_view type, std::string_view message, IPropertySet* environment) {
  // Only the service can tell what a message does.
  return Serve(type, {.operation = "soap"}, WorkKind::editing, environment,
               [&](ServiceInstance& instance, RequestMeter* meter) {
                 return instance.HandleMessage(type, message, environment, meter);
               });
}

}  // namespace kelvo
