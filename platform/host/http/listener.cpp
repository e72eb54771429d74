/*
 * Accepts sockets on one thread and serves them on others that are used again. Admit puts a client
 * into m_clients and m_unserved, then wakes a resting thread or starts one; ServeClients works the
 * queue off until no client comes for a while. m_mutex guards the lists and m_resting, while the
 * Activity of a client is atomic, as its thread changes it during a look from MakeRoom or
 * SeeClientsOff. A thread cannot join itself, so it moves to m_finished for others to join. Stop
 * ends the accepting first, then sees the clients off.
 */
#include "host/http/listener.h"

#include <netdb.h>
#include <netinet/in.h>
#include <poll.h>
#include <sys/resource.h>
#include <sys/socket.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstring>

#include "base/text.h"

namespace kelvo {
namespace {

using SteadyClock = std::chrono::steady_clock;

constexpr std::chrono::milliseconds kLookInterval{20};
constexpr std::chrono::seconds kLongestRest{5};

// Half of the files that the process may open stay for databases and uploads.
size_t AffordableConnections() {
  rlimit files{};
  getrlimit(RLIMIT_NOFILE, &files);
  const rlimit raised{files.rlim_max, files.rlim_max};
  if (setrlimit(RLIMIT_NOFILE, &raised) == 0) files = raised;
  return files.rlim_cur / 2;
}

int OpenSocket(const String& address, int32_t port) {
  const auto complaint = [&](const char* reason) {
    return Format("Cannot listen on %s port %d: %s.", address, port, reason);
  };
  addrinfo wanted{};
  wanted.ai_socktype = SOCK_STREAM;
  wanted.ai_flags = AI_PASSIVE | AI_NUMERICSERV;
  addrinfo* found = nullptr;
  if (const int error = getaddrinfo(address.c_str(), std::to_string(port).c_str(), &wanted, &found)) {
    Fail(E_FAIL, complaint(gai_strerror(error)));
  }
  const std::unique_ptr<addrinfo, decltype(&freeaddrinfo)> owner(found, freeaddrinfo);
  const int on = 1;
  const int opened = socket(found->ai_family, SOCK_STREAM | SOCK_CLOEXEC | SOCK_NONBLOCK, 0);
  if (opened < 0 || setsockopt(opened, SOL_SOCKET, SO_REUSEADDR, &on, sizeof on) != 0 ||
      bind(opened, found->ai_addr, found->ai_addrlen) != 0 || listen(opened, SOMAXCONN) != 0) {
    // Kept before close, which may change errno.
    const int error = errno;
    if (opened >= 0) close(opened);
    Fail(E_FAIL, complaint(std::strerror(error)) + (error == EADDRINUSE ? " --port 0 takes a free one." : ""));
  }
  return opened;
}

int32_t PortOf(int socket) {
  sockaddr_in6 address{};  // The port lies at the same place for both families.
  socklen_t size = sizeof address;
  getsockname(socket, reinterpret_cast<sockaddr*>(&address), &size);
  return ntohs(address.sin6_port);
}

}  // namespace

Listener::Listener(const String& address, int32_t port, size_t limit)
    : m_socket(OpenSocket(address, port)),
      m_port(PortOf(m_socket)),
      m_limit(std::min(limit, AffordableConnections())) {}

void Listener::Start(Serve serve) {
  m_serve = std::move(serve);
  m_acceptor = std::thread(&Listener::AcceptAll, this);
}

void Listener::Stop(std::chrono::milliseconds grace) {
  if (m_stopping.exchange(true)) return;
  // Wakes the acceptor from poll. The socket is closed only after the join, so its number cannot
  // come to mean another file while the acceptor still uses it.
  shutdown(m_socket, SHUT_RDWR);
  if (m_acceptor.joinable()) m_acceptor.join();
  close(m_socket);
  SeeClientsOff(grace);
  JoinFinished();
}

// Cutting off a request that is at work would save its edits and tell nobody.
void Listener::SeeClientsOff(std::chrono::milliseconds grace) {
  const SteadyClock::time_point start = SteadyClock::now();
  std::unique_lock lock(m_mutex);
  do {
    const SteadyClock::time_point now = SteadyClock::now();
    for (Client& client : m_clients) {
      if (client.working) client.lastSeenWorking = now;
      // While a client is at work, lastSeenWorking moves along with now. With a grace of 10 s,
      // work that ends 25 s after the start leaves until about 35 s to take the answer.
      if (now > std::max(start, client.lastSeenWorking) + grace) {
        shutdown(client.socket, SHUT_RDWR);
      } else if (client.idle || now > start + grace) {
        shutdown(client.socket, SHUT_RD);
      }
    }
  } while (!m_clientLeft.wait_for(lock, kLookInterval, [&] { return m_clients.empty(); }));
  // Resting threads would otherwise sleep on for up to kLongestRest. m_threads is empty once each
  // has moved itself to m_finished.
  m_clientCame.notify_all();
  m_clientLeft.wait(lock, [&] { return m_threads.empty(); });
}

void Listener::AcceptAll() {
  while (!m_stopping) {
    pollfd readable{m_socket, POLLIN, 0};
    poll(&readable, 1, 1000);
    const int socket = accept4(m_socket, nullptr, nullptr, SOCK_CLOEXEC);
    if (socket >= 0) {
      if (Failed(Guarded([&] { Admit(socket); }))) close(socket);
    } else if (errno == EMFILE || errno == ENFILE || errno == ENOMEM) {
      // The client stays in the queue of the socket, so poll would return at once and the loop
      // would spin.
      std::this_thread::sleep_for(std::chrono::milliseconds(20));
    }
    JoinFinished();
  }
}

void Listener::Admit(int socket) {
  std::lock_guard lock(m_mutex);
  if (m_clients.size() >= m_limit && !MakeRoom()) {
    close(socket);
    return;
  }
  const auto client = m_clients.emplace(m_clients.end());
  client->socket = socket;
  m_unserved.push_back(client);
  // A woken thread counts as resting until it holds the lock. With 2 unserved and 1 resting, the
  // second client therefore needs a new thread.
  if (m_unserved.size() <= m_resting) return m_clientCame.notify_one();
  const auto thread = m_threads.emplace(m_threads.end());
  try {
    *thread = std::thread(&Listener::ServeClients, this, thread);
  } catch (const std::exception&) {
    m_threads.erase(thread);
    // The system gives no more. This client takes the thread of the one that leaves.
    if (MakeRoom()) return;
    m_unserved.pop_back();
    close(socket);
    m_clients.erase(client);
  }
}

bool Listener::MakeRoom() {
  Client* slowest = nullptr;
  // Whoever lags only from a later moment is not chosen: a client with credit left, or one whose
  // lagsFrom is max() because nobody waits for it.
  SteadyClock::time_point earliest = SteadyClock::now();
  for (Client& client : m_clients) {
    const SteadyClock::time_point lagsFrom = client.lagsFrom;
    if (client.isLeaving || lagsFrom > earliest) continue;
    slowest = &client;
    earliest = lagsFrom;
  }
  if (!slowest) return false;
  slowest->isLeaving = true;
  // A request that has arrived whole in the meantime must still get its answer.
  const bool isSending = !slowest->idle && !slowest->working;
  // lagsFrom is read anew, as the client may have caught up. Ending only the input lets an answer
  // still go out.
  shutdown(slowest->socket, isSending && SteadyClock::now() >= slowest->lagsFrom.load() ? SHUT_RDWR : SHUT_RD);
  return true;
}

void Listener::ServeClients(std::list<std::thread>::iterator self) {
  std::unique_lock lock(m_mutex);
  while (AwaitClient(lock)) {
    const auto client = m_unserved.front();
    m_unserved.pop_front();
    // A list keeps its elements in place, so the client stays valid without the lock while others
    // come and go.
    lock.unlock();
    client->lagsFrom = SteadyClock::now();
    Ignore(Guarded([&] { m_serve(client->socket, *client); }));
    lock.lock();
    // Closed under the lock and together with the entry: otherwise MakeRoom or SeeClientsOff could
    // shut down a number that already belongs to a new connection.
    close(client->socket);
    m_clients.erase(client);
    m_clientLeft.notify_all();
  }
  m_finished.splice(m_finished.end(), m_threads, self);
  m_clientLeft.notify_all();
}

bool Listener::AwaitClient(std::unique_lock<std::mutex>& lock) {
  ++m_resting;
  const bool came = m_clientCame.wait_for(lock, kLongestRest, [&] { return !m_unserved.empty() || m_stopping; });
  --m_resting;
  // Clients already taken in are served even when stopping.
  return came && !m_unserved.empty();
}

void Listener::JoinFinished() {
  std::list<std::thread> finished;
  {
    std::lock_guard lock(m_mutex);
    finished.swap(m_finished);
  }
  for (std::thread& thread : finished) thread.join();
}

}  // namespace kelvo
