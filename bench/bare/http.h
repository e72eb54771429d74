#pragma once

#include <string>
#include <string_view>
#include <thread>
#include <utility>
#include <vector>

#include "bare/answers.h"

// The least of HTTP, on 127.0.0.1: for GET requests that arrive in one piece.
namespace bare {

class Socket {
 public:
  explicit Socket(int handle);
  Socket(Socket&& other) noexcept : m_handle(std::exchange(other.m_handle, -1)) {}
  ~Socket();

  int Handle() const { return m_handle; }

 private:
  int m_handle;
};

// It costs so little that what is measured is the server.
class Client {
 public:
  Client(int port, bool takesGzip);

  // The body as it came; it lasts until the next request. Throws unless the status is 200.
  std::string_view Get(std::string_view target);

 private:
  Socket m_socket;
  bool m_takesGzip;
  std::string m_received;
};

// Answers "geometry=west,south,east,north" as Reader does, on a thread for each of `clients` connections. It ends when
// they have.
class WindowServer {
 public:
  WindowServer(const std::string& file, const std::string& head, int clients);
  ~WindowServer();

  int Port() const;

 private:
  Socket m_listener;
  std::vector<std::jthread> m_threads;
};

}  // namespace bare
