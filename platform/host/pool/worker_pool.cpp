#include "host/pool/worker_pool.h"

#include <algorithm>
#include <system_error>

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
  if (!m_idle.empty() && MayBegin(task)) {
    Worker* worker = m_idle.back();
    m_idle.pop_back();
    m_editing += task.edits;
    lock.unlock();
    worker->task = &task;
    worker->wake.Set();
    return true;
  }
  if (m_workers.size() < m_limit && m_starting <= m_waiting.size() && MayBegin(task)) {
    Worker& worker = m_workers.emplace_back();
    try {
      worker.thread = std::thread(&WorkerPool::Work, this, std::ref(worker));
      ++m_starting;
    } catch (const std::system_error&) {
      m_workers.pop_back();
      if (m_workers.empty()) return false;
    }
  }
  m_waiting.push_back(&task);
  return true;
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
  std::unique_ptr<ServiceInstance> instance = m_build();
  {
    std::lock_guard lock(m_mutex);
    --m_starting;
  }
  OfferSelf(worker, false);
  for (bool justBuilt = true; worker.wake.Wait() && worker.task; justBuilt = false) {
    Task& task = *std::exchange(worker.task, nullptr);
    if (!instance && !justBuilt) instance = m_build();
    const auto start = std::chrono::steady_clock::now();
    if (instance) {
      task.ran = Succeeded(Guarded([&] {
        task.call(task.work, *instance);
        return S_OK;
      }));
    }
    m_lastWasBrief = std::chrono::steady_clock::now() - start < Signal::kWakefulTime;
    // In this order, so that a caller who asks again at once finds this worker and starts no other.
    OfferSelf(worker, task.edits);
    task.done.Set();
    worker.wake.StayAwake();
  }
}

// An edit that must still wait is taken by the worker of one that runs.
void WorkerPool::OfferSelf(Worker& worker, bool hasEdited) {
  std::lock_guard lock(m_mutex);
  m_editing -= hasEdited;
  const auto next = std::ranges::find_if(m_waiting, [&](const Task* task) { return MayBegin(*task); });
  if (next != m_waiting.end()) {
    worker.task = *next;
    m_editing += worker.task->edits;
    m_waiting.erase(next);
  } else if (!m_closed) {
    return m_idle.push_back(&worker);
  }
  worker.wake.Set();
}

bool WorkerPool::MayBegin(const Task& task) const { return !task.edits || m_editing < (m_limit + 1) / 2; }

}  // namespace kelvo
