#pragma once

#include <chrono>

#include "module/log.h"

namespace orvane {

// A step of a request: work that throws, whose value it gives, or the result of a function that hands HRESULTs on.
// `report` is told the code of a failure, whose words are with the thread, and gives what to throw.
template <class Step, class Report>
auto Checked(Step&& step, Report&& report) {
  if constexpr (std::is_same_v<std::remove_cvref_t<Step>, HRESULT>) {
    if (Failed(step)) Fail(report(step));
  } else {
    try {
      return step();
    } catch (...) {
      Fail(report(ResultOfException()));
    }
  }
}

// The lines that one method of a sibling server writes to the log. All but the first carry the time since it began.
class MethodLog {
 public:
  explicit MethodLog(String method) : m_method(std::move(method)) {}

  const String& Method() const { return m_method; }

  // Level 100, without the time.
  void Begin(LogText text, const auto&... arguments) const { LogTrace(m_method, text, arguments...); }
  // Level 100.
  void Trace(LogText text, const auto&... arguments) const {
    if (WillLog(kLogEverything)) Write(kLogEverything, LogCode::Trace, text.With(arguments...));
  }
  // Level 1; gives the failure back. The client does not see the text.
  HRESULT Failure(HRESULT failure, LogText text, const auto&... arguments) const {
    Write(kLogFailure, LogCode::Failure, text.With(arguments...));
    return failure;
  }
  // That line for a step that fails; then it throws.
  auto Check(auto&& step, LogText text, const auto&... arguments) const {
    return Checked(step, [&](HRESULT failure) { return Failure(failure, text, arguments...); });
  }

 private:
  void Write(int32_t level, int32_t code, std::string_view text) const {
    const std::chrono::duration<double> elapsed = std::chrono::steady_clock::now() - m_start;
    ServerLogger::LogMessage(level, m_method, code, elapsed.count(), text);
  }

  String m_method;
  std::chrono::steady_clock::time_point m_start = std::chrono::steady_clock::now();
};

}  // namespace orvane
