#include "host/http/connection.h"

#include <arpa/inet.h>
#include <netinet/in.h>
#include <netinet/tcp.h>
#include <openssl/ssl.h>
#include <poll.h>
#include <sys/socket.h>

#include <algorithm>
#include <cerrno>
#include <utility>

namespace kelvo {
namespace {

using SteadyClock = std::chrono::steady_clock;

// Head and body of a small answer leave in one packet; larger bodies are sent from where they lie.
constexpr size_t kGatherLimit = 16 * 1024;
constexpr size_t kLargestSend = 256 * 1024, kLargestRecord = 16 * 1024;
// Two kilobytes a second, which the worst mobile network still carries.
constexpr std::chrono::microseconds kTimePerByte{500};
// What a client can earn by being quick, so that no fast start pays for endless dawdling.
constexpr std::chrono::seconds kLargestCredit{5};

}  // namespace

HttpConnection::HttpConnection(int socket, ssl_ctx_st* tls, std::atomic<TimePoint>& lagsFrom)
    : m_socket(socket), m_lagsFrom(lagsFrom) {
  const int on = 1;
  const timeval patience{kPatience.count(), 0};
  setsockopt(socket, IPPROTO_TCP, TCP_NODELAY, &on, sizeof on);
  setsockopt(socket, SOL_SOCKET, SO_RCVTIMEO, &patience, sizeof patience);
  setsockopt(socket, SOL_SOCKET, SO_SNDTIMEO, &patience, sizeof patience);
  if (tls) {
    m_tls = SSL_new(tls);
    m_broken = !m_tls || SSL_set_fd(m_tls, socket) != 1 || SSL_accept(m_tls) != 1;
  }
}

HttpConnection::~HttpConnection() {
  if (m_tls && !m_broken) SSL_shutdown(m_tls);
  SSL_free(m_tls);
}

void HttpConnection::ExpectInput() {
  m_due = SteadyClock::now();
  m_hasProbed = false;
}

void HttpConnection::ExpectTaking() { m_due = SteadyClock::now() + kLargestCredit; }

std::string_view HttpConnection::Await() {
  // A client may wait for "100 Continue" before it goes on.
  if (m_unread.empty() && Flush()) {
    m_unread = {m_input.data(), static_cast<size_t>(std::max<ssize_t>(Receive(), 0))};
  }
  return m_unread;
}

bool HttpConnection::Write(std::string_view bytes) {
  if (m_unsent.size() + bytes.size() <= kGatherLimit) {
    m_unsent += bytes;
    return !m_broken;
  }
  // Mostly this one call takes all; what it leaves, or fails on, goes the patient way.
  if (!m_tls) bytes = SendAtOnce(bytes);
  return Flush() && Send(bytes);
}

std::string_view HttpConnection::WriteWithin(std::string_view bytes, std::chrono::milliseconds time) {
  const TimePoint end = SteadyClock::now() + time;
  pollfd writable{m_socket, POLLOUT, 0};
  while (!bytes.empty() && !m_broken) {
    const auto left = std::chrono::duration_cast<std::chrono::milliseconds>(end - SteadyClock::now());
    if (left.count() <= 0 || poll(&writable, 1, static_cast<int>(left.count())) <= 0) break;
    if (writable.revents & (POLLERR | POLLHUP)) m_broken = true;
    bytes = SendAtOnce(bytes);
  }
  return bytes;
}

bool HttpConnection::Flush() {
  const bool sent = Send(m_unsent);
  m_unsent.clear();
  return sent;
}

// Many clients look for an answer only when they have sent everything. All along, others may have the place.
void HttpConnection::Linger() {
  shutdown(m_socket, SHUT_WR);
  m_lagsFrom = SteadyClock::now();
  ExpectTaking();
  pollfd readable{m_socket, POLLIN, 0};
  ssize_t received = 1;
  while (received > 0) {
    const auto left = std::chrono::duration_cast<std::chrono::milliseconds>(m_due - SteadyClock::now());
    if (left.count() <= 0 || poll(&readable, 1, static_cast<int>(left.count())) <= 0) break;
    received = recv(m_socket, m_input.data(), m_input.size(), 0);
    Credit(received);
  }
}

std::string HttpConnection::PeerAddress() const {
  sockaddr_storage peer{};
  socklen_t size = sizeof peer;
  char text[INET6_ADDRSTRLEN] = {};
  if (getpeername(m_socket, reinterpret_cast<sockaddr*>(&peer), &size) != 0) return {};
  const void* const address = peer.ss_family == AF_INET6
                                  ? static_cast<const void*>(&reinterpret_cast<const sockaddr_in6&>(peer).sin6_addr)
                                  : &reinterpret_cast<const sockaddr_in&>(peer).sin_addr;
  inet_ntop(peer.ss_family, address, text, sizeof text);
  return text;
}

// A client that has only ended its sending looks like one that has gone, and so does every client once the server
// stops. An interim answer tells them apart: nobody takes it of one that has gone, and the connection breaks. Some
// clients pass over no other than this one.
bool HttpConnection::HasPeerLeft() {
  pollfd state{m_socket, POLLRDHUP, 0};
  if (m_broken || poll(&state, 1, 0) < 0 || (state.revents & (POLLERR | POLLHUP))) return true;
  if ((state.revents & POLLRDHUP) && !std::exchange(m_hasProbed, true)) {
    return !Write("HTTP/1.1 100 Continue\r\n\r\n") || !Flush();
  }
  return false;
}

void HttpConnection::Credit(ssize_t moved) {
  if (moved > 0) m_due = std::min<TimePoint>(m_due + moved * kTimePerByte, SteadyClock::now() + kLargestCredit);
}

template <class Transfer>
ssize_t HttpConnection::AwaitClient(Transfer transfer) {
  ssize_t moved = -1;
  m_lagsFrom = m_due;
  while (SteadyClock::now() < m_due + kPatience) {
    errno = 0;
    moved = transfer();
    if (moved >= 0 || errno != EINTR) break;
  }
  m_lagsFrom = TimePoint::max();
  Credit(moved);
  if (moved < 0) m_broken = true;
  return moved;
}

ssize_t HttpConnection::Receive() {
  return AwaitClient([&]() -> ssize_t {
    return m_tls ? SSL_read(m_tls, m_input.data(), static_cast<int>(m_input.size()))
                 : recv(m_socket, m_input.data(), m_input.size(), 0);
  });
}

// As much as the socket takes now, behind what waits to be sent; through TLS one record.
std::string_view HttpConnection::SendAtOnce(std::string_view bytes) {
  if (m_broken) return bytes;
  if (m_tls) {
    const size_t size = std::min(bytes.size(), kLargestRecord);
    if (Flush() && Send(bytes.substr(0, size))) bytes.remove_prefix(size);
    return bytes;
  }
  iovec pieces[] = {{m_unsent.data(), m_unsent.size()},
                    {const_cast<char*>(bytes.data()), std::min(bytes.size(), kLargestSend)}};
  const msghdr message{.msg_iov = pieces, .msg_iovlen = std::size(pieces)};
  const auto sent = static_cast<size_t>(std::max<ssize_t>(sendmsg(m_socket, &message, MSG_NOSIGNAL | MSG_DONTWAIT), 0));
  bytes.remove_prefix(sent - std::min(sent, m_unsent.size()));
  m_unsent.erase(0, sent);
  return bytes;
}

bool HttpConnection::Send(std::string_view bytes) {
  while (!bytes.empty() && !m_broken) {
    const size_t size = std::min(bytes.size(), kLargestSend);
    const ssize_t sent = AwaitClient([&]() -> ssize_t {
      return m_tls ? SSL_write(m_tls, bytes.data(), static_cast<int>(size))
                   : send(m_socket, bytes.data(), size, MSG_NOSIGNAL);
    });
    if (sent <= 0) m_broken = true;
    if (sent > 0) bytes.remove_prefix(static_cast<size_t>(sent));
  }
  return !m_broken;
}

}  // namespace kelvo
