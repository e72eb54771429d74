#include "host/http/server.h"

#include <httplib.h>
#include <malloc.h>
#include <pthread.h>
#include <unistd.h>

#include <algorithm>
#include <optional>

#include "base/text.h"
#include "com/stream.h"
#include "host/http/body_room.h"
#include "host/http/chunked_body.h"
#include "host/http/connection.h"
#include "host/http/listener.h"
#include "host/http/multipart_form.h"

namespace kelvo {
namespace {

static_assert(
    std::string_view(CPPHTTPLIB_VERSION).starts_with("0.11."),
    "This file leans on the insides of cpp-httplib 0.11: process_request, svr_sock_, content_provider_ and the "
    "way it reads bodies. For another version check each of them and run the tests of the door.");

constexpr uint64_t kLargestHead = 64 * 1024;
// Between two pieces of a body.
constexpr uint64_t kLargestFraming = 128 * 1024;
constexpr size_t kFilePiece = 256 * 1024;
// To give back what it has left costs milliseconds.
constexpr size_t kLargeRequest = 4 << 20;

// The library matches some header lines with recursive regular expressions, and the longest line needs about 4 MB.
// New threads get less than that where the stack limit is low or "unlimited".
void ReserveThreadStacks() {
  constexpr size_t kLeastStack = 8 << 20;
  pthread_attr_t defaults;
  if (pthread_getattr_default_np(&defaults) != 0) return;
  if (size_t size = 0; pthread_attr_getstacksize(&defaults, &size) == 0 && size < kLeastStack) {
    pthread_attr_setstacksize(&defaults, kLeastStack);
    pthread_setattr_default_np(&defaults);
  }
  pthread_attr_destroy(&defaults);
}

// How the end of a request's body is found. Two ways in one request, or a length that others may read otherwise, let a
// client smuggle a second request past a proxy.
enum class Framing { length, chunks, ambiguous };

Framing FramingOf(const httplib::Request& request) {
  for (const auto& [name, value] : request.headers) {
    if (name.find_first_of(" \t") != name.npos) return Framing::ambiguous;
  }
  const size_t lengths = request.get_header_value_count("Content-Length");
  const size_t encodings = request.get_header_value_count("Transfer-Encoding");
  if (lengths + encodings > 1) return Framing::ambiguous;
  if (encodings == 1) {
    return EqualNoCase(request.get_header_value("Transfer-Encoding"), "chunked") ? Framing::chunks : Framing::ambiguous;
  }
  const std::string length = request.get_header_value("Content-Length");
  const bool isNumber = length.find_first_not_of("0123456789") == length.npos && (lengths == 0 || !length.empty());
  return isNumber ? Framing::length : Framing::ambiguous;
}

// "GET http://host/path": the address counts, not the Host header, which may name another.
void TakeHostFromTarget(httplib::Request& request) {
  const std::string_view target = request.target;
  if (!StartsWithNoCase(target, "http://") && !StartsWithNoCase(target, "https://")) return;
  const size_t start = target.find("://") + 3, end = std::min(target.find_first_of("/?", start), target.size());
  const std::string host(target.substr(start, end - start));
  if (host.empty() || host.find('@') != host.npos) return;  // It stays an address that nobody knows.
  request.headers.erase("Host");
  request.headers.emplace("Host", host);
  request.target.erase(0, end);
  if (!request.target.starts_with('/')) request.target.insert(0, "/");
}

// The library refuses an address with a second question mark, though a query may have them. It sees this in their
// place, which no address has.
constexpr char kFurtherQuestionMark = '\x1A';

class ConnectionStream final : public httplib::Stream {
 public:
  explicit ConnectionStream(HttpConnection& connection) : m_connection(connection) {}

  void BeginRequest() {
    m_chunks.reset();
    m_place = Place::path;
  }
  // What follows is a body in chunks; the library sees only their content.
  void BeginChunks() { m_chunks.emplace(m_connection); }

