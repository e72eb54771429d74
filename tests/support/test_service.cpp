/*
 * Runs a service inside the test process, without HTTP, and turns its responses into Answers.
 * Start builds a host and a service definition from the options and creates the instance from
 * them. Ask, AskSibling and Send pass requests to that instance with a fresh environment and
 * meter, and AnswerOf unpacks what comes back. JsonAt reads single values out of JSON by path.
 * CapturedLog collects log lines through one sink that all captures share.
 */
#include "support/test_service.h"

#include <algorithm>
#include <stdexcept>

#include "base/log.h"
#include "base/sqlite.h"
#include "base/text.h"
#include "host/service_environment.h"
#include "host/state/databases.h"
#include "json/vocabulary.h"
#include "module/class_identity.h"
#include "service/graphic_orvane.h"

namespace kelvo::test {
namespace {

constexpr char kType[] = "Orvane";

// The captures alive now, the innermost last. Each line goes to all of them, so an outer capture
// also sees what an inner one does.
std::vector<std::vector<String>*> g_captures;

// Only arrays and objects write themselves as JSON, so the value goes into an array whose brackets
// are cut off again: 5 becomes "[5]" and then "5".
String TextOfValue(const Variant& value) {
  if (value.IsText()) return String(value.Text());
  const ComPtr<IJSONArray> wrapper = MakeJSONArray();
  wrapper->Put(value);
  const String text = wrapper->ToText();
  return text.substr(1, text.size() - 2);
}

String Follow(const Variant& value, std::string_view path) {
  if (path.empty()) return TextOfValue(value);
  const auto [step, rest] = SplitOnce(path, '/');
  const auto array = query<IJSONArray>(value.Object());
  const auto object = query<IJSONObject>(value.Object());
  if (array && step == "*") {
    std::vector<String> found;
    for (int32_t i = 0; i < array->Count(); ++i) found.push_back(Follow(array->GetVariant(i), rest));
    return Join(found, ",");
  }
  // A step that is no number becomes -1 for an array; an object takes the step as its key.
  const auto index = static_cast<int32_t>(ParseInteger(step).value_or(-1));
  const Variant next = array ? array->GetVariant(index) : object ? object->GetVariant(step) : Variant();
  // Only VT_EMPTY is absent. A value that is neither array nor object has no next step, so a path
  // that goes on beyond it ends here too.
  return next.Type() == VT_EMPTY ? "absent" : Follow(next, rest);
}

Answer AnswerOf(const RestResponse& response, RequestMeter meter) {
  Answer answer = {.status = response.Status(),
                   .body = String(response.body.Bytes()),
                   .properties = response.properties,
                   .meter = std::move(meter)};
  // Wrapped because Answer keeps an object: the first element of a bare array is found at
  // "items/0".
  const String document = answer.body.starts_with('[') ? Format(R"({"items": %s})", answer.body) : answer.body;
  if (document.starts_with('{')) answer.json = TryParseJSON(document);
  if (const auto error = Member<ComPtr<IJSONObject>>(answer.json, "error")) {
    // An error without an extended code still sets a result, E_ANSWERED, so that it differs from
    // an error that names its own.
    answer.result = ResultOf(Member<int32_t>(*error, "extendedCode").value_or(E_ANSWERED));
  }
  return answer;
}

// With the members that a test need not write.
String WriteMap(const String& text, const path& database, const path& folder) {
  // What the text itself gives is kept, so a test can name another database.
  const ComPtr<IJSONObject> map = ParseJSON(text);
  if (map->Kind("kelvoMap") == JSONKind::absent) map->Put("kelvoMap", 1);
  if (map->Kind("database") == JSONKind::absent) map->Put("database", database.string());
  const String document = map->ToText();
  const path file = folder / "test.map.json";
  WriteWholeFile(file, document);
  return file;
}

}  // namespace

String JsonAt(IJSONObject* json, std::string_view path) { return json ? Follow(ComPtr(json), path) : "absent"; }

// Captures may be nested, but must end in reverse order, since each restores the level that it
// found.
CapturedLog::CapturedLog(int32_t level) : m_outerLevel(LogLevel()) {
  SetLogLevel(level);
  // No sink is set while the list changes, because the sink walks through that list.
  SetLogSink({});
  g_captures.push_back(&m_lines);
  SetLogSink([](std::string_view line) {
    for (std::vector<String>* lines : g_captures) lines->emplace_back(line);
  });
}

CapturedLog::~CapturedLog() {
  SetLogLevel(m_outerLevel);
  // Only the last capture takes the sink away; the others still need it.
  if (g_captures.size() == 1) SetLogSink({});
  std::erase(g_captures, &m_lines);
}

std::vector<String> CapturedLog::Texts(int32_t upToLevel) const {
  std::vector<String> texts;
  for (const String& line : m_lines) {
    const ComPtr<IJSONObject> entry = ParseJSON(line);
    // An entry without a level is taken as well, since an empty optional compares as less than any
    // number.
    if (Member<int32_t>(entry, "level") <= upToLevel) texts.push_back(Member<String>(entry, "text").value_or(""));
  }
  return texts;
}

void CapturedLog::Clear() { m_lines.clear(); }

TestService::TestService(const TestGeodatabase& data, ServiceOptions options)
    : TestService(path(data.Path()), std::move(options)) {}

// Without a map in the options the file itself is served; otherwise a map document is written to
// the state folder and served in its place.
TestService::TestService(const path& file, ServiceOptions options) : caller(options.caller) {
  Start(options.map.empty() ? file.string() : WriteMap(options.map, file, m_state.Path()), options);
}

// The host has to know every extension type before the instance is created, so a sibling is
// entered twice: in the host with its class, and in the definition with its capabilities.
void TestService::Start(const String& map, const ServiceOptions& options) {
  m_host.state = m_state.Path();
  m_host.deployment = options.deployment;
  m_host.extensionTypes = {{.name = kType, .classId = orvane::kGraphicOrvaneClass.id}};
  ServiceDefinition definition = {.name = "test",
                                  .map = map,
                                  .properties = options.mapProperties,
                                  .extensions = {{kType, options.capabilities, options.properties}}};
  for (const Sibling& sibling : options.siblings) {
    m_host.extensionTypes.push_back({.name = sibling.type, .classId = sibling.classId});
    definition.extensions.push_back({sibling.type, sibling.capabilities});
  }
  if (!options.webhookEvents.empty()) definition.webhooks = {{"https://example.org/hook", options.webhookEvents}};
  m_instance = ServiceInstance::Create(m_host, definition);
}

// Built for each request from the current members, so it follows the caller and the base address
// of that moment.
ComPtr<IPropertySet> TestService::Environment() const {
  Settings facts = {{c_requestContextUrl, baseUrl},
                    {c_serverLoggedInUser, caller.user},
                    {c_isServiceOwner, caller.isOwner ? "true" : "false"}};
  // Left out when not set, which a service can tell from an empty list of privileges.
  if (caller.privileges) facts[c_portalPrivileges] = *caller.privileges;
  return MakePropertySet(facts);
}

Answer TestService::Ask(std::string_view resource, std::string_view operation, std::string_view input,
                        std::string_view format) {
  return AskSibling(kType, resource, operation, input, format);
}

Answer TestService::AskSibling(std::string_view type, std::string_view resource, std::string_view operation,
                               std::string_view input, std::string_view format) {
  const ComPtr<IJSONObject> properties = ParseJSON(requestProperties);
  // Passed to the instance during the request, then moved into the answer, so that its figures
  // belong to this request alone.
  RequestMeter meter;
  const RestResponse response =
      m_instance->Handle(type, {{}, resource, operation, input, format, properties}, Environment(), &meter);
  return AnswerOf(response, std::move(meter));
}

// The whole message goes to the instance in place of a resource and an operation; caller and
// environment are the same as for Ask.
Answer TestService::Send(std::string_view message) {
  RequestMeter meter;
  const RestResponse response = m_instance->HandleMessage(kType, message, Environment(), &meter);
  return AnswerOf(response, std::move(meter));
}

String TestService::Failure() const { return Join(m_instance->Failures(), " "); }

// The reference belongs to the instance and must not outlive this object. If the extension is not
// there, the exception carries the recorded failures and the log texts up to kLogDegraded.
orvane::GraphicOrvane& TestService::Service() const {
  auto* service = dynamic_cast<orvane::GraphicOrvane*>(m_instance->Find(kType));
  if (!service) throw std::runtime_error(Failure() + " " + Join(log.Texts(kLogDegraded), " "));
  return *service;
}

// Reads the host's database directly, in the order of the ids, and leaves the messages in the
// queue, so a second call gives them again.
std::vector<ComPtr<IJSONObject>> TestService::QueuedWebhooks() const {
  SqliteStatement rows(OpenHostDatabase(HostDatabaseFile(m_host)), "SELECT body FROM webhook_message ORDER BY id");
  std::vector<ComPtr<IJSONObject>> messages;
  while (rows.Next()) messages.emplace_back() = ParseJSON(rows.Text(0));
  return messages;
}

}  // namespace kelvo::test
