#pragma once

#include <atomic>
#include <functional>
#include <memory>
#include <vector>

#include "com/date.h"
#include "host/configuration.h"
#include "host/state/chore.h"

namespace kelvo {

// Removes what has had its time at `now`: result files and uploads after a day, finished jobs and their files after
// a week, expired answers.
void SweepState(const HostConfiguration& host, Moment now);

// What a container does beside its requests: delivers webhooks, sees to a worker for open jobs, and sweeps.
class Housekeeper {
 public:
  using ServiceList = std::function<std::vector<std::shared_ptr<const ServiceDefinition>>()>;

  Housekeeper(const HostConfiguration& host, ServiceList services);
  ~Housekeeper();

 private:
  void DeliverAllWebhooks();
  void SeeToJobs();

  const HostConfiguration& m_host;
  ServiceList m_services;
  std::atomic<bool> m_isStopping{false};
  Chore m_webhooks, m_jobs, m_sweep;
};

}  // namespace kelvo
