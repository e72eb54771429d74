/*
 * Runs each task on a thread that owns its own service instance, while the caller waits in Run. A
 * task passes from Submit either straight to an idle worker or into m_waiting, from which Assign
 * takes it when a place and a worker are free. A worker ends its turn by giving back the place and
 * offering itself, and only then tells the caller. The lists and counters change under m_mutex.
 */
#include "host/pool/worker_pool.h"

#include <algorithm>

namespace kelvo {

WorkEnd WorkerPool::Run(Task& task, int64_t waitMilliseconds) {
  if (!Submit(task)) return WorkEnd::refused;
  if (m_lastWasBrief) task.done.StayAwake();
  if (!task.done.Wait(waitMilliseconds)) {
    // Once a worker has the task it can no longer be withdrawn. The task and its work lie on the
    // caller's stack, so Run must then wait for the end, however long.
    if (Withdraw(task)) return WorkEnd::late;
    task.done.Wait();
  }
  return task.end;
}

bool WorkerPool::Submit(Task& task) {
  std::unique_lock lock(m_mutex);
  if (m_closed) return false;
  if (!m_idle.empty() && TakePlace(task)) {
    Worker& worker = Begin(task);
    lock.unlock();
    worker.wake.Set();
    return true;
  }
  m_waiting.push_back(&task);
  Assign();
  // Without workers nothing was idle, so Assign has removed nothing and the last entry is still
  // this task. It is refused, as nobody would ever take it.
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
  // Joined without the lock, since ending workers need it in OfferSelf. The list no longer
  // changes, because Assign starts no worker once m_closed is set.
  for (Worker& worker : m_workers) worker.thread.join();
}

void WorkerPool::Work(Worker& worker) {
  std::unique_ptr<ServiceInstance> instance;
  const auto build = [&] { Ignore(Guarded([&] { instance = m_build(); })); };
  build();
  OfferSelf(worker, nullptr);
  for (bool justBuilt = true; worker.wake.Wait() && worker.task; justBuilt = false) {
    Task& task = *std::exchange(worker.task, nullptr);
    // A failed build is tried again before each later task, but not right after the first try.
    // Without an instance the task keeps its initial end, refused.
    if (!instance && !justBuilt) build();
    const auto start = std::chrono::steady_clock::now();
    if (instance && Succeeded(Guarded([&] { task.call(task.work, *instance); }))) task.end = WorkEnd::done;
    m_lastWasBrief = std::chrono::steady_clock::now() - start < Signal::kWakefulTime;
    // In this order, so that a caller who asks again at once finds this worker and starts no other.
    OfferSelf(worker, &task);
    // From here on the caller may destroy the task, so nothing below may touch it.
    task.done.Set();
    worker.wake.StayAwake();
  }
}

void WorkerPool::OfferSelf(Worker& worker, const Task* done) {
  std::lock_guard lock(m_mutex);
  if (done) LeavePlace(*done);
  m_idle.push_back(&worker);
  Assign();
  // Work that must still wait is taken by the worker of what runs.
  if (m_closed && std::erase(m_idle, &worker) > 0) worker.wake.Set();
}

bool WorkerPool::TakePlace(Task& task) {
  size_t& usual = m_usual[static_cast<size_t>(task.kind)];
  // With a limit of 5, reading has 5 places and each other kind (5 + 1) / 2 = 3.
  if (usual < (task.kind == WorkKind::reading ? m_limit : (m_limit + 1) / 2)) {
    task.places = &usual;
  } else if (m_beyond < m_limit && std::ranges::count(m_callers, task.caller) == 0) {
    task.places = &m_beyond;
  } else {
    return false;
  }
  ++*task.places;
  m_callers.push_back(task.caller);
  return true;
}

void WorkerPool::LeavePlace(const Task& task) {
  --*task.places;
  m_callers.erase(std::ranges::find(m_callers, task.caller));
}

WorkerPool::Worker& WorkerPool::Begin(Task& task) {
  Worker& worker = *m_idle.back();
  m_idle.pop_back();
  worker.task = &task;
  return worker;
}

// Gives the waiting work to idle workers, first come first served, and starts workers where these are too few.
void WorkerPool::Assign() {
  // Waiting tasks take places even without an idle worker, so that m_callers counts the threads
  // needed: with 2 running and 3 more that fit, workers are started until there are 5. Those still
  // building count too. The borrowed places are then given back.
  std::vector<const Task*> lacking;
  for (auto next = m_waiting.begin(); next != m_waiting.end();) {
    Task& task = **next;
    if (!TakePlace(task)) {
      ++next;
    } else if (!m_idle.empty()) {
      next = m_waiting.erase(next);
      Begin(task).wake.Set();
    } else {
      ++next;
      lacking.push_back(&task);
    }
  }
  while (m_workers.size() < m_callers.size() && !m_closed && StartWorker()) {
  }
  // A worker that comes free earlier may take them.
  for (const Task* task : lacking) LeavePlace(*task);
}

bool WorkerPool::StartWorker() {
  Worker& worker = m_workers.emplace_back();
  try {
    worker.thread = std::thread(&WorkerPool::Work, this, std::ref(worker));
    return true;
  } catch (const std::exception&) {
    m_workers.pop_back();
    return false;
  }
}

}  // namespace kelvo
