#pragma once

#include <atomic>
#include <chrono>
#include <condition_variable>
#include <deque>
#include <list>
#include <mutex>
#include <thread>

#include "com/hresult.h"
#include "com/work.h"

namespace kelvo {

// Accepts connections and gives each a thread. A thread that waits for its client sleeps in the kernel, so idle
// connections cost a little memory and hold up nobody. One whose client has left takes the next: a new thread starts
// with cold memory.
class Listener {
 public:
  // What a connection's thread tells about itself.
  struct Activity {
    // Nothing would be lost by closing the connection.
    std::atomic<bool> idle{true};
    // An answer is being made.
    std::atomic<bool> working{false};
    // While the thread waits for its client: from when on the client is idle or too slow. Else the end of time.
    std::atomic<std::chrono::steady_clock::time_point> lagsFrom{std::chrono::steady_clock::time_point::max()};
  };
  using Serve = Work<void(int socket, Activity& activity)>;

  // Listens from now on. At `limit` connections the one that has been idle or too slow for longest makes room for a new
  // one.
  Listener(const String& address, int32_t port, size_t limit);
  Listener(const Listener&) = delete;
  ~Listener() { Stop(); }

  // Begins to accept.
  void Start(Serve serve);

  // Closes idle connections and waits for the others. Work takes as long as it takes; a client has `grace` to send the
  // rest of its request, and again to take its answer.
  void Stop(std::chrono::milliseconds grace = std::chrono::seconds(10));
  bool IsStopping() const { return m_stopping; }
  int32_t Port() const { return m_port; }

 private:
  struct Client : Activity {
    int socket = -1;
    bool isLeaving = false;
    // Known only while stopping.
    std::chrono::steady_clock::time_point lastSeenWorking;
  };

  void AcceptAll();
  void Admit(int socket);
  bool MakeRoom();
  void SeeClientsOff(std::chrono::milliseconds grace);
  void ServeClients(std::list<std::thread>::iterator self);
  bool AwaitClient(std::unique_lock<std::mutex>& lock);
  void JoinFinished();

  const int m_socket;
  const int32_t m_port;
  const size_t m_limit;
  Serve m_serve;
  std::atomic<bool> m_stopping{false};
  std::mutex m_mutex;
  std::condition_variable m_clientCame, m_clientLeft;
  std::list<Client> m_clients;
  std::deque<std::list<Client>::iterator> m_unserved;  // Those whose thread has yet to begin.
  std::list<std::thread> m_threads, m_finished;
  size_t m_resting = 0;  // Threads without a client.
  std::thread m_acceptor;
};

}  // namespace kelvo
