/*
 * Takes one HTTP request from its address to its answer. Answer runs Route, which splits the
 * address and hands it to a listing, an output file, a SOAP message or a REST call. Those branches
 * share the service, account, token and response of the visit: TakeService finds the service,
 * Identify the account, and Admit, which needs both, fills the environment for the service. A REST
 * body is read before Admit, because the token may be in it. Refusals write the response and leave
 * by an exception, which Answer catches.
 */
#include "host/door/visit.h"

#include "base/log.h"
#include "base/markup.h"
#include "base/url_text.h"
#include "com/error_info.h"
#include "host/door/accounts.h"
#include "host/door/answers.h"
#include "host/door/origins.h"
#include "host/door/upload_routes.h"
#include "host/environment.h"
#include "host/host_log.h"
#include "host/service_environment.h"
#include "json/vocabulary.h"
#include "json/writer.h"

namespace kelvo {
namespace {

// Decoded after splitting, so that no element can hide a step in the path.
bool SplitAddress(std::string_view address, std::vector<String>* elements) {
  for (const String& encoded : Split(address, "/", false)) {
    const String& element = elements->emplace_back(PercentDecode(encoded, false));
    // An encoded slash is refused because the elements are joined again later: a%2F..%2Fb is one
    // element here, but would be three steps in a path.
    if (element == "." || element == ".." || element.find_first_of("/\\") != String::npos ||
        HasControlCharacter(element) || !IsUtf8(element)) {
      return false;
    }
  }
  return address.starts_with('/');
}

// Moves the path on only when the name fits, so that callers can try one name after another.
bool Take(std::span<const String>& path, std::string_view name) {
  if (path.empty() || !EqualNoCase(path.front(), name)) return false;
  path = path.subspan(1);
  return true;
}

bool IsNumber(const String& element) { return element.find_first_not_of("0123456789") == String::npos; }

// Answers name a feature by two numbers alone: "3/7/attachments" is "layers/3/features/7/attachments".
std::vector<String> InFull(std::span<const String> path) {
  std::vector<String> elements;
  // Stops at the first element that is no number: "3/query" becomes "layers/3/query", and
  // "layers/3" stays as it is.
  for (const char* collection : {"layers", "features"}) {
    if (path.empty() || !IsNumber(path.front())) break;
    elements.insert(elements.end(), {collection, path.front()});
    path = path.subspan(1);
  }
  elements.insert(elements.end(), path.begin(), path.end());
  return elements;
}

// Any service is taken to offer the map server type, even without an extension for it. CallUploads
// has to allow for that.
bool Offers(const ServiceDefinition& service, std::string_view type) {
  return service.FindExtension(type) || EqualNoCase(type, kMapServerType);
}

}  // namespace

HttpAnswer Visit::Answer() {
  ClearErrorInfo();
  Finish(Guarded([&] { Route(); }), m_response);
  if (!m_hasReachedService && m_response.Status() >= 400) LogRefusal();
  // A listing or an address that was not found has no service, and so no output folder.
  HttpAnswer answer = ToHttp(m_response, m_service ? m_host.OutputFolder(m_service->name) : path());
  answer.isForAll = (answer.status == 200 || answer.status == 304) && IsForAll();
  return answer;
}

void Visit::Route() {
  const auto [address, query] = SplitOnce(m_request.Target(), '?');
  std::vector<String> elements;
  if (!SplitAddress(address, &elements)) Refuse(400, "The address is not valid.");
  // Read before any branch, since a token in the query must be known when the caller is first
  // identified.
  m_parameters.ReadForm(query);
  // Only a view of the elements, which have to live until the branch has returned.
  Path path = elements;
  if (path.empty()) return ListServices({});
  if (Take(path, "output")) return SendOutput(path);
  if (Take(path, "services")) return CallSoap(path);
  if (!Take(path, "rest") || !Take(path, "services")) RefuseUnknown();
  if (path.size() <= 1) return ListServices(path);
  CallRest(path);
}

// All of them, those of a folder, or the types of one.
void Visit::ListServices(Path folder) {
  ReadBody();
  // ReadBody identifies nobody unless the method is POST, and a form may have brought the token
  // only now.
  Identify();
  const String base = BaseUrl();
  // The root is found even when it is empty. A folder is found only through a service that this
  // caller may use, so one that is closed to him answers 404 like one that does not exist.
  bool found = folder.empty();
  JSONWriter writer;
  writer.StartObject();
  writer.StartArray("services");
  for (const ServiceStatus& status : m_container.Services()) {
    const String& name = status.definition->name;
    if (!MayUse(*m_account, *status.definition)) continue;
    // In a name without a folder the part before the slash is the whole name, so "Roads" in the
    // address lists the types of the service Roads.
    if (!folder.empty() && !EqualNoCase(SplitOnce(name, '/').first, folder.front())) continue;
    found = true;
    for (const String& type : status.types) {
      writer.StartObject();
      writer.Write(c_name, name);
      writer.Write(c_type, type);
      writer.Write("url", base + ServiceUrlPath(name, type));
      writer.EndObject();
    }
  }
  writer.EndArray();
  writer.EndObject();
  if (!found) RefuseUnknown();
  AnswerBytes(m_response, writer.TakeText());
}

void Visit::CallRest(Path path) {
  TakeService(path, true);
  const String& type = path.front();
  const std::vector<String> below = InFull(path.subspan(1));
  // From here on the path views the local vector, while the type still refers to the elements that
  // Route holds.
  path = below;
  const bool isUpload = !path.empty() && EqualNoCase(path.front(), "uploads");
  // Has to come before ReadBody, which writes the files to disk as they arrive.
  if (isUpload) m_parameters.SpareDisk();
  ReadBody();
  Admit();

  // The last element may be an operation or part of the resource: "uploads/upload" is the
  // operation upload on "uploads", but "uploads/17" is a resource alone.
  const bool hasOperation =
      isUpload ? IsUploadOperation(path.back()) : m_container.EndsInOperation(m_service->name, type, path);
  const String resource = Join(path.first(path.size() - hasOperation), "/");
  const std::optional<String> askedFormat = Member<String>(m_parameters.Input(), "f");
  const String format = askedFormat.value_or("json");
  const ComPtr<IJSONObject> properties = RequestProperties();
  // Without this, a format left out could not be told from json that was asked for.
  if (!askedFormat) properties->Put("defaultFormat", true);
  RestRequest request{{}, resource, hasOperation ? std::string_view(path.back()) : "", {}, format, properties};
  m_changes = isUpload ? hasOperation : m_container.Changes(m_service->name, type, request);
  // Else a name in the address may be meant to choose them.
  const bool saysWhichRows = !EqualNoCase(request.operation, "calculate") || m_parameters.ChoosesRows();
  // A calculate without a selection keeps its unknown names. A misspelt "wher" in the address then
  // still reaches the service, instead of vanishing and leaving all rows chosen.
  if (m_changes && saysWhichRows) {
    m_parameters.LeaveToGateways(
        [&](std::string_view name) { return m_container.KnowsParameter(m_service->name, name); });
  }
  // Empties the parameters, so whatever looks into them, like ChoosesRows and LeaveToGateways,
  // must come before.
  const String input = m_parameters.TakeInput(m_request);
  request.input = input;
  if (m_changes && MayOnlyRead()) RefuseEdit();
  // Only edits are refused for this; a request that just reads goes on with the last value.
  if (const String& name = m_parameters.Repeated(); m_changes && !name.empty()) {
    Refuse(400, Format("The parameter '%s' comes more than once. %s", ShownName(name), kSeveralValues));
  }
  if (isUpload) return CallUploads(type, request);
  m_hasReachedService = true;
  m_response =
      m_container.Handle(m_service->name, type, request, m_environment, [this] { return m_request.HasClientLeft(); });
}

void Visit::CallUploads(const String& type, const RestRequest& request) {
  // Null for the map server type when it has no extension, since Offers lets that type pass.
  const ExtensionDefinition* extension = m_service->FindExtension(type);
  if (!extension) Fail(AnswerError(m_response, RestErrorKind::CapabilityError));
  // Must stand until the handler has returned, as that takes the caller and the upload folder from
  // its surroundings.
  const RequestScope scope(MakeServiceEnvironment(m_host, *m_service, m_environment), &m_host, m_service.get());
  HandleUploadRequest(*extension, request, m_response);
}

void Visit::CallSoap(Path path) {
  TakeService(path, true);
  if (path.size() != 1) RefuseUnknown();
  if (m_request.Method() != "POST") Refuse(405, "A SOAP message comes by POST.");
  // Comes before the message is read, so a token counts only in the header or the query here.
  Admit();
  // Only the service can tell what a message does.
  if (MayOnlyRead()) {
    // Must follow Admit, which makes the property set anew.
    ThrowIfFailed(m_environment->SetProperty(c_portalPrivileges, ""));
    ThrowIfFailed(m_environment->SetProperty(c_isServiceOwner, "false"));
  }
  const String message = m_parameters.ReadBytes(m_request);
  m_hasReachedService = true;
  m_response = m_container.HandleMessage(m_service->name, path.front(), message, m_environment);
}

void Visit::SendOutput(Path path) {
  TakeService(path, false);
  Admit();
  const auto file = FindInside(m_host.OutputFolder(m_service->name), Join(path, "/"));
  std::error_code ignored;
  // With an error code, a file that cannot be examined gives a 404 too, instead of an exception.
  if (!file || !std::filesystem::is_regular_file(*file, ignored)) RefuseUnknown();
  AnswerWithFile(m_response, *file);
}

// A name has one element or two; at least one more follows it.
void Visit::TakeService(Path& path, bool typeFollows) {
  const ExtensionType* lacking = nullptr;
  // The longer name goes first: "a/b/MapServer" is the service "a/b" if there is one with that
  // type, and only otherwise the type "b" of a service "a".
  for (const size_t length : {2U, 1U}) {
    if (path.size() <= length) continue;
    m_service = m_container.FindService(Join(path.first(length), "/"));
    if (!m_service) continue;
    if (!typeFollows || Offers(*m_service, path[length])) {
      path = path.subspan(length);
      return;
    }
    lacking = m_host.FindType(path[length]);
  }
  // A service may have been found without the type asked for, and must not pass for the one
  // addressed.
  m_service = nullptr;
  if (!lacking || lacking->needs.empty()) RefuseUnknown();
  RefuseUnknown(
      {Format("%s needs a writable file, prepared with %s in its plan. A host configuration that names "
              "extensions must name it too.",
              lacking->name, lacking->needs)});
}

// The caller is checked first, as far as the head tells who it is.
void Visit::ReadBody() {
  if (m_request.Method() != "POST") return;
  Identify();
  if (m_service && !MayUse(*m_account, *m_service)) m_parameters.AwaitToken();
  // This one judges the account; the method of the same name judges how the request came.
  if (m_service && kelvo::MayOnlyRead(*m_account, *m_service)) {
    // With a token in the head the account is settled. Without one, the body may still name a
    // better one, so its files are only in doubt.
    m_token.empty() ? m_parameters.DoubtFiles() : m_parameters.KnowReader();
  }
  m_parameters.ReadBody(m_request);
}

// A token in the header wins over one among the parameters. Called again after the body, which may
// have brought another token.
void Visit::Identify() {
  constexpr std::string_view kScheme = "Bearer ";
  const std::string_view authorization = m_request.Header("Authorization");
  m_token = StartsWithNoCase(authorization, kScheme) ? Trim(authorization.substr(kScheme.size()))
                                                     : std::string_view(m_parameters.Token());
  m_account = &kelvo::Identify(m_host, m_token, m_response);
}

// Needs the service that TakeService has set.
void Visit::Admit() {
  Identify();
  if (!MayUse(*m_account, *m_service)) Refuse(401, "This service needs a token.");
  m_environment = MakePropertySet({});
  const auto tell = [&](const char* key, const Variant& value) {
    ThrowIfFailed(m_environment->SetProperty(key, value));
  };
  DescribeCaller(*m_account, *m_service, m_environment);
  tell(c_requestContextUrl, BaseUrl());
  // Callers without an account are told apart by their address.
  tell(kClientKey, m_account->user.empty() ? m_request.ClientAddress() : m_account->user);
  if (!m_service->webhooks.empty()) tell(kHostUrlKey, m_host.Url(m_request.Port()));
  tell(c_requestContextToken, String(m_token));
  tell(c_requestContextReferer, String(m_request.Header("Referer")));
}

// HEAD may only read even with a token; the other signs count only without one. RefuseEdit has a
// message for each, so a new sign needs one there.
bool Visit::MayOnlyRead() const {
  return m_request.Method() == "HEAD" ||
         (m_token.empty() &&
          (IsOpenedLink(m_request) || IsFromForeignPage(m_request, m_host) || IsUnderForeignName(m_request, m_host)));
}

// What a token has opened is for its holder alone.
bool Visit::IsForAll() const { return m_request.Method() == "GET" && m_token.empty() && !m_changes; }

String Visit::BaseUrl() {
  if (!m_host.publicUrl.empty()) return m_host.publicUrl;
  // It comes back in addresses of answers, so it must be nothing but a host and a port.
  const std::string_view host = m_request.Header("Host");
  // As simple health checks ask.
  if (host.empty()) return m_host.Url(m_request.Port());
  // Encoding must leave the host unchanged: "[::1]:8080" passes, as colons and brackets are
  // exempt, but "a/b" would become "a%2Fb" and is refused.
  if (PercentEncode(host, ":[]") != host) Refuse(400, "The Host header is not valid.");
  return (m_host.certificate.empty() ? "http://" : "https://") + String(host);
}

ComPtr<IJSONObject> Visit::RequestProperties() const {
  const auto properties = MakeJSONObject();
  properties->Put("aggregate", false);
  if (std::string_view tag = m_request.Header("If-None-Match"); !tag.empty()) {
    // The mark of a weak tag and the quotes go, so W/"abc" is passed on as abc.
    if (tag.starts_with("W/")) tag.remove_prefix(2);
    properties->Put(kRestEntityTag, Replace(tag, "\"", ""));
  }
  if (const std::string_view since = m_request.Header(kRestIfModifiedSince); !since.empty()) {
    properties->Put(kRestIfModifiedSince, since);
  }
  return properties;
}

// Services log what they answer themselves. The query may hold a token.
void Visit::LogRefusal() const {
  if (!ServerLogger::WillLog(kLogNotable)) return;
  ServerLogger::LogMessage(kLogNotable, "Access", kHostAccessCode,
                           Format("path=%s status=%d client=%s", SplitOnce(m_request.Target(), '?').first,
                                  m_response.Status(), m_request.ClientAddress()));
}

void Visit::Refuse(int32_t status, std::string_view message) { Fail(AnswerError(m_response, status, message)); }

// Expects that MayOnlyRead holds and looks for the reason in the same order.
void Visit::RefuseEdit() {
  if (m_request.Method() == "HEAD") Refuse(403, "A HEAD request changes nothing.");
  if (IsOpenedLink(m_request)) Refuse(403, "A link that is opened changes nothing. Send this by POST.");
  if (IsFromForeignPage(m_request, m_host))
    Refuse(403, "A page of another origin needs a token to edit, or its origin in allowedOrigins.");
  // Only the foreign name is left as a reason here.
  Refuse(403, Format("Under the name '%s' this server takes edits only with a token. If the name is its own, put it "
                     "into publicUrl.",
                     m_request.Header("Host")));
}

void Visit::RefuseUnknown(std::vector<String> details) {
  // The query stays out of the text, since it may hold a token.
  const String text = Format("Not found: %s", SplitOnce(m_request.Target(), '?').first);
  Fail(AnswerError(m_response, 404, text, {.details = std::move(details)}));
}

}  // namespace kelvo
