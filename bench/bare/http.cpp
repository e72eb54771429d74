/*
 * Serves and requests map windows over blocking TCP connections on the loopback address.
 * WindowServer binds a port that the kernel picks and lets each of its threads accept one
 * connection, which Serve answers until the peer closes it. For each request Serve parses the
 * window, asks its own Reader, packs the body if the request takes gzip, and sends head and body
 * together. Client::Get writes a request and reads on until the body has its announced length.
 */
#include "bare/http.h"

#include <libdeflate.h>
#include <netinet/in.h>
#include <netinet/tcp.h>
#include <sys/socket.h>
#include <sys/uio.h>
#include <unistd.h>

#include <charconv>
#include <stdexcept>
#include <system_error>

namespace bare {
namespace {

// Bounds a request, a packed body and a whole answer with its head. Once an answer has filled the
// client's buffer, recv has no room left and returns 0, which Get reports as no answer.
constexpr size_t kLargestMessage = 1 << 16;
constexpr std::string_view kTakesGzip = "Accept-Encoding: gzip\r\n", kEndOfHead = "\r\n\r\n";

template <class Number>
Number Checked(Number result) {
  // Has to wrap the call directly, since a later call could overwrite errno.
  if (result < 0) throw std::system_error(errno, std::generic_category());
  return result;
}

sockaddr_in Loopback(int port) {
  // Port and address go in network byte order. Port 0 lets bind choose a free one.
  return {.sin_family = AF_INET, .sin_port = htons(port), .sin_addr = {htonl(INADDR_LOOPBACK)}};
}

void Send(const Socket& socket, std::string_view head, std::string_view body = {}) {
  // One writev sends both pieces without copying them together, and TCP_NODELAY can't send the
  // head off alone. The casts are needed only because iovec has no const form; writev just reads.
  // An empty body is a piece of length 0.
  const iovec pieces[] = {{const_cast<char*>(head.data()), head.size()}, {const_cast<char*>(body.data()), body.size()}};
  Checked(writev(socket.Handle(), pieces, std::size(pieces)));
}

std::string_view Behind(std::string_view text, std::string_view mark) {
  const size_t found = text.find(mark);
  if (found == text.npos) throw std::runtime_error("Not in one piece: " + std::string(text));
  // A view into the caller's buffer, valid only as long as that is.
  return text.substr(found + mark.size());
}

Window WindowOf(std::string_view request) {
  Window window;
  const char* at = Behind(request, "geometry=").data();
  for (double* side : {&window.west, &window.south, &window.east, &window.north}) {
    // from_chars stops at the character behind the number, and + 1 steps over it. In "1,2,3,4
    // HTTP" the steps land on 2, 3, 4 and then H.
    at = std::from_chars(at, request.end(), *side).ptr + 1;
  }
  return window;
}

void Serve(const Socket& socket, const std::string& file, std::string_view head) {
  // Reader, compressor and buffers belong to this connection's thread, so the threads need no lock
  // here.
  Reader reader(file);
  const std::unique_ptr<libdeflate_compressor, void (*)(libdeflate_compressor*)> gzip(libdeflate_alloc_compressor(1),
                                                                                      libdeflate_free_compressor);
  std::string received(kLargestMessage, 0), packed(kLargestMessage, 0);
  for (ssize_t size; (size = recv(socket.Handle(), received.data(), received.size(), 0)) > 0;) {
    const std::string_view request(received.data(), size);
    const Answer answer = reader.PointsAsJson(head, WindowOf(request));
    std::string_view body = answer.body;
    std::string lines = "HTTP/1.1 200 OK\r\nETag: \"" + answer.tag + "\"\r\n";
    if (request.find(kTakesGzip) != request.npos) {
      body = {packed.data(),
              libdeflate_gzip_compress(gzip.get(), body.data(), body.size(), packed.data(), packed.size())};
      lines += "Content-Encoding: gzip\r\n";
    }
    // The length is taken after packing, so it counts the bytes that are sent. Of the two line
    // ends in kEndOfHead, the first closes this header and the second is the empty line.
    Send(socket, (lines + "Content-Length: " + std::to_string(body.size())).append(kEndOfHead), body);
  }
}

}  // namespace

Socket::Socket(int handle) : m_handle(Checked(handle)) {
  const int on = 1;
  setsockopt(handle, IPPROTO_TCP, TCP_NODELAY, &on, sizeof on);
}

Socket::~Socket() {
  // A Socket that was moved from holds -1, so a handle is closed once.
  if (m_handle >= 0) close(m_handle);
}

Client::Client(int port, bool takesGzip)
    : m_socket(socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0)), m_takesGzip(takesGzip), m_received(kLargestMessage, 0) {
  const sockaddr_in address = Loopback(port);
  Checked(connect(m_socket.Handle(), reinterpret_cast<const sockaddr*>(&address), sizeof address));
}

std::string_view Client::Get(std::string_view target) {
  std::string request = "GET " + std::string(target) + " HTTP/1.1\r\nHost: localhost\r\n";
  Send(m_socket, request.append(m_takesGzip ? kTakesGzip : "").append("\r\n"));
  for (size_t size = 0;;) {
    const ssize_t more = Checked(recv(m_socket.Handle(), m_received.data() + size, m_received.size() - size, 0));
    const std::string_view answer(m_received.data(), size += more);
    if (more == 0 || !answer.starts_with("HTTP/1.1 200")) throw std::runtime_error("No answer: " + std::string(answer));
    const std::string_view body = Behind(answer, kEndOfHead);
    // An answer may come in several reads, though its head must be in the first. With a head of
    // 100 bytes and a length of 500, a first read of 400 leaves a body of 300, and the loop goes
    // on until 600 bytes are there.
    if (body.size() == std::strtoul(Behind(answer, "Content-Length: ").data(), nullptr, 10)) return body;
  }
}

WindowServer::WindowServer(const std::string& file, const std::string& head, int clients)
    : m_listener(socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0)) {
  const sockaddr_in address = Loopback(0);
  Checked(bind(m_listener.Handle(), reinterpret_cast<const sockaddr*>(&address), sizeof address));
  Checked(listen(m_listener.Handle(), clients));
  while (std::ssize(m_threads) < clients) {
    // The thread gets copies of the strings and the bare handle. The listener outlives it, because
    // m_threads is declared behind m_listener and so is destroyed, and joined, first.
    m_threads.emplace_back([=, listener = m_listener.Handle()] {
      if (const int accepted = accept4(listener, nullptr, nullptr, SOCK_CLOEXEC); accepted >= 0) {
        Serve(Socket(accepted), file, head);
      }
    });
  }
}

// For the threads whose client never came.
WindowServer::~WindowServer() { shutdown(m_listener.Handle(), SHUT_RDWR); }

int WindowServer::Port() const {
  sockaddr_in address{};
  socklen_t size = sizeof address;
  Checked(getsockname(m_listener.Handle(), reinterpret_cast<sockaddr*>(&address), &size));
  return ntohs(address.sin_port);
}

}  // namespace bare