  bool is_readable() const override { return true; }
  bool is_writable() const override { return true; }
  ssize_t read(char* buffer, size_t size) override {
    if (m_chunks) return m_chunks->Read(buffer, size);
    const ssize_t read = m_connection.Read(buffer, size);
    for (ssize_t i = 0; i < read && m_place != Place::beyond; ++i) PassRequestLine(buffer[i]);
    return read;
  }
  ssize_t write(const char* bytes, size_t size) override {
    return m_connection.Write({bytes, size}) ? static_cast<ssize_t>(size) : -1;
  }
  void get_remote_ip_and_port(std::string&, int&) const override {}
  void get_local_ip_and_port(std::string&, int&) const override {}
  socket_t socket() const override { return m_connection.Socket(); }

 private:
  enum class Place { path, query, beyond };

  void PassRequestLine(char& c) {
    if (c == '?' && m_place == Place::query) c = kFurtherQuestionMark;
    if (c == '?') m_place = Place::query;
    if (c == '\n') m_place = Place::beyond;
  }

  HttpConnection& m_connection;
  std::optional<ChunkedBody> m_chunks;
  Place m_place = Place::path;
};

// Whether the connection's input stands between two requests. Each connection has its thread.
thread_local bool t_betweenRequests = false;
thread_local bool t_isAmbiguous = false;
thread_local Listener::Activity* t_activity = nullptr;
thread_local HttpConnection* t_connection = nullptr;
thread_local bool t_wasLarge = false;

class LibraryRequest final : public HttpRequest {
 public:
  LibraryRequest(const httplib::Request& request, const httplib::ContentReader* reader, int32_t port, BodyRoom& room)
      : m_request(request),
        m_reader(reader),
        m_port(port),
        m_connection(*t_connection),
        m_body(room, t_connection->Socket()) {}
  ~LibraryRequest() { t_wasLarge = m_body.Size() >= kLargeRequest; }

  std::string_view Method() const override { return m_request.method; }
  std::string_view Target() const override { return m_request.target; }
  int32_t Port() const override { return m_port; }
  String ClientAddress() const override { return m_connection.PeerAddress(); }
  bool HasClientLeft() override { return m_request.version == "HTTP/1.1" && m_connection.HasPeerLeft(); }
  std::string_view Header(const String& name) const override {
    const auto found = m_request.headers.find(name);
    return found == m_request.headers.end() ? std::string_view() : found->second;
  }

  bool ReadBody(const PartSink& nextPart, const ByteSink& bytes) override {
    if (!m_reader || t_betweenRequests) return true;
    t_connection->ExpectInput();
    t_connection->Allow(kLargestFraming);
    const std::string_view type = Header("Content-Type");
    std::optional<MultipartForm> form;
    if (MultipartForm::IsType(type)) form.emplace(type, nextPart, bytes);
    const auto receive = [&](const char* data, size_t size) {
      if (size > 0) t_connection->Allow(kLargestFraming);
      return form ? form->Take({data, size}) : bytes({data, size});
    };
    t_betweenRequests = (*m_reader)(receive) && (!form || form->HasEnded());
    m_body.Complete();
    return t_betweenRequests;
  }
  bool KeepInMemory(size_t bytes) override { return m_body.Add(bytes); }
  bool IsTurnedAway() override { return m_body.IsTurnedAway(); }
  bool KeepWhileServed(size_t bytes) override { return m_body.AddForWork(bytes); }

