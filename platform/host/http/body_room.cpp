#include "host/http/body_room.h"

#include <sys/socket.h>

#include <algorithm>

namespace kelvo {
namespace {

using namespace std::chrono_literals;

// Bodies grow in such pieces; one that has no more is not counted.
constexpr size_t kPiece = 256 * 1024;
// Whoever needs longer for a piece may have to give way.
constexpr auto kPatience = 1s;
// As long as requests wait for a worker.
constexpr auto kLongestWait = 60s;

}  // namespace

BodyRoom::Body::~Body() {
  if (!m_isLarge) return;
  const std::lock_guard lock(m_room.m_mutex);
  m_room.m_held -= m_holder->size;
  m_room.m_work -= m_holder->work;
  m_room.m_holders.erase(m_holder);
  m_room.m_changed.notify_all();
}

bool BodyRoom::Body::Add(size_t bytes) {
  m_size += bytes;
  if (m_size <= kPiece) return true;
  Enter();
  while (m_holder->size < m_size) {
    if (!m_room.Extend(*m_holder)) return false;
  }
  return true;
}

bool BodyRoom::Body::AddForWork(size_t bytes) {
  if (bytes <= kPiece) return true;
  Enter();
  Complete();
  return m_room.ExtendForWork(*m_holder, bytes);
}

void BodyRoom::Body::Enter() {
  if (m_isLarge) return;
  const std::lock_guard lock(m_room.m_mutex);
  m_holder = m_room.m_holders.insert(m_room.m_holders.end(), {.socket = m_socket, .lastPiece = Clock::now()});
  m_isLarge = true;
}

void BodyRoom::Body::Complete() {
  if (!m_isLarge) return;
  const std::lock_guard lock(m_room.m_mutex);
  m_holder->isArriving = false;
}

bool BodyRoom::Body::IsTurnedAway() {
  if (!m_isLarge) return false;
  const std::lock_guard lock(m_room.m_mutex);
  return m_holder->isTurnedAway;
}

bool BodyRoom::Extend(Holder& holder) {
  std::unique_lock lock(m_mutex);
  const Clock::time_point end = Clock::now() + kLongestWait;
  holder.isWaiting = true;
  while (m_held + kPiece > m_limit && !holder.isTurnedAway) {
    if (Holder* slowest = FindSlowest()) {
      slowest->isTurnedAway = true;
      // It may be asleep over its client; an answer still goes out.
      shutdown(slowest->socket, SHUT_RD);
      m_changed.notify_all();
    } else if (Clock::now() >= end) {
      holder.isTurnedAway = true;
    }
    if (!holder.isTurnedAway) m_changed.wait_for(lock, kPatience);
  }
  holder.isWaiting = false;
  holder.lastPiece = Clock::now();
  if (holder.isTurnedAway) return false;
  holder.size += kPiece;
  m_held += kPiece;
  return true;
}

// Nobody who waits here holds room for work, so they cannot wait for each other.
bool BodyRoom::ExtendForWork(Holder& holder, size_t bytes) {
  std::unique_lock lock(m_mutex);
  const auto hasRoom = [&] { return m_held + bytes <= m_limit || m_work == 0; };
  if (!m_changed.wait_for(lock, kLongestWait, hasRoom)) return false;
  holder.size += bytes;
  holder.work = bytes;
  m_held += bytes;
  m_work += bytes;
  return true;
}

// Null when all who could give way are quick, or one has been told to already.
BodyRoom::Holder* BodyRoom::FindSlowest() {
  Holder* slowest = nullptr;
  bool anyMovesOn = false;
  for (Holder& holder : m_holders) {
    if (holder.isTurnedAway) return nullptr;
    anyMovesOn |= !holder.isWaiting;
    if (!holder.isArriving || holder.isWaiting || Clock::now() - holder.lastPiece < kPatience) continue;
    if (!slowest || holder.lastPiece < slowest->lastPiece) slowest = &holder;
  }
  if (slowest || anyMovesOn) return slowest;
  // They all wait for each other: the one that has least loses least.
  const auto least = std::ranges::min_element(m_holders, {}, &Holder::size);
  return least == m_holders.end() ? nullptr : &*least;
}

}  // namespace kelvo
