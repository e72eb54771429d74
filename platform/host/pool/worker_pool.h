#pragma once

#include <array>
#include <deque>
#include <functional>
#include <list>
#include <memory>
#include <mutex>
#include <string_view>
#include <thread>
#include <vector>

#include "base/enum_values.h"
#include "host/pool/signal.h"
#include "host/service_instance.h"

namespace kelvo {

// What may have to wait for the write lock, for as long as another program writes, has places of its own: so reading
// goes on. And replicas take long, so edits do not share theirs with them. Resizing reads, but waits for another
// process that makes the picture smaller.
enum class WorkKind { reading, editing, holding, resizing };

constexpr bool OnlyReads(WorkKind kind) { return kind == WorkKind::reading || kind == WorkKind::resizing; }

// Late: no worker came free in time. Refused: none has an instance, or the pool is closed.
enum class WorkEnd { done, late, refused };

// The threads of one service, each with an instance of its own. They are started when requests wait.
//
// Reading has `limit` places, each other kind half as many. When there is none for some work, a caller who has nothing
// running gets one beyond them, up to `limit`: so nobody is shut out by the work of another.
class WorkerPool {
 public:
  // Gives null when the instance cannot be built.
  using Builder = std::function<std::unique_ptr<ServiceInstance>()>;

  WorkerPool(size_t limit, Builder build) : m_limit(limit), m_build(std::move(build)) {}
  ~WorkerPool() { Close(); }

  // Calls work(instance) on a worker's thread, first come first served, and waits for its end.
  template <class Work>
  WorkEnd Run(int64_t waitMilliseconds, std::string_view caller, WorkKind kind, Work work) {
    Task task{[](void* own, ServiceInstance& instance) { (*static_cast<Work*>(own))(instance); }, &work,
              std::hash<std::string_view>()(caller), kind};
    return Run(task, waitMilliseconds);
  }

  // Lets running and waiting work end, then the instances.
  void Close();

 private:
  struct Task {
    void (*call)(void* work, ServiceInstance& instance);
    void* work;
    size_t caller;
    WorkKind kind;
    size_t* places = nullptr;  // The taken ones of the kind that it has.
    WorkEnd end = WorkEnd::refused;
    Signal done;
  };

  struct Worker {
    Task* task = nullptr;  // Null with the signal: end.
    Signal wake;
    std::thread thread;
  };

  WorkEnd Run(Task& task, int64_t waitMilliseconds);
  bool Submit(Task& task);
  bool Withdraw(Task& task);
  void Work(Worker& worker);
  void OfferSelf(Worker& worker, const Task* done);
  bool TakePlace(Task& task);
  void LeavePlace(const Task& task);
  Worker& Begin(Task& task);
  void Assign();
  bool StartWorker();

  const size_t m_limit;
  const Builder m_build;
  std::mutex m_mutex;
  std::list<Worker> m_workers;
  std::vector<Worker*> m_idle;  // The last one has the warmest caches.
  std::deque<Task*> m_waiting;
  std::array<size_t, ValueCount<WorkKind>()> m_usual = {};  // Taken places, by the kind of work.
  size_t m_beyond = 0;
  std::vector<size_t> m_callers;  // Who have them.
  bool m_closed = false;
  std::atomic<bool> m_lastWasBrief = false;
};

}  // namespace kelvo
