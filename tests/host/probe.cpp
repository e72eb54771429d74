/*
 * Gives the host two classes, an extension and a configuration factory, through which a test
 * steers and watches it. The host creates their objects itself, so they find the running test
 * through g_test: requests run its handler or are echoed, and lifecycle calls are recorded as
 * events for the test to take. The fixture's constructor only prepares a configuration, which a
 * test may change before Start or Open puts it to use.
 */
#include "host/probe.h"

#include <thread>

#include "com/class_table.h"
#include "com/error_info.h"
#include "host/environment.h"
#include "json/vocabulary.h"
#include "json/writer.h"
#include "xml/message.h"

namespace kelvo::test {
namespace {

// Each fixture puts itself here and nothing clears it, so no object may call in after its fixture
// is gone. The destructor ends the container for that reason.
ProbeHost* g_test = nullptr;

void Echo(RestCall& call) {
  JSONWriter writer;
  writer.StartObject();
  writer.Write("resource", call.request.resource);
  writer.Write("operation", call.route.operation);
  writer.Write("format", call.request.format);
  writer.Write("capabilities", call.request.capabilities);
  writer.Write("user", CurrentCaller().user);
  writer.Write("isOwner", CurrentCaller().isOwner);
  writer.Write("mayEdit", !CurrentCaller().hasPrivileges || CurrentCaller().mayEdit);
  writer.Write("url", ServiceUrl("Probe"));
  // Raw text goes in unescaped, so the input must be JSON already. An empty one would spoil the
  // object and becomes "{}".
  writer.WriteRaw("input", call.request.input.empty() ? "{}" : call.request.input);
  writer.EndObject();
  AnswerBytes(call.response, writer.TakeText());
}

class Probe;

// The choice is made at each call, so a test may set `handler` after the host has started, before
// it sends a request.
void Handle(ServerCall<Probe>& call) { g_test->handler ? g_test->handler(call) : Echo(call); }

// The handler is the same throughout; the routes differ in their path and in whom they admit.
constexpr Route<Probe> kRoutes[] = {{"", "", Handle, kEverybody},           {"", "run", Handle, kEverybody},
                                    {"", "query", Handle, kEverybody},      {"things", "", Handle, kEverybody},
                                    {"things", "add", Handle, Editors("")}, {"things", "borrow", Handle, Holders("")},
                                    {"things/*", "", Handle, kEverybody},   {"things/*", "run", Handle, kEverybody}};

class Probe : public Object<ServerObjectBase, IServerObjectExtension, IObjectActivate> {
 public:
  Probe() : Object("Probe", "Query", RestDispatcher(*this, kRoutes, nullptr)) {}

  HRESULT Init(IServerObjectHelper* given) noexcept override {
    helper = given;
    return S_OK;
  }
  HRESULT Construct(IPropertySet* properties) noexcept override {
    m_name = Property<String>(properties, "name").value_or("probe");
    // Noted before the refusal, so that a test also sees the construction of an object that fails.
    Ignore(Note("construct"));
    return Property<String>(properties, "broken") == "true" ? Refuse(E_FAIL, "Broken on purpose.") : S_OK;
  }
  HRESULT Shutdown() noexcept override {
    ComPtr<IUnknown> map;
    // The map service must still be within reach during shutdown, so it is asked for before the
    // helper is let go.
    EXPECT_OK(helper->GetServerObject(map.Out()));
    helper = nullptr;
    return Note("shutdown");
  }
  HRESULT Activate() noexcept override { return g_test->activate ? g_test->activate() : S_OK; }
  HRESULT Deactivate() noexcept override {
    ClearErrorInfo();
    // Noted only where the test has set `activate`, so that other tests find no such events in
    // their lists.
    return g_test->activate ? Note("deactivate") : S_OK;
  }
  HRESULT HandleMessage(std::string_view capabilities, const SoapMessage& request, SoapMessage* response) override {
    if (request.name != "GetCapabilities") return ServerObjectBase::HandleMessage(capabilities, request, response);
    return response->parameters->Add("Result", String(capabilities));
  }

  ComPtr<IServerObjectHelper> helper;

 private:
  HRESULT Note(const char* event) {
    // The host must make its lifecycle calls on the thread that created the object, which m_thread
    // remembers.
    EXPECT_EQ(std::this_thread::get_id(), m_thread);
    g_test->Record(m_name + " " + event);
    return S_OK;
  }

