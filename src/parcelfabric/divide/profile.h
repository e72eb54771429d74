#pragma once

#include <array>
#include <chrono>

#include "module/platform.h"

// Tells the log how long each step of a divide took.
namespace orvane::parcelfabric {

enum class DivideStep { CalculateLines, SplitLines, RetireParcel, AddParcels, AddLinesAndPoints, UpdateArea };

// The times of one divide and of its steps, written when it goes out of scope: in a server line by line to its log,
// elsewhere as one event.
class ProfileLog {
 public:
  explicit ProfileLog(const Guid& record) : m_record(record) {}
  ProfileLog(const ProfileLog&) = delete;
  ProfileLog& operator=(const ProfileLog&) = delete;
  ~ProfileLog();

  template <class Work>
  HRESULT Time(DivideStep step, Work&& work) noexcept {
    const Clock::time_point start = Clock::now();
    const HRESULT result = Guarded(work);
    m_steps[static_cast<size_t>(step)] += Clock::now() - start;
    return result;
  }

 private:
  using Clock = std::chrono::steady_clock;

  void Write() const;

  Guid m_record;
  Clock::time_point m_start = Clock::now();
  std::array<Clock::duration, static_cast<size_t>(DivideStep::UpdateArea) + 1> m_steps{};
};

}  // namespace orvane::parcelfabric