 private:
  const httplib::Request& m_request;
  const httplib::ContentReader* m_reader;
  int32_t m_port;
  HttpConnection& m_connection;  // Of the thread that serves it; others may ask too.
  BodyRoom::Body m_body;
};

bool SendFilePiece(IStream* file, size_t length, httplib::DataSink& sink) {
  String piece(std::min(length, kFilePiece), '\0');
  uint32_t read = 0;
  return Succeeded(file->Read(piece.data(), static_cast<uint32_t>(piece.size()), &read)) && read > 0 &&
         sink.write(piece.data(), read);
}

// Bodies go through a provider: the library neither copies nor compresses those.
void Send(HttpAnswer answer, httplib::Response& response) {
  t_connection->ExpectTaking();
  response.status = answer.status;
  for (const auto& [name, value] : answer.headers) response.set_header(name, value);
  const uint64_t size = answer.file ? answer.fileSize : answer.bytes.Bytes().size();
  if (size == 0) {
    if (!answer.contentType.empty()) response.set_header("Content-Type", answer.contentType);
    return;
  }
  response.set_content_provider(
      size, answer.contentType,
      [bytes = std::move(answer.bytes), file = answer.file](size_t offset, size_t length, httplib::DataSink& sink) {
        return file ? SendFilePiece(file, length, sink) : sink.write(bytes.Bytes().data() + offset, length);
      });
}

// Many large requests at once, but not all of a small machine's memory.
size_t RoomForBodies(int64_t largest) {
  constexpr int64_t kMostAtOnce = 32, kFewestAtOnce = 2, kPartOfMemory = 8;
  const int64_t memory = int64_t{sysconf(_SC_PHYS_PAGES)} * sysconf(_SC_PAGESIZE);
  return static_cast<size_t>(std::clamp(memory / kPartOfMemory, kFewestAtOnce * largest, kMostAtOnce * largest));
}

using TlsContext = std::unique_ptr<SSL_CTX, decltype(&SSL_CTX_free)>;

// Null without a certificate.
TlsContext LoadCertificate(const HostConfiguration& configuration) {
  if (configuration.certificate.empty()) return {nullptr, SSL_CTX_free};
  const String& key = configuration.privateKey.empty() ? configuration.certificate : configuration.privateKey;
  // Often the server's user may not read them. This says so.
  for (const String* file : {&configuration.certificate, &key}) {
    if (access(file->c_str(), R_OK) != 0) Fail(FileFailure(errno, *file));
  }
  TlsContext tls(SSL_CTX_new(TLS_server_method()), SSL_CTX_free);
  if (!tls || SSL_CTX_set_min_proto_version(tls.get(), TLS1_2_VERSION) != 1 ||
      SSL_CTX_use_certificate_chain_file(tls.get(), configuration.certificate.c_str()) != 1 ||
      SSL_CTX_use_PrivateKey_file(tls.get(), key.c_str(), SSL_FILETYPE_PEM) != 1) {
    Fail(E_INVALIDARG, Format("Cannot use the certificate %s with the key %s.", configuration.certificate, key));
  }
  return tls;
}

class LibraryServer final : public HttpServer, private httplib::Server {
 public:
  LibraryServer(const HostConfiguration& configuration, const HttpResponder& responder)
      : m_responder(responder),
        m_bodyRoom(RoomForBodies(configuration.maxRequestSize)),
        m_tls(LoadCertificate(configuration)),
        m_listener(configuration.address, configuration.port, static_cast<size_t>(configuration.maxConnections)) {
    svr_sock_ = 0;  // Without a socket of its own the library believes that it is stopping, and sends no bodies.
    keep_alive_timeout_sec_ = HttpConnection::kPatience.count();
    keep_alive_max_count_ = std::numeric_limits<int32_t>::max();
    set_pre_routing_handler([this](const httplib::Request& request, httplib::Response& response) {
      if (t_isAmbiguous) {
        Send(m_responder.Refusal(400), response);
        return HandlerResponse::Handled;
      }
      if (request.method == "POST") return HandlerResponse::Unhandled;
      Answer(request, nullptr, response);
      return HandlerResponse::Handled;
    });
    Post("/", [this](const httplib::Request& request, httplib::Response& response,
                     const httplib::ContentReader& reader) { Answer(request, &reader, response); });
    set_error_handler(HandlerWithResponse([this](const httplib::Request&, httplib::Response& response) {
      if (response.content_provider_) return HandlerResponse::Unhandled;
      Send(m_responder.Refusal(response.status), response);
      return HandlerResponse::Handled;
    }));
    set_post_routing_handler([](const httplib::Request&, httplib::Response& response) {
      response.headers.erase("Accept-Ranges");  // The library offers them with HEAD, but nobody gets any.
      if (t_betweenRequests || response.has_header("Connection")) return;
      response.headers.erase("Keep-Alive");
      response.set_header("Connection", "close");
    });
    m_listener.Start([this](int socket, Listener::Activity& activity) { Serve(socket, activity); });
  }

