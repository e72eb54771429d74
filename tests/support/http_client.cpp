/*
 * Sends requests to a server under test, by libcurl or over a bare socket. HttpClient's Get and
 * Post methods set what is particular to them on one curl handle and end in Perform, which adds
 * the common options, runs the request and resets the handle. HttpResult then gives status,
 * headers and parts of a JSON body. RawConnection is for bytes that a proper client would not
 * send.
 */
#include "support/http_client.h"

#include <arpa/inet.h>
#include <curl/curl.h>
#include <sys/socket.h>
#include <unistd.h>

#include <algorithm>
#include <stdexcept>

#include "base/url_text.h"
#include "json/writer.h"

namespace kelvo::test {
namespace {

// For curl it limits the whole transfer, for a raw socket each single wait for bytes.
constexpr long kPatienceSeconds = 120;

String FormText(const Parameters& parameters) {
  std::vector<String> fields;
  for (const auto& [name, value] : parameters) fields.push_back(PercentEncode(name) + "=" + PercentEncode(value));
  return Join(fields, "&");
}

// Curl may deliver a body in many pieces, hence the append. Returning another number than it
// passed would abort the transfer.
size_t TakeBody(char* bytes, size_t, size_t size, void* result) {
  static_cast<HttpResult*>(result)->body.append(bytes, size);
  return size;
}

size_t TakeHeader(char* bytes, size_t, size_t size, void* result) {
  const auto [name, value] = SplitOnce({bytes, size}, ':');
  // The status line and the blank line at the end have no colon and are passed over. Of a repeated
  // header the last value stays.
  if (value.data()) static_cast<HttpResult*>(result)->headers[String(name)] = Trim(value);
  return size;
}

CURL* NewHandle() {
  // Curl must be set up once before the first handle; a static local does that even when several
  // threads make clients.
  static const CURLcode started = curl_global_init(CURL_GLOBAL_DEFAULT);
  return started == CURLE_OK ? curl_easy_init() : nullptr;
}

}  // namespace

String HttpResult::Header(const String& name) const {
  const auto found = headers.find(name);
  return found == headers.end() ? String() : found->second;
}

ComPtr<IJSONObject> HttpResult::Json() const {
  if (ComPtr<IJSONObject> json = body.empty() ? nullptr : TryParseJSON(body)) return json;
  throw std::runtime_error("No JSON object: " + body.substr(0, 300));
}

// Walks down one step at a time, by name in an object and by number in an array: in
// {"layers":[{"id":3}]} the path "layers/0/id" gives "3". Text comes without quotes, other values
// as JSON.
String HttpResult::At(std::string_view path) const {
  Variant value = Json();
  for (const String& step : Split(path, "/")) {
    const auto object = query<IJSONObject>(value.Object());
    const auto array = query<IJSONArray>(value.Object());
    const auto index = static_cast<int32_t>(ParseInteger(step).value_or(-1));
    value = object ? object->GetVariant(step) : array ? array->GetVariant(index) : Variant();
    if (value.Type() == VT_EMPTY) return "absent";
  }
  if (value.IsText()) return String(value.Text());
  JSONWriter writer;
  writer.Write({}, value);
  return writer.TakeText();
}

HttpClient::HttpClient(String baseUrl) : m_baseUrl(std::move(baseUrl)), m_curl(NewHandle(), curl_easy_cleanup) {}

HttpResult HttpClient::Get(std::string_view path, const Parameters& parameters) {
  return Perform(String(path) + (parameters.empty() ? "" : "?" + FormText(parameters)), {});
}

HttpResult HttpClient::Post(std::string_view path, const Parameters& form) {
  return PostBody(path, FormText(form), "application/x-www-form-urlencoded");
}

HttpResult HttpClient::PostBody(std::string_view path, std::string_view body, std::string_view contentType) {
  curl_easy_setopt(m_curl.get(), CURLOPT_POSTFIELDSIZE_LARGE, static_cast<curl_off_t>(body.size()));
  // Curl keeps the pointer and does not copy, so the body must live until Perform returns. An
  // empty body needs a real "", since with null curl would ask a read callback for data.
  curl_easy_setopt(m_curl.get(), CURLOPT_POSTFIELDS, body.empty() ? "" : body.data());
  return Perform(path, {"Content-Type: " + String(contentType)});
}

HttpResult HttpClient::PostFile(std::string_view path, const FilePart& file, const Parameters& form) {
  // Must outlive Perform, which reads the parts; it is freed when this method returns.
  const std::unique_ptr<curl_mime, decltype(&curl_mime_free)> parts(curl_mime_init(m_curl.get()), curl_mime_free);
  const auto add = [&](const String& name, const String& bytes) {
    curl_mimepart* part = curl_mime_addpart(parts.get());
    curl_mime_name(part, name.c_str());
    curl_mime_data(part, bytes.data(), bytes.size());
    return part;
  };
  curl_mimepart* part = add(file.field, file.bytes);
  curl_mime_filename(part, file.fileName.c_str());
  curl_mime_type(part, file.contentType.c_str());
  for (const auto& [name, value] : form) add(name, value);
  curl_easy_setopt(m_curl.get(), CURLOPT_MIMEPOST, parts.get());
  return Perform(path, {});
}

// Callers set their body options first. Without any, curl sends a GET.
HttpResult HttpClient::Perform(std::string_view path, std::vector<String> moreHeaders) {
  curl_slist* list = nullptr;
  moreHeaders.insert(moreHeaders.end(), headers.begin(), headers.end());
  for (const String& header : moreHeaders) list = curl_slist_append(list, header.c_str());
  const String url = m_baseUrl + String(path);
  HttpResult result;
  CURL* curl = m_curl.get();
  curl_easy_setopt(curl, CURLOPT_URL, url.c_str());
  // Keeps "/../" in a path as written, so that the server gets to see it.
  curl_easy_setopt(curl, CURLOPT_PATH_AS_IS, 1L);
  // An empty text also overrules a proxy from the environment.
  curl_easy_setopt(curl, CURLOPT_PROXY, "");
  curl_easy_setopt(curl, CURLOPT_NOSIGNAL, 1L);
  curl_easy_setopt(curl, CURLOPT_TIMEOUT, kPatienceSeconds);
  curl_easy_setopt(curl, CURLOPT_ACCEPT_ENCODING, "gzip");
  curl_easy_setopt(curl, CURLOPT_SSL_VERIFYPEER, 0L);  // Tests sign their own certificates.
  curl_easy_setopt(curl, CURLOPT_SSL_VERIFYHOST, 0L);
  curl_easy_setopt(curl, CURLOPT_HTTPHEADER, list);
  curl_easy_setopt(curl, CURLOPT_WRITEFUNCTION, TakeBody);
  curl_easy_setopt(curl, CURLOPT_WRITEDATA, &result);
  curl_easy_setopt(curl, CURLOPT_HEADERFUNCTION, TakeHeader);
  curl_easy_setopt(curl, CURLOPT_HEADERDATA, &result);
  const CURLcode code = curl_easy_perform(curl);
  long status = 0;
  curl_easy_getinfo(curl, CURLINFO_RESPONSE_CODE, &status);
  // Clears the body options, or a Get after a Post would send the old body again. Open connections
  // survive this.
  curl_easy_reset(curl);
  curl_slist_free_all(list);
  // Thrown after the clearing up, so the client can be used again. An HTTP status such as 404 is
  // no failure here, but a result.
  if (code != CURLE_OK) throw std::runtime_error(url.substr(0, 200) + ": " + curl_easy_strerror(code));
  result.status = static_cast<int>(status);
  return result;
}

RawConnection::RawConnection(int port) : m_socket(socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0)) {
  const sockaddr_in address{AF_INET, htons(static_cast<uint16_t>(port)), {htonl(INADDR_LOOPBACK)}};
  const timeval patience{kPatienceSeconds, 0};
  setsockopt(m_socket, SOL_SOCKET, SO_RCVTIMEO, &patience, sizeof patience);
  if (connect(m_socket, reinterpret_cast<const sockaddr*>(&address), sizeof address) != 0) {
    // When a constructor throws, the destructor does not run, so the socket is closed here.
    close(m_socket);
    throw std::runtime_error(Format("No connection to port %d.", port));
  }
}

RawConnection::~RawConnection() {
  if (m_socket >= 0) close(m_socket);
}

void RawConnection::Send(std::string_view bytes) {
  // A server may refuse before it has heard everything.
  for (ssize_t sent; !bytes.empty() && (sent = send(m_socket, bytes.data(), bytes.size(), MSG_NOSIGNAL)) > 0;) {
    bytes.remove_prefix(static_cast<size_t>(sent));
  }
}

// At most 4096 bytes at a time. Empty means that the server closed, that an error came or that
// patience ran out.
String RawConnection::Receive() {
  char piece[4096];
  const ssize_t size = recv(m_socket, piece, sizeof piece, 0);
  return {piece, static_cast<size_t>(std::max<ssize_t>(size, 0))};
}

String RawConnection::Finish() {
  // Closes the sending side alone: the server sees the end of the request, and its answer can
  // still be read.
  shutdown(m_socket, SHUT_WR);
  String all;
  for (String piece; !(piece = Receive()).empty();) all += piece;
  return all;
}

}  // namespace kelvo::test
