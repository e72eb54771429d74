/*
 * Serves HTTP requests one after another on each connection that the listener hands over, through
 * TLS where a certificate is configured. ServeRequest reads a head, lets the responder answer
 * through an ArrivedRequest, which reads the body only on demand, and sends the answer. The
 * connection goes on only when the body was read to its end, since its rest would be taken for a
 * request. Large answers that slow clients leave waiting move from memory to a temporary file. The
 * room for bodies and the count of what waits without a disk are shared by all connections.
 */
#include "host/http/server.h"

#include <malloc.h>
#include <openssl/ssl.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <optional>

#include "base/disk_room.h"
#include "base/files.h"
#include "base/log.h"
#include "base/text.h"
#include "base/time.h"
#include "com/stream.h"
#include "host/host_log.h"
#include "host/http/body_room.h"
#include "host/http/client_address.h"
#include "host/http/connection.h"
#include "host/http/http_date.h"
#include "host/http/listener.h"
#include "host/http/multipart_form.h"
#include "host/http/request_body.h"
#include "host/http/request_head.h"

namespace kelvo {
namespace {

constexpr size_t kFilePiece = 256 * 1024;
// To give back what it has left costs milliseconds.
constexpr size_t kLargeMessage = 4 << 20;
// An answer that its client has not taken by then waits on the disk, as far as more than this is left.
constexpr std::chrono::seconds kQuickTaking{1};
constexpr size_t kMostKept = 64 * 1024;
// Where the disk has no room, they stay in memory, until they are so much together.
constexpr size_t kMostWithoutDisk = 32 << 20;

constexpr std::pair<int32_t, std::string_view> kReasons[] = {
    {200, "OK"},
    {204, "No Content"},
    {304, "Not Modified"},
    {400, "Bad Request"},
    {401, "Unauthorized"},
    {403, "Forbidden"},
    {404, "Not Found"},
    {405, "Method Not Allowed"},
    {409, "Conflict"},
    {413, "Content Too Large"},
    {414, "URI Too Long"},
    {415, "Unsupported Media Type"},
    {500, "Internal Server Error"},
    {503, "Service Unavailable"},
};

// The request as the responder sees it. It refers to the head and the connection of ServeRequest
// and must not outlive that call.
class ArrivedRequest final : public HttpRequest {
 public:
  ArrivedRequest(const RequestHead& head, HttpConnection& connection, int32_t port, BodyRoom& room)
      : m_head(head),
        m_connection(connection),
        m_port(port),
        m_room(room, connection.Socket()),
        m_hasUnreadBody(head.HasBody()) {}

  std::string_view Method() const override { return m_head.Method(); }
  std::string_view Target() const override { return m_head.Target(); }
  int32_t Port() const override { return m_port; }
  String ClientAddress() const override {
    return ClientAddressOf(m_connection.PeerAddress(), Header("X-Forwarded-For"));
  }
  bool HasClientLeft() override { return !m_head.IsOfOldClient() && m_connection.HasPeerLeft(); }
  std::string_view Header(std::string_view name) const override { return m_head.Header(name); }

  bool ReadBody(const PartSink& nextPart, const ByteSink& bytes) override {
    if (!m_hasUnreadBody) return true;
    // Such a client holds its body back until it gets this line. It goes out only here, so a
    // responder that answers without reading the body never asks for it.
    if (!m_head.IsOfOldClient() && EqualAsciiNoCase(Header("Expect"), "100-continue")) {
      m_connection.Write("HTTP/1.1 100 Continue\r\n\r\n");
    }
    m_connection.ExpectInput();
    std::optional<MultipartForm> form;
    if (const std::string_view type = Header("Content-Type"); MultipartForm::IsType(type)) {
      form.emplace(type, nextPart, bytes);
    }
    RequestBody body(m_connection, m_head);
    for (std::string_view piece = body.Next(); !piece.empty(); piece = body.Next()) {
      // When a sink refuses, m_hasUnreadBody stays true, and ServeRequest closes the connection
      // after the answer.
      if (!(form ? form->Take(piece) : bytes(piece))) return false;
    }
    m_hasUnreadBody = !body.HasEnded();
    m_room.Complete();
    // A body can have its full length and still break off inside a form, so both must have ended.
    return body.HasEnded() && (!form || form->HasEnded());
  }
  bool KeepInMemory(size_t bytes) override { return m_room.Add(bytes); }
  bool IsTurnedAway() override { return m_room.IsTurnedAway(); }
  bool KeepWhileServed(size_t bytes) override { return m_room.AddForWork(bytes); }

  // It would be taken for the next request.
  bool HasUnreadBody() const { return m_hasUnreadBody; }
  bool WasLarge() const { return m_room.Size() >= kLargeMessage; }