  void Stop() override { m_listener.Stop(); }
  int32_t Port() const override { return m_listener.Port(); }

 private:
  void Serve(int socket, Listener::Activity& activity) {
    t_activity = &activity;
    HttpConnection connection(socket, m_tls.get(), activity.lagsFrom);
    t_connection = &connection;
    ConnectionStream stream(connection);
    bool closed = false;
    const std::function prepare = [&](httplib::Request& request) {
      activity.idle = false;
      // The library's own reader of forms wants all names in quotes. It knows the type in small letters only.
      if (const auto type = request.headers.find("Content-Type");
          type != request.headers.end() && MultipartForm::IsType(type->second)) {
        type->second.front() = 'M';
      }
      // The library knows this word in small letters only, and such a client waits for the end.
      if (const auto found = request.headers.find("Connection");
          found != request.headers.end() && EqualNoCase(found->second, "close")) {
        found->second = "close";
        closed = true;
      }
      // Its answer must not promise more: a proxy would send the requests of others after it.
      if (request.version == "HTTP/1.0") {
        request.headers.erase("Connection");
        request.headers.emplace("Connection", "close");
        closed = true;
      }
      std::replace(std::ranges::find(request.target, '?'), request.target.end(), kFurtherQuestionMark, '?');
      TakeHostFromTarget(request);
      const Framing framing = FramingOf(request);
      t_isAmbiguous = framing == Framing::ambiguous;
      t_betweenRequests = framing == Framing::length && LeadingInteger(request.get_header_value("Content-Length")) == 0;
      if (framing == Framing::chunks) {
        stream.BeginChunks();
        request.headers.erase("Transfer-Encoding");
      }
      request.path = "/";  // Routes are regular expressions, which recurse for each character.
      request.ranges.clear();
    };
    for (; !closed && !m_listener.IsStopping(); activity.idle = true) {
      t_betweenRequests = false;
      connection.ExpectInput();
      connection.Allow(kLargestHead);
      stream.BeginRequest();
      connection.SkipEmptyLine();
      const bool answered = process_request(stream, false, closed, prepare);
      // What it took lies in many small pieces, which the allocator would keep for good.
      if (std::exchange(t_wasLarge, false)) malloc_trim(0);
      if (!connection.Flush() || !answered) return;
      if (!t_betweenRequests) return connection.Linger();
    }
  }

  void Answer(const httplib::Request& request, const httplib::ContentReader* reader, httplib::Response& response) {
    LibraryRequest wrapped(request, reader, Port(), m_bodyRoom);
    HttpAnswer answer;
    t_activity->working = true;
    const HRESULT result = Guarded([&] { answer = m_responder.Answer(wrapped); });
    t_activity->working = false;
    Send(Failed(result) ? m_responder.Refusal(500) : std::move(answer), response);
  }

  const HttpResponder& m_responder;
  BodyRoom m_bodyRoom;
  const TlsContext m_tls;
  // Its end comes first, and waits for those who use the rest.
  Listener m_listener;
};

}  // namespace

std::unique_ptr<HttpServer> HttpServer::Start(const HostConfiguration& configuration, const HttpResponder& responder) {
  ReserveThreadStacks();
  return std::make_unique<LibraryServer>(configuration, responder);
}

}  // namespace kelvo
