#include "prepare_command.h"

#include <unistd.h>

#include <chrono>
#include <csignal>
#include <cstdio>
#include <cstring>
#include <filesystem>
#include <fstream>

#include "base/errors.h"
#include "base/property_set.h"
#include "base/text.h"
#include "host/environment.h"
#include "json/vocabulary.h"
#include "plan/plan.h"

namespace orvane {
namespace {

using namespace kelvo;

volatile std::sig_atomic_t g_isStopped = false;

// One line on a terminal that is written over, and gone in the end.
class ProgressLine {
 public:
  ~ProgressLine() {
    if (m_shown != m_start) std::fputs("\r\033[K", stderr);
  }

  void Show(int64_t rowsWritten) {
    const Clock::time_point now = Clock::now();
    if (!m_isTerminal || now - m_shown < kInterval) return;
    m_shown = now;
    const double seconds = std::chrono::duration<double>(now - m_start).count();
    std::fputs(Format("\rPreparing: %d rows written, %.1f s", rowsWritten, seconds).c_str(), stderr);
  }

 private:
  using Clock = std::chrono::steady_clock;
  static constexpr std::chrono::milliseconds kInterval{100};

  const bool m_isTerminal = isatty(STDERR_FILENO);
  const Clock::time_point m_start = Clock::now();
  Clock::time_point m_shown = m_start;
};

String ReadPlan(std::string_view file) {
  // Also from a pipe.
  std::ifstream stream{String(file), std::ios::binary};
  const String bytes{std::istreambuf_iterator<char>(stream), {}};
  if (!stream) Fail(E_INVALIDARG, std::strerror(errno));
  return DecodeText(bytes);
}

PlanResult Prepare(std::string_view data, std::string_view plan) {
  // Undoing at once leaves no journal behind for the next program to deal with.
  for (const int signal : {SIGINT, SIGTERM}) std::signal(signal, [](int) { g_isStopped = true; });
  ProgressLine line;
  const auto goesOn = [&](int64_t rowsWritten) {
    line.Show(rowsWritten);
    return !g_isStopped;
  };
  // Who has the file is its owner: the rows of private versions must fit the plan too.
  ComPtr<IPropertySet> caller;
  ThrowIfFailed(CreatePropertySet(caller.Out()));
  ThrowIfFailed(caller->SetProperty(c_isServiceOwner, true));
  const RequestScope scope(caller);
  PlanResult prepared;
  // Whatever is thrown, the caller tells what has become of the file.
  const HRESULT result = GuardedOut(&prepared, [&] { return PrepareFile(data, plan, goesOn); });
  if (Failed(result) && g_isStopped) Fail(E_ABORT, "Stopped.");
  ThrowIfFailed(result);
  return prepared;
}

[[noreturn]] void FailWithin(std::string_view frame, std::string_view file, const HResultError& error) {
  Fail(error.code, Format(frame, file, error.text.empty() ? ErrorText(error.code) : error.text));
}

}  // namespace

void RunPrepare(std::string_view data, std::string_view planFile) {
  // A map, or the two in the wrong order.
  if (data.ends_with(".json")) Fail(E_INVALIDARG, Format("%s is no GeoPackage: name that first, then the plan.", data));
  String plan;
  try {
    plan = ReadPlan(planFile);
  } catch (const HResultError& error) {
    FailWithin("The plan %s cannot be read. %s", planFile, error);
  }
  PlanResult result;
  try {
    result = Prepare(data, plan);
  } catch (const HResultError& error) {
    FailWithin(std::filesystem::exists(data) ? "%s is as it was. %s" : "%s was not made. %s", data, error);
  }
  if (result.made.empty()) result.made.push_back(Format("Nothing changed: %s has all that the plan asks for.", data));
  for (const auto& lines : {result.made, result.hints}) {
    for (const String& line : lines) std::puts(line.c_str());
  }
}

}  // namespace orvane
