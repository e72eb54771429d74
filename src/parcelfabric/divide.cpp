/*
 * Runs a parcel divide and logs the time spent in its steps, whether it succeeds or fails. The
 * divide reports only the beginning of a step, so the profile closes the running step when the
 * next one begins or the log is written. The step begun last is remembered, and gives a failure
 * its text.
 */
#include "parcelfabric/divide.h"

#include <array>
#include <chrono>

#include "base/enum_values.h"
#include "base/log.h"

namespace orvane::parcelfabric {
namespace {

using parcels::DivideStep;

constexpr char kName[] = "DivideParcelImpl";
constexpr int32_t kProfileEvent = 2;
constexpr size_t kLabelWidth = 50;

// By DivideStep.
constexpr struct {
  const char *label, *failure;
} kSteps[] = {{"Calculate divide lines timer:", "Calculate Divide Lines For Polygons Failed"},
              {"Split parcel lines timer:", "Split Parcel Lines Failed"},
              {"Retire parcel timer:", "Retire Parcel Feature Failed"},
              {"Add parcels from geometries timer:", "Add Parcels From Geometries Failed"},
              {"Add lines and points timer:", "Add Parcel Lines And Points Failed"},
              {"Update area timer:", "Update Area Failed"}};
// Both the texts and the times are indexed by the step's number, so a step without a row must not
// compile. The order of the rows is not checked.
static_assert(std::size(kSteps) == ValueCount<DivideStep>());

// "1:02:05.500"
String FormatElapsedTime(std::chrono::milliseconds elapsed) {
  // 3,725,500 ms: one hour leaves 125,500, two minutes leave 5,500, which prints as 05.500. Hours
  // are not wrapped into days.
  const std::chrono::hh_mm_ss time(elapsed);
  return Format("%d:%02d:%02d.%03d", time.hours().count(), time.minutes().count(), time.seconds().count(),
                time.subseconds().count());
}

class ProfileLog {
 public:
  explicit ProfileLog(const Guid& record) : m_record(record) {}

  void Begin(DivideStep step) {
    EndStep();
    m_step = static_cast<size_t>(step);
  }

  std::string_view Failure() const { return m_step ? kSteps[*m_step].failure : "Divide Parcel failed"; }

  void Write() {
    using std::chrono::milliseconds;
    EndStep();
    const bool inServer = ServerLogger::IsRunningInServer();
    const auto timed = [&](String label, Clock::duration time) {
      if (!inServer) label.resize(kLabelWidth, ' ');
      return label + FormatElapsedTime(std::chrono::floor<milliseconds>(time));
    };
    std::vector<String> lines = {Format("Dividing with record GUID='%s'.", GuidText(m_record))};
    for (size_t step = 0; step < m_times.size(); ++step) lines.push_back(timed(kSteps[step].label, m_times[step]));
    if (!inServer) lines.emplace_back();
    // Counted from construction, so it includes time before the first step and can exceed the sum
    // of the steps.
    const Clock::duration total = Clock::now() - m_start;
    lines.push_back(timed(" Total Time:", total));

    if (!inServer) {
      return LogEvent(kProfileEvent, Format("%s\n\n%s\n", kName, Join(lines, "\n")), "Divide Parcel",
                      std::chrono::floor<milliseconds>(total).count());
    }
    // In a server the last line goes out first: the total, the steps backwards, then the record.
    for (auto line = lines.rbegin(); line != lines.rend(); ++line)
      ServerLogger::LogMessage(kLogNotable, kName, 0, Format("%s: %s", kName, *line));
  }

 private:
  using Clock = std::chrono::steady_clock;

  void EndStep() {
    const Clock::time_point now = Clock::now();
    // Added, not assigned, so a step that is begun twice keeps both times.
    if (m_step) m_times[*m_step] += now - m_begun;
    m_begun = now;
  }

  const Guid& m_record;
  Clock::time_point m_start = Clock::now(), m_begun = m_start;
  std::optional<size_t> m_step;
  std::array<Clock::duration, std::size(kSteps)> m_times{};
};

}  // namespace

void DivideParcelImpl(const parcels::Ledger& ledger, const parcels::DivideParams& how, const MethodTrace* trace) {
  ProfileLog log(how.record);
  // Guarded turns an exception into a result, so that the log and the trace are served before the
  // failure is thrown on.
  const HRESULT divided = Guarded([&] { parcels::Divide(ledger, how, [&](DivideStep step) { log.Begin(step); }); });
  log.Write();
  if (trace) trace->Step(log.Failure(), divided);
  ThrowIfFailed(divided);
}

}  // namespace orvane::parcelfabric
