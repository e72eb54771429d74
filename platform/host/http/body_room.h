#pragma once

#include <chrono>
#include <condition_variable>
#include <list>
#include <mutex>

namespace kelvo {

// The memory for all large bodies together. A client who is slow about its own makes room for the others; work that has
// its body is waited for.
class BodyRoom {
 public:
  class Body;

  explicit BodyRoom(size_t limit) : m_limit(limit) {}

 private:
  friend class Body;
  using Clock = std::chrono::steady_clock;

  struct Holder {
    int socket;
    size_t size = 0;
    size_t work = 0;  // of the size
    Clock::time_point lastPiece;
    bool isArriving = true;
    bool isWaiting = false;
    bool isTurnedAway = false;
  };

  bool Extend(Holder& holder);
  bool ExtendForWork(Holder& holder, size_t bytes);
  Holder* FindSlowest();

  const size_t m_limit;
  std::mutex m_mutex;
  std::condition_variable m_changed;
  std::list<Holder> m_holders;
  size_t m_held = 0, m_work = 0;
};

// What one request holds, until it is answered.
class BodyRoom::Body {
 public:
  Body(BodyRoom& room, int socket) : m_room(room), m_socket(socket) {}
  Body(const Body&) = delete;
  ~Body();

  // False when the request must give way.
  bool Add(size_t bytes);
  // For work on what has arrived, all at once: even more than the whole room, when nobody else has any for work.
  bool AddForWork(size_t bytes);
  // It has arrived whole.
  void Complete();
  bool IsTurnedAway();
  // What it holds, as far as that counts.
  size_t Size() const { return m_isLarge ? m_holder->size : 0; }

 private:
  void Enter();

  BodyRoom& m_room;
  const int m_socket;
  size_t m_size = 0;
  bool m_isLarge = false;
  std::list<Holder>::iterator m_holder;
};

}  // namespace kelvo
