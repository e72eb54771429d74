#pragma once

#include <array>
#include <atomic>
#include <chrono>
#include <string>
#include <string_view>

struct ssl_ctx_st;
struct ssl_st;

namespace kelvo {

// The bytes of one accepted socket, buffered both ways, plain or through TLS. It does not own the socket.
//
// The client must keep a slow but steady pace in both directions; one who falls behind by kPatience is given up.
class HttpConnection {
 public:
  using TimePoint = std::chrono::steady_clock::time_point;

  static constexpr std::chrono::seconds kPatience{60};

  // `lagsFrom` is kept as Listener::Activity describes it.
  HttpConnection(int socket, ssl_ctx_st* tls, std::atomic<TimePoint>& lagsFrom);
  HttpConnection(const HttpConnection&) = delete;
  ~HttpConnection();

  // It is the client's turn, to send a head or a body, or to take an answer: its pace counts from now.
  void ExpectInput();
  void ExpectTaking();

  // What has come and was not passed over. Empty at the end, and when the peer failed or kept silent.
  std::string_view Await();
  void Pass(size_t size) { m_unread.remove_prefix(size); }
  bool Write(std::string_view bytes);
  // What the client has not taken after that time is left.
  std::string_view WriteWithin(std::string_view bytes, std::chrono::milliseconds time);
  bool Flush();
  // Closing with unread input resets the connection, and the peer would lose the answer. Takes in what still comes, as
  // long as it keeps the pace.
  void Linger();

  int Socket() const { return m_socket; }
  // Empty when it is unknown.
  std::string PeerAddress() const;
  // Asked while an answer is being made.
  bool HasPeerLeft();

 private:
  void Credit(ssize_t moved);
  template <class Transfer>
  ssize_t AwaitClient(Transfer transfer);
  ssize_t Receive();
  std::string_view SendAtOnce(std::string_view bytes);
  bool Send(std::string_view bytes);

  int m_socket;
  ssl_st* m_tls = nullptr;
  bool m_broken = false;
  bool m_hasProbed = false;
  // Up to when the bytes so far have paid for the waiting.
  TimePoint m_due;
  std::atomic<TimePoint>& m_lagsFrom;
  std::string_view m_unread;
  std::string m_unsent;
  std::array<char, 32 * 1024> m_input;
};

}  // namespace kelvo