  String m_name;
  std::thread::id m_thread = std::this_thread::get_id();
};

class Factory : public Object<IConfigurationFactory> {
 public:
  HRESULT OnStart(IUnknown*, IPropertySet* configuration) noexcept override { return Note("start", configuration); }
  HRESULT OnRemoveEx(IUnknown*, IPropertySet* configuration) noexcept override { return Note("remove", configuration); }

 private:
  static HRESULT Note(const char* event, IPropertySet* configuration) {
    const auto own = Property<ComPtr<IPropertySet>>(configuration, kMapServerFactoryKey).value_or(nullptr);
    // Only the file's name is recorded, as its temporary folder is not known beforehand.
    g_test->Record(Format("%s %s %s", event, Property<String>(configuration, "CfgName").value_or(""),
                          path(Property<String>(own, "filePath").value_or("")).filename().string()));
    return S_OK;
  }
};

// The fixture refers to these by index, [0] for the extension and [1] for the factory, so their
// order counts.
constexpr ClassInfo kClasses[] = {
    {"0E6F4C52-9B1D-4A37-8C60-5D2E7F13A9B4"_guid, "Probe", nullptr, nullptr, false, CreateInstanceOf<Probe>},
    {"7A31D8E0-46C5-4B92-A1F7-E83B0C6D5492"_guid, "Factory", nullptr, nullptr, false, CreateInstanceOf<Factory>}};

}  // namespace

ProbeHost::ProbeHost() {
  // Static, because a fixture is built for each test but the classes are registered once per
  // process.
  static const ClassRegistration registration(kClasses);
  g_test = this;
  SetLogLevel(0);
  const path map = folder.Path() / "town.map.json";
  WriteWholeFile(map, R"({"kelvoMap": 1, "name": "Town", "layers": []})");
  // Port 0 lets the system choose a free one; Open asks the door which it became.
  configuration.port = 0;
  configuration.workers = 1;
  configuration.state = folder.Path() / "state";
  configuration.extensionTypes = {{"Probe", "", kClasses[0].id, {kClasses[1].id}, "Query,Uploads"},
                                  {"Sibling", "", kClasses[0].id, {}, "Edit"}};
  configuration.services.push_back({.map = map});
  Must(CreatePropertySet(environment.Out()));
  Must(environment->SetProperty(c_requestContextUrl, "http://example.org"));
}

ProbeHost::~ProbeHost() {
  // The door goes first, as it was made on the container. The container cannot be left to the
  // implicit destruction: m_mutex and m_events are declared after it and would be gone when its
  // objects record their shutdown.
  door.reset();
  container.reset();
}

void ProbeHost::Record(String event) {
  std::lock_guard lock(m_mutex);
  m_events.push_back(std::move(event));
}

std::vector<String> ProbeHost::TakeEvents() {
  std::lock_guard lock(m_mutex);
  return std::exchange(m_events, {});
}

void ProbeHost::Start() { container = Container::Start(configuration); }

HttpClient ProbeHost::Open() {
  Start();
  door = std::make_unique<HttpDoor>(*container, configuration);
  return HttpClient(Format("%s://127.0.0.1:%d", configuration.certificate.empty() ? "http" : "https", door->Port()));
}

// Asks the container directly, without HTTP, so it needs Start but no door. The request carries
// `environment`, where a test can set properties beforehand.
HttpResult ProbeHost::Ask(std::string_view resource, std::string_view operation, std::string_view input,
                          std::string_view type) {
  const RestResponse response =
      container->Handle("town", type, {"Everything", resource, operation, input, "json"}, environment);
  return {.status = response.Status(), .body = String(response.body.Bytes())};
}

// The cast is unchecked: it holds only for calls that came through the routes of Probe.
ServerObjectBase* ServerOf(const RestCall& call) { return &static_cast<const ServerCall<Probe>&>(call).server; }

ComPtr<IUnknown> MapOf(const RestCall& call) {
  ComPtr<IUnknown> map;
  Must(static_cast<const ServerCall<Probe>&>(call).server.helper->GetServerObject(map.Out()));
  return map;
}

bool Eventually(const std::function<bool()>& holds) {
  // 6000 pauses of 5 ms make 30 seconds, to which the time spent in `holds` is added.
  for (int tries = 0; tries < 6000; ++tries) {
    if (holds()) return true;
    std::this_thread::sleep_for(std::chrono::milliseconds(5));
  }
  return false;
}

}  // namespace kelvo::test
