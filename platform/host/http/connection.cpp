#include "host/http/connection.h"

#include <netinet/in.h>
#include <netinet/tcp.h>
#include <openssl/ssl.h>
#include <poll.h>
#include <sys/socket.h>

#include <algorithm>
#include <cerrno>
#include <cstring>

namespace kelvo {
namespace {

using Clock = std::chrono::steady_clock;

// Head and body of a small answer leave in one packet; larger bodies are sent from where they lie.
constexpr size_t kGatherLimit = 16 * 1024;
constexpr size_t kLargestSend = 1 << 30;

}  // namespace

HttpConnection::HttpConnection(int socket, ssl_ctx_st* tls) : m_socket(socket) {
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

void HttpConnection::ExpectHead(uint64_t bytes) {
  m_allowance = bytes;
  m_deadline = Clock::now() + kPatience;
}

void HttpConnection::ExpectBody(uint64_t bytes) {
  m_allowance = bytes;
  m_deadline.reset();
}

ssize_t HttpConnection::Read(char* buffer, size_t size) {
  if (m_allowance == 0) return 0;
  if (m_unread.empty()) {
    // A client may wait for "100 Continue" before it goes on.
    if (!Flush() || (m_deadline && Clock::now() > *m_deadline)) return -1;
    const ssize_t received = Receive();
    if (received <= 0) return received;
    m_unread = {m_input.data(), static_cast<size_t>(received)};
  }
  size = std::min({size, m_unread.size(), m_allowance});
  std::memcpy(buffer, m_unread.data(), size);
  m_unread.remove_prefix(size);
  m_allowance -= size;
  return static_cast<ssize_t>(size);
}

bool HttpConnection::Write(std::string_view bytes) {
  if (m_unsent.size() + bytes.size() > kGatherLimit) return Flush() && Send(bytes);
  m_unsent += bytes;
  return !m_broken;
}

bool HttpConnection::Flush() {
  const bool sent = Send(m_unsent);
  m_unsent.clear();
  return sent;
}

void HttpConnection::Linger() {
  shutdown(m_socket, SHUT_WR);
  const auto end = Clock::now() + std::chrono::seconds(2);
  pollfd readable{m_socket, POLLIN, 0};
  while (Clock::now() < end && poll(&readable, 1, 200) > 0 && recv(m_socket, m_input.data(), m_input.size(), 0) > 0) {
  }
}

ssize_t HttpConnection::Receive() {
  ssize_t received;
  do {
    errno = 0;
    received = m_tls ? SSL_read(m_tls, m_input.data(), static_cast<int>(m_input.size()))
                     : recv(m_socket, m_input.data(), m_input.size(), 0);
  } while (received < 0 && errno == EINTR);
  if (received < 0) m_broken = true;
  return received;
}

bool HttpConnection::Send(std::string_view bytes) {
  while (!bytes.empty() && !m_broken) {
    const size_t size = std::min(bytes.size(), kLargestSend);
    errno = 0;
    const ssize_t sent = m_tls ? SSL_write(m_tls, bytes.data(), static_cast<int>(size))
                               : send(m_socket, bytes.data(), size, MSG_NOSIGNAL);
    if (sent > 0) {
      bytes.remove_prefix(static_cast<size_t>(sent));
    } else if (errno != EINTR) {
      m_broken = true;
    }
  }
  return !m_broken;
}

}  // namespace kelvo
