#include "host/pool/worker_pool.h"

#include <algorithm>

namespace kelvo {

bool WorkerPool::Run(Task& task, int64_t waitMilliseconds) {
  if (!Submit(task)) return false;
  if (m_lastWasBrief) task.done.StayAwake();
  if (!task.done.Wait(waitMilliseconds) && !Withdraw(task)) task.done.Wait();
  return task.ran;
}

bool WorkerPool::Submit(Task& task) {
  std::unique_lock lock(m_mutex);
  if (m_closed) return false;
  if (const Place place = m_idle.empty() ? Place::none : FindPlace(task); place != Place::none) {
    Worker* worker = m_idle.back();
    m_idle.pop_back();
    Begin(*worker, task, place);
    lock.unlock();
    worker->wake.Set();
    return true;
  }
  m_waiting.push_back(&task);
  Assign();
  if (!m_workers.empty()) return true;
  m_waiting.pop_back();
  return false;
}

bool WorkerPool::Withdraw(Task& task) {
  std::lock_guard lock(m_mutex);
  return std::erase(m_waiting, &task) > 0;
}

void WorkerPool::Close() {
  {
    std::lock_guard lock(m_mutex);
    if (std::exchange(m_closed, true)) return;
    for (Worker* worker : std::exchange(m_idle, {})) worker->wake.Set();
  }
  for (Worker& worker : m_workers) worker.thread.join();
}

void WorkerPool::Work(Worker& worker) {
  std::unique_ptr<ServiceInstance> instance;
  const auto build = [&] { Ignore(Guarded([&] { instance = m_build(); })); };
  build();
  {
    std::lock_guard lock(m_mutex);
    --m_starting;
  }
  OfferSelf(worker, nullptr);
  for (bool justBuilt = true; worker.wake.Wait() && worker.task; justBuilt = false) {
    Task& task = *std::exchange(worker.task, nullptr);
    if (!instance && !justBuilt) build();
    const auto start = std::chrono::steady_clock::now();
    if (instance) {
      task.ran = Succeeded(Guarded([&] { task.call(task.work, *instance); }));
    }
    m_lastWasBrief = std::chrono::steady_clock::now() - start < Signal::kWakefulTime;
    // In this order, so that a caller who asks again at once finds this worker and starts no other.
    OfferSelf(worker, &task);
    task.done.Set();
    worker.wake.StayAwake();
  }
}

void WorkerPool::OfferSelf(Worker& worker, const Task* done) {
  std::lock_guard lock(m_mutex);
  if (done) {
    m_usual -= done->place == Place::usual;
    m_usualEditing -= done->place == Place::usual && done->edits;
    m_beyond -= done->place == Place::beyond;
    m_callers.erase(std::ranges::find(m_callers, done->caller));
  }
  m_idle.push_back(&worker);
  Assign();
  // Work that must still wait is taken by the worker of what runs.
  if (m_closed && std::erase(m_idle, &worker) > 0) worker.wake.Set();
}

WorkerPool::Place WorkerPool::FindPlace(const Task& task) const {
  if (m_usual < m_limit && (!task.edits || m_usualEditing < (m_limit + 1) / 2)) return Place::usual;
  return m_beyond < m_limit && std::ranges::count(m_callers, task.caller) == 0 ? Place::beyond : Place::none;
}

void WorkerPool::Begin(Worker& worker, Task& task, Place place) {
  worker.task = &task;
  task.place = place;
  m_usual += place == Place::usual;
  m_usualEditing += place == Place::usual && task.edits;
  m_beyond += place == Place::beyond;
  m_callers.push_back(task.caller);
}

// Gives the waiting work to idle workers, first come first served, and starts workers where these are too few.
void WorkerPool::Assign() {
  size_t lacking = 0;
  for (auto next = m_waiting.begin(); next != m_waiting.end();) {
    const Place place = FindPlace(**next);
    if (place == Place::none) {
      ++next;
    } else if (!m_idle.empty()) {
      Worker* worker = m_idle.back();
      m_idle.pop_back();
      Begin(*worker, **next, place);
      next = m_waiting.erase(next);
      worker->wake.Set();
    } else {
      ++next;
      const size_t most = place == Place::usual ? m_limit + m_beyond : 2 * m_limit;
      if (++lacking > m_starting && m_workers.size() < most && !m_closed) StartWorker();
    }
  }
}

void WorkerPool::StartWorker() {
  Worker& worker = m_workers.emplace_back();
  try {
    worker.thread = std::thread(&WorkerPool::Work, this, std::ref(worker));
    ++m_starting;
  } catch (const std::exception&) {
    m_workers.pop_back();
  }
}

}  // namespace kelvo
