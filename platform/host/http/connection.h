#pragma once

#include <array>
#include <chrono>
#include <optional>
#include <string>
#include <string_view>

struct ssl_ctx_st;
struct ssl_st;

namespace kelvo {

// The bytes of one accepted socket, buffered both ways, plain or through TLS. It does not own the socket.
class HttpConnection {
 public:
  static constexpr std::chrono::seconds kPatience{60};

  HttpConnection(int socket, ssl_ctx_st* tls);
  HttpConnection(const HttpConnection&) = delete;
  ~HttpConnection();

  // Beyond `bytes` the input seems to end. A head has kPatience as a whole, a body for each piece.
  void ExpectHead(uint64_t bytes);
  void ExpectBody(uint64_t bytes);

  // 0 at the end, negative when the peer failed or kept silent.
  ssize_t Read(char* buffer, size_t size);
  bool Write(std::string_view bytes);
  bool Flush();
  // Closing with unread input resets the connection, and the peer would lose the answer.
  void Linger();

  int Socket() const { return m_socket; }

 private:
  ssize_t Receive();
  bool Send(std::string_view bytes);

  int m_socket;
  ssl_st* m_tls = nullptr;
  bool m_broken = false;
  uint64_t m_allowance = 0;
  std::optional<std::chrono::steady_clock::time_point> m_deadline;
  std::string_view m_unread;
  std::string m_unsent;
  std::array<char, 32 * 1024> m_input;
};

}  // namespace kelvo
