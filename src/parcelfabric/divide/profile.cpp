/*
 * Turns the step times of a divide into text and logs them when the ProfileLog is destroyed. The
 * total runs from its construction to the writing, so it also holds the time spent between steps.
 * In a server each line is a message of its own; elsewhere one event holds them together and
 * carries the total in milliseconds.
 */
#include "parcelfabric/divide/profile.h"

#include "base/log.h"

namespace orvane::parcelfabric {
namespace {

constexpr char kName[] = "DivideParcelImpl";
constexpr int32_t kProfileEvent = 2;
constexpr size_t kLabelWidth = 50;
// Indexed by the number of the DivideStep, so the order here must be that of the enum.
constexpr const char* kStepLabels[] = {
    "Calculate divide lines timer:",      "Split parcel lines timer:",   "Retire parcel timer:",
    "Add parcels from geometries timer:", "Add lines and points timer:", "Update area timer:"};

// "1:02:05.500"
String FormatElapsedTime(std::chrono::milliseconds elapsed) {
  const std::chrono::hh_mm_ss time(elapsed);
  return Format("%d:%02d:%02d.%03d", time.hours().count(), time.minutes().count(), time.seconds().count(),
                time.subseconds().count());
}

}  // namespace

ProfileLog::~ProfileLog() {
  // An exception that left a destructor would end the process, so a failure to write the log is
  // dropped.
  Ignore(Guarded([&] {
    Write();
    return S_OK;
  }));
}

void ProfileLog::Write() const {
  using std::chrono::milliseconds;
  const bool inServer = ServerLogger::IsRunningInServer();
  const auto timed = [&](String label, Clock::duration time) {
    if (!inServer) label.resize(kLabelWidth, ' ');
    return label + FormatElapsedTime(std::chrono::floor<milliseconds>(time));
  };
  std::vector<String> lines = {Format("Dividing with record GUID='%s'.", GuidText(m_record))};
  for (size_t step = 0; step < m_steps.size(); ++step) lines.push_back(timed(kStepLabels[step], m_steps[step]));
  if (!inServer) lines.emplace_back();
  const Clock::duration total = Clock::now() - m_start;
  lines.push_back(timed(" Total Time:", total));

  if (!inServer) {
    return LogEvent(kProfileEvent, Format("%s\n\n%s\n", kName, Join(lines, "\n")), "Divide Parcel",
                    std::chrono::floor<milliseconds>(total).count());
  }
  // Written from the last line back, so the total comes first and the record's GUID last.
  for (auto line = lines.rbegin(); line != lines.rend(); ++line)
    ServerLogger::LogMessage(kLogNotable, kName, 0, Format("%s: %s", kName, *line));
}

}  // namespace orvane::parcelfabric
