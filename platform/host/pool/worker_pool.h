#pragma once

#include <deque>
#include <functional>
#include <list>
#include <memory>
#include <mutex>
#include <string_view>
#include <thread>
#include <vector>

#include "host/pool/signal.h"
#include "host/service_instance.h"

namespace kelvo {

// The threads of one service, each with an instance of its own. They are started when requests wait.
//
// Work takes one of `limit` places. When there is none for it, a caller who has no work running gets one beyond them,
// up to as many again: so nobody is shut out by the work of another.
class WorkerPool {
 public:
  // Gives null when the instance cannot be built.
  using Builder = std::function<std::unique_ptr<ServiceInstance>()>;

  WorkerPool(size_t limit, Builder build) : m_limit(limit), m_build(std::move(build)) {}
  ~WorkerPool() { Close(); }

  // Calls work(instance) on a worker's thread, first come first served, and waits for its end. False when it did not
  // run: no worker came free in time, none has an instance, or the pool is closed.
  // Work that `edits` may have to wait for the write lock: it gets half of the places, so that reading goes on.
  template <class Work>
  bool Run(int64_t waitMilliseconds, std::string_view caller, bool edits, Work work) {
    Task task{[](void* own, ServiceInstance& instance) { (*static_cast<Work*>(own))(instance); }, &work,
              std::hash<std::string_view>()(caller), edits};
    return Run(task, waitMilliseconds);
  }

  // Lets running and waiting work end, then the instances.
  void Close();

 private:
  enum class Place { none, usual, beyond };

  struct Task {
    void (*call)(void* work, ServiceInstance& instance);
    void* work;
    size_t caller;
    bool edits;
    Place place = Place::none;
    bool ran = false;
    Signal done;
  };

  struct Worker {
    Task* task = nullptr;  // Null with the signal: end.
    Signal wake;
    std::thread thread;
  };

  bool Run(Task& task, int64_t waitMilliseconds);
  bool Submit(Task& task);
  bool Withdraw(Task& task);
  void Work(Worker& worker);
  void OfferSelf(Worker& worker, const Task* done);
  Place FindPlace(const Task& task) const;
  void Begin(Worker& worker, Task& task, Place place);
  void Assign();
  void StartWorker();

  const size_t m_limit;
  const Builder m_build;
  std::mutex m_mutex;
  std::list<Worker> m_workers;
  std::vector<Worker*> m_idle;  // The last one has the warmest caches.
  std::deque<Task*> m_waiting;
  size_t m_starting = 0;
  size_t m_usual = 0, m_usualEditing = 0, m_beyond = 0;  // Work that runs.
  std::vector<size_t> m_callers;                         // Of each of it.
  bool m_closed = false;
  std::atomic<bool> m_lastWasBrief = false;
};

}  // namespace kelvo
