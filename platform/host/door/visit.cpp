#include "host/door/visit.h"

#include "base/url_text.h"
#include "com/error_info.h"
#include "host/door/accounts.h"
#include "host/door/answers.h"
#include "host/door/origins.h"
#include "host/door/upload_routes.h"
#include "host/environment.h"
#include "host/service_environment.h"
#include "json/vocabulary.h"
#include "json/writer.h"

namespace kelvo {
namespace {

// Decoded after splitting, so that no element can hide a step in the path.
bool SplitAddress(std::string_view address, std::vector<String>* elements) {
  for (const String& encoded : Split(address, "/", false)) {
    const String& element = elements->emplace_back(PercentDecode(encoded, false));
    if (element == "." || element == ".." || element.find_first_of("/\\") != String::npos ||
        HasControlCharacter(element) || !IsUtf8(element)) {
      return false;
    }
  }
  return address.starts_with('/');
}

bool Take(std::span<const String>& path, std::string_view name) {
  if (path.empty() || !EqualNoCase(path.front(), name)) return false;
  path = path.subspan(1);
  return true;
}

bool IsNumber(const String& element) { return element.find_first_not_of("0123456789") == String::npos; }

// Answers name a feature by two numbers alone: "3/7/attachments" is "layers/3/features/7/attachments".
std::vector<String> InFull(std::span<const String> path) {
  std::vector<String> elements;
  for (const char* collection : {"layers", "features"}) {
    if (path.empty() || !IsNumber(path.front())) break;
    elements.insert(elements.end(), {collection, path.front()});
    path = path.subspan(1);
  }
  elements.insert(elements.end(), path.begin(), path.end());
  return elements;
}

bool Offers(const ServiceDefinition& service, std::string_view type) {
  return service.FindExtension(type) || EqualNoCase(type, kMapServerType);
}

}  // namespace

HttpAnswer Visit::Answer() {
  ClearErrorInfo();
  Ignore(Finish(Guarded([&] { return Route(); }), m_response));
  return ToHttp(m_response, m_service ? m_host.OutputFolder(m_service->name) : path());
}

HRESULT Visit::Route() {
  const auto [address, query] = SplitOnce(m_request.Target(), '?');
  std::vector<String> elements;
  if (!SplitAddress(address, &elements)) return AnswerError(m_response, 400, "The address is not valid.");
  RETURN_IF_FAILED(m_parameters.ReadForm(query));
  Path path = elements;
  if (path.empty()) return ListServices({});
  if (Take(path, "output")) return SendOutput(path);
  if (Take(path, "services")) return CallSoap(path);
  if (!Take(path, "rest") || !Take(path, "services")) return NotFound();
  return path.size() <= 1 ? ListServices(path) : CallRest(path);
}

// All of them, those of a folder, or the types of one.
HRESULT Visit::ListServices(Path folder) {
  String base;
  RETURN_IF_FAILED(ReadBody());
  RETURN_IF_FAILED(Identify());
  RETURN_IF_FAILED(BaseUrl(&base));
  bool found = folder.empty();
  JSONWriter writer;
  writer.StartObject();
  writer.StartArray("services");
  for (const ServiceStatus& status : m_container.Services()) {
    const String& name = status.definition->name;
    if (!MayUse(*m_account, *status.definition)) continue;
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
  return found ? AnswerBytes(m_response, writer.TakeText()) : NotFound();
}

HRESULT Visit::CallRest(Path path) {
  RETURN_IF_FAILED(TakeService(path, true));
  const String& type = path.front();
  const std::vector<String> below = InFull(path.subspan(1));
  path = below;
  RETURN_IF_FAILED(ReadBody());
  RETURN_IF_FAILED(Admit());

  const bool isUpload = !path.empty() && EqualNoCase(path.front(), "uploads");
  const bool hasOperation =
      isUpload ? IsUploadOperation(path.back()) : m_container.EndsInOperation(m_service->name, type, path);
  const String resource = Join(path.first(path.size() - hasOperation), "/");
  const std::optional<String> askedFormat = Member<String>(m_parameters.Input(), "f");
  const String format = askedFormat.value_or("json");
  const ComPtr<IJSONObject> properties = RequestProperties();
  if (!askedFormat) properties->Put("defaultFormat", true);
  String input;
  RETURN_IF_FAILED(m_parameters.TakeInput(&input));

  const RestRequest request{{}, resource, hasOperation ? std::string_view(path.back()) : "", input, format, properties};
  if (MayOnlyRead() && (isUpload ? hasOperation : m_container.Changes(m_service->name, type, request)))
    return RefuseEdit();
  return isUpload ? CallUploads(type, request)
                  : m_container.Handle(m_service->name, type, request, m_environment, &m_response,
                                       [this] { return m_request.HasClientLeft(); });
}

HRESULT Visit::CallUploads(const String& type, const RestRequest& request) {
  const ExtensionDefinition* extension = m_service->FindExtension(type);
  if (!extension) return AnswerError(m_response, RestErrorKind::CapabilityError);
  const RequestScope scope(MakeServiceEnvironment(m_host, *m_service, m_environment), &m_host, m_service.get());
  return HandleUploadRequest(*extension, request, &m_response);
}

HRESULT Visit::CallSoap(Path path) {
  RETURN_IF_FAILED(TakeService(path, true));
  if (path.size() != 1) return NotFound();
  if (m_request.Method() != "POST") return AnswerError(m_response, 405, "A SOAP message comes by POST.");
  String message;
  RETURN_IF_FAILED(Admit());
  // Only the service can tell what a message does.
  if (MayOnlyRead()) {
    RETURN_IF_FAILED(m_environment->SetProperty(c_portalPrivileges, ""));
    RETURN_IF_FAILED(m_environment->SetProperty(c_isServiceOwner, "false"));
  }
  RETURN_IF_FAILED(m_parameters.ReadBytes(m_request, &message));
  return m_container.HandleMessage(m_service->name, path.front(), message, m_environment, &m_response);
}

HRESULT Visit::SendOutput(Path path) {
  RETURN_IF_FAILED(TakeService(path, false));
  RETURN_IF_FAILED(Admit());
  kelvo::path file;
  std::error_code ignored;
  if (Failed(ResolveInside(m_host.OutputFolder(m_service->name), Join(path, "/"), &file)) ||
      !std::filesystem::is_regular_file(file, ignored)) {
    return NotFound();
  }
  AnswerWithFile(m_response, file);
  return S_OK;
}

// A name has one element or two; at least one more follows it.
HRESULT Visit::TakeService(Path& path, bool typeFollows) {
  for (const size_t length : {2U, 1U}) {
    if (path.size() <= length) continue;
    m_service = m_container.FindService(Join(path.first(length), "/"));
    if (m_service && (!typeFollows || Offers(*m_service, path[length]))) {
      path = path.subspan(length);
      return S_OK;
    }
  }
  m_service = nullptr;
  return NotFound();
}

// The caller is checked first, as far as the head tells who it is.
HRESULT Visit::ReadBody() {
  if (m_request.Method() != "POST") return S_OK;
  RETURN_IF_FAILED(Identify());
  if (m_service && !MayUse(*m_account, *m_service)) m_parameters.AwaitToken();
  if (m_service && kelvo::MayOnlyRead(*m_account, *m_service)) m_parameters.DoubtFiles();
  return m_parameters.ReadBody(m_request);
}

HRESULT Visit::Identify() {
  constexpr std::string_view kScheme = "Bearer ";
  const std::string_view authorization = m_request.Header("Authorization");
  m_token = StartsWithNoCase(authorization, kScheme) ? Trim(authorization.substr(kScheme.size()))
                                                     : std::string_view(m_parameters.Token());
  return kelvo::Identify(m_host, m_token, m_response, &m_account);
}

HRESULT Visit::Admit() {
  RETURN_IF_FAILED(Identify());
  if (!MayUse(*m_account, *m_service)) return AnswerError(m_response, 401, "This service needs a token.");
  String base;
  RETURN_IF_FAILED(BaseUrl(&base));
  RETURN_IF_FAILED(CreatePropertySet(m_environment.Out()));
  DescribeCaller(*m_account, *m_service, m_environment);
  RETURN_IF_FAILED(m_environment->SetProperty(c_requestContextUrl, base));
  RETURN_IF_FAILED(
      m_environment->SetProperty(kClientKey, m_account->user.empty() ? m_request.ClientAddress() : m_account->user));
  if (!m_service->webhooks.empty()) {
    RETURN_IF_FAILED(m_environment->SetProperty(kHostUrlKey, m_host.Url(m_request.Port())));
  }
  RETURN_IF_FAILED(m_environment->SetProperty(c_requestContextToken, String(m_token)));
  return m_environment->SetProperty(c_requestContextReferer, String(m_request.Header("Referer")));
}

bool Visit::MayOnlyRead() const {
  return m_request.Method() == "HEAD" ||
         (m_token.empty() && (IsFromForeignPage(m_request, m_host) || IsUnderForeignName(m_request, m_host)));
}

HRESULT Visit::RefuseEdit() {
  if (m_request.Method() == "HEAD") return AnswerError(m_response, 403, "A HEAD request changes nothing.");
  if (IsFromForeignPage(m_request, m_host)) {
    return AnswerError(m_response, 403,
                       "A page of another origin needs a token to edit, or its origin in allowedOrigins.");
  }
  return AnswerError(m_response, 403,
                     Format("Under the name '%s' this server takes edits only with a token. If the name is its own, "
                            "put it into publicUrl.",
                            m_request.Header("Host")));
}

HRESULT Visit::BaseUrl(String* url) {
  *url = m_host.publicUrl;
  if (!url->empty()) return S_OK;
  // It comes back in addresses of answers, so it must be nothing but a host and a port.
  const std::string_view host = m_request.Header("Host");
  if (host.empty() || PercentEncode(host, ":[]") != host) {
    return AnswerError(m_response, 400, "The Host header is missing or not valid.");
  }
  *url = (m_host.certificate.empty() ? "http://" : "https://") + String(host);
  return S_OK;
}

HRESULT Visit::NotFound() {
  return AnswerError(m_response, 404, Format("Not found: %s", SplitOnce(m_request.Target(), '?').first));
}

ComPtr<IJSONObject> Visit::RequestProperties() const {
  const auto properties = MakeJSONObject();
  properties->Put("aggregate", false);
  if (std::string_view tag = m_request.Header("If-None-Match"); !tag.empty()) {
    if (tag.starts_with("W/")) tag.remove_prefix(2);
    properties->Put(kRestEntityTag, Replace(tag, "\"", ""));
  }
  if (const std::string_view since = m_request.Header(kRestIfModifiedSince); !since.empty()) {
    properties->Put(kRestIfModifiedSince, since);
  }
  return properties;
}

}  // namespace kelvo