 private:
  const RequestHead& m_head;
  HttpConnection& m_connection;
  const int32_t m_port;
  BodyRoom::Body m_room;
  bool m_hasUnreadBody;
};

// The size is that of the whole body even when none follows, as for HEAD.
String HeadOf(const HttpAnswer& answer, uint64_t size, bool staysConnected) {
  const auto reason = std::ranges::find(kReasons, answer.status, &std::pair<int32_t, std::string_view>::first);
  // A status that the table lacks goes out with an empty reason, which HTTP allows.
  String head = Format("HTTP/1.1 %d %s\r\n", answer.status, reason == std::end(kReasons) ? "" : reason->second);
  const auto add = [&](std::string_view name, std::string_view value) {
    head.append(name).append(": ").append(value).append("\r\n");
  };
  add("Date", HttpDate(NowMoment()));
  for (const auto& [name, value] : answer.headers) add(name, value);
  if (!answer.contentType.empty()) add("Content-Type", answer.contentType);
  // These two have no body, whatever a length says.
  if (answer.status != 204 && answer.status != 304) add("Content-Length", std::to_string(size));
  if (staysConnected) {
    add("Keep-Alive", Format("timeout=%d", HttpConnection::kPatience.count()));
  } else {
    add("Connection", "close");
  }
  return head + "\r\n";
}

bool SendFile(HttpConnection& connection, IStream* file, uint64_t size) {
  String piece(std::min<uint64_t>(size, kFilePiece), '\0');
  while (size > 0) {
    uint32_t read = 0;
    const auto wanted = static_cast<uint32_t>(std::min<uint64_t>(size, piece.size()));
    // The head has already promised the size. A file that ends early therefore fails like a read
    // error, and the connection is given up.
    if (Failed(file->Read(piece.data(), wanted, &read)) || read == 0) return false;
    if (!connection.Write({piece.data(), read})) return false;
    size -= read;
  }
  return true;
}

// By the client, the disk or the clock. It may have been at work on any amount.
bool WasBrokenOff(int32_t status) { return status == 499 || status == 503 || status == 504; }

// Null when there is no room for it.
ComPtr<IStream> MoveToDisk(std::string_view bytes) {
  ComPtr<IStream> file;
  // A nearly full disk and a failed write both end as null here, and SendBytes then falls back to
  // memory.
  const HRESULT moved = GuardedOut(&file, [&] {
    const TempFolder folder;
    if (ReachesLastTenth(folder.Path(), bytes.size())) Fail(E_FAIL);
    const path name = folder.Path() / "answer";
    WriteWholeFile(name, bytes);
    return OpenFile(name.native());  // It lasts as long as it is open.
  });
  return Failed(moved) ? nullptr : file;
}

bool SendFromMemory(HttpConnection& connection, std::string_view bytes) {
  static std::atomic<size_t> s_kept = 0;
  // fetch_add gives the sum before this answer, so its own size does not count against it. With 31
  // MiB waiting, one of 10 MiB is still sent; the next finds 41 MiB and is refused.
  const bool hasRoom = s_kept.fetch_add(bytes.size()) < kMostWithoutDisk;
  const bool sent = hasRoom && connection.Write(bytes);
  s_kept -= bytes.size();
  if (!hasRoom) {
    FormattingLogger(kLogDegraded, "HttpServer", kHostWarningCode)
        .Log(
            "An answer to %s was cut off, %d bytes before its end: slow clients wait for so much that it needs the "
            "disk, which is nearly full.",
            connection.PeerAddress(), bytes.size());
  }
  return sent;
}

// Slow clients may take hours, and there can be thousands of them.
bool SendBytes(HttpConnection& connection, Variant bytes) {
  std::string_view rest = bytes.Bytes();
  // Clients that take their answer quickly never cause a file to be written. What is left after
  // that second goes to the disk only if it is more than 64 KiB.
  if (rest.size() > kMostKept) rest = connection.WriteWithin(rest, kQuickTaking);
  if (rest.size() <= kMostKept) return connection.Write(rest);
  const ComPtr<IStream> file = MoveToDisk(rest);
  if (!file) return SendFromMemory(connection, rest);
  // Taken now, because rest points into the bytes that the next line lets go.
  const uint64_t size = rest.size();
  bytes = {};
  if (size >= kLargeMessage) malloc_trim(0);
  return SendFile(connection, file, size);
}

bool Send(HttpConnection& connection, HttpAnswer answer, bool withBody, bool staysConnected) {
  connection.ExpectTaking();
  // Must come before the bytes are moved on to SendBytes.
  const uint64_t size = answer.file ? answer.fileSize : answer.bytes.Bytes().size();
  if (!connection.Write(HeadOf(answer, size, staysConnected))) return false;
  if (withBody &&
      !(answer.file ? SendFile(connection, answer.file, size) : SendBytes(connection, std::move(answer.bytes)))) {
    return false;
  }
  return connection.Flush();
}

// Many large requests at once, but not all of a small machine's memory.
size_t RoomForBodies(int64_t largest) {
  constexpr int64_t kMostAtOnce = 32, kFewestAtOnce = 2, kPartOfMemory = 8;
  const int64_t memory = int64_t{sysconf(_SC_PHYS_PAGES)} * sysconf(_SC_PAGESIZE);
  // With requests of up to 100 MiB, a machine with 4 GiB gives an eighth, 512 MiB. One with 1 GiB
  // would give 128 MiB and is raised to 200 MiB, so that two of the largest still fit.
  return static_cast<size_t>(std::clamp(memory / kPartOfMemory, kFewestAtOnce * largest, kMostAtOnce * largest));
}

using TlsContext = std::unique_ptr<SSL_CTX, decltype(&SSL_CTX_free)>;

// Null without a certificate.
TlsContext LoadCertificate(const HostConfiguration& configuration) {
  if (configuration.certificate.empty()) return {nullptr, SSL_CTX_free};
  // One file may hold both the certificate and its key.
  const String& key = configuration.privateKey.empty() ? configuration.certificate : configuration.privateKey;
  // Often the server's user may not read them. This says so.
  for (const String* file : {&configuration.certificate, &key}) {
    if (access(file->c_str(), R_OK) != 0) Fail(FileFailure(errno, *file));
  }
  TlsContext tls(SSL_CTX_new(TLS_server_method()), SSL_CTX_free);
  // The certificate goes in before the key, since OpenSSL then refuses a key that does not belong
  // to it. The chain stops at the first failure, so a null context is not used.
  if (!tls || SSL_CTX_set_min_proto_version(tls.get(), TLS1_2_VERSION) != 1 ||
      SSL_CTX_use_certificate_chain_file(tls.get(), configuration.certificate.c_str()) != 1 ||
      SSL_CTX_use_PrivateKey_file(tls.get(), key.c_str(), SSL_FILETYPE_PEM) != 1) {
    Fail(E_INVALIDARG, Format("Cannot use the certificate %s with the key %s.", configuration.certificate, key));
  }
  return tls;
}

// Ties the listener to the responder. The members are built in the order in which they are
// declared, so a bad certificate fails before there is a listener.
class OwnServer final : public HttpServer {
 public:
  OwnServer(const HostConfiguration& configuration, const HttpResponder& responder)
      : m_responder(responder),
        m_bodyRoom(RoomForBodies(configuration.maxRequestSize)),
        m_tls(LoadCertificate(configuration)),
        m_listener(configuration.address, configuration.port, static_cast<size_t>(configuration.maxConnections)) {
    // Started only here, when all members exist: a connection may use them at once from another
    // thread.
    m_listener.Start([this](int socket, Listener::Activity& activity) {
      HttpConnection connection(socket, m_tls.get(), activity.lagsFrom);
      while (!m_listener.IsStopping() && ServeRequest(connection, activity)) activity.idle = true;
    });
  }

