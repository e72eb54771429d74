#pragma once

#include <atomic>
#include <functional>
#include <memory>
#include <thread>
#include <vector>

#include "com/date.h"
#include "host/configuration.h"
#include "host/pool/signal.h"

namespace kelvo {

// Removes what has had its time at `now`: result files and uploads after a day, finished jobs and their files after
// a week, expired answers.
HRESULT SweepState(const HostConfiguration& host, Moment now);

// The container's own thread: looks for replaced files, delivers webhooks, sees to a worker for open jobs, and sweeps.
class Housekeeper {
 public:
  using ServiceList = std::function<std::vector<std::shared_ptr<const ServiceDefinition>>()>;

  Housekeeper(const HostConfiguration& host, ServiceList services);
  ~Housekeeper();

 private:
  void Run();
  HRESULT DeliverAllWebhooks();
  HRESULT SeeToJobs();

  const HostConfiguration& m_host;
  ServiceList m_services;
  std::atomic<bool> m_stop{false};
  Signal m_wake;
  std::thread m_thread;
};

}  // namespace kelvo
