#include "host/pool/worker_pool.h"

#include <algorithm>
#include <system_error>

namespace kelvo {

bool WorkerPool::Run(Task& task, int64_t waitMilliseconds) {
  if (!Submit(task)) return false;
  if (!task.done.Wait(waitMilliseconds) && !Withdraw(task)) task.done.Wait();
  return task.ran;
}

bool WorkerPool::Submit(Task& task) {
  std::unique_lock lock(m_mutex);
  if (m_closed) return false;
  if (!m_idle.empty()) {
    Worker* worker = m_idle.back();
    m_idle.pop_back();
    lock.unlock();
    worker->task = &task;
    worker->wake.Set();
    return true;
  }
  if (m_workers.size() < m_limit && m_starting <= m_waiting.size()) {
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
  OfferSelf(worker);
  for (bool justBuilt = true; worker.wake.Wait() && worker.task; justBuilt = false) {
    Task& task = *std::exchange(worker.task, nullptr);
    if (!instance && !justBuilt) instance = m_build();
    if (instance) {
      task.ran = Succeeded(Guarded([&] {
        task.call(task.work, *instance);
        return S_OK;
      }));
    }
    // In this order, so that a caller who asks again at once finds this worker and starts no other.
    OfferSelf(worker);
    task.done.Set();
  }
}

void WorkerPool::OfferSelf(Worker& worker) {
  std::lock_guard lock(m_mutex);
  if (m_waiting.empty() && !m_closed) return m_idle.push_back(&worker);
  if (!m_waiting.empty()) {
    worker.task = m_waiting.front();
    m_waiting.pop_front();
  }
  worker.wake.Set();
}

}  // namespace kelvo