  void Stop() override { m_listener.Stop(); }
  int32_t Port() const override { return m_listener.Port(); }

 private:
  // False when no other can follow.
  bool ServeRequest(HttpConnection& connection, Listener::Activity& activity) {
    RequestHead head;
    connection.ExpectInput();
    while (head.IsArriving()) {
      const std::string_view piece = connection.Await();
      // No whole head came, so there is no request to answer.
      if (piece.empty()) return false;
      // Take stops at the end of the head. Passing only what it took leaves the first bytes of the
      // body for RequestBody, even when both came in one piece.
      connection.Pass(head.Take(piece));
    }
    activity.idle = false;

    HttpAnswer answer;
    // Starts as true for a refused head: where its request ends is unknown, so nothing after it
    // can be read.
    bool hasUnreadInput = true, wasLarge = false;
    if (head.Refusal() != 0) {
      answer = m_responder.Refusal(head.Refusal());
    } else {
      ArrivedRequest request(head, connection, Port(), m_bodyRoom);
      answer = Answer(request, activity);
      hasUnreadInput = request.HasUnreadBody();
      // Looked at before Send, which takes the answer's bytes away.
      wasLarge = request.WasLarge() || answer.bytes.Bytes().size() >= kLargeMessage || WasBrokenOff(answer.status);
    }
    const bool staysConnected = !hasUnreadInput && head.StaysConnected();
    const bool sent = Send(connection, std::move(answer), head.Method() != "HEAD", staysConnected);
    // What it took lies in many small pieces, which the allocator would keep for good.
    if (wasLarge) malloc_trim(0);
    // To close while input is unread can make TCP reset the connection, and the client could lose
    // the answer that is still on its way.
    if (sent && hasUnreadInput) connection.Linger();
    return sent && staysConnected;
  }

  HttpAnswer Answer(HttpRequest& request, Listener::Activity& activity) const {
    HttpAnswer answer;
    activity.working = true;
    // What the responder throws becomes a result here. So working is cleared after a failure too,
    // and the client gets a 500 instead of a broken connection.
    const HRESULT result = Guarded([&] { answer = m_responder.Answer(request); });
    activity.working = false;
    return Failed(result) ? m_responder.Refusal(500) : std::move(answer);
  }

  const HttpResponder& m_responder;
  BodyRoom m_bodyRoom;
  const TlsContext m_tls;
  // Its end comes first, and waits for those who use the rest.
  Listener m_listener;
};

}  // namespace

std::unique_ptr<HttpServer> HttpServer::Start(const HostConfiguration& configuration, const HttpResponder& responder) {
  return std::make_unique<OwnServer>(configuration, responder);
}

}  // namespace kelvo
