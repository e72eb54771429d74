#pragma once

#include <atomic>
#include <memory>

#include "com/date.h"
#include "host/configuration.h"
#include "host/state/chore.h"

namespace kelvo {

// Removes what has had its time at `now`: result files and uploads after a day, finished jobs and their files after
// a week, expired answers.
void SweepState(const HostConfiguration& host, Moment now);

// What a container does beside its requests: sees to a worker for open jobs, and sweeps.
class Housekeeper {
 public:
  explicit Housekeeper(const HostConfiguration& host);

 private:
  Chore m_jobs, m_sweep;
};

// Tells the subscribers of one service: those that hang hold up no other.
class WebhookDelivery {
 public:
  WebhookDelivery(const HostConfiguration& host, std::shared_ptr<const ServiceDefinition> service);
  ~WebhookDelivery() { m_isStopping = true; }

 private:
  std::atomic<bool> m_isStopping{false};
  Chore m_chore;
};

}  // namespace kelvo
