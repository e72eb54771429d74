#pragma once

#include <chrono>

#include "module/log.h"

namespace orvane {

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

 private:
  void Write(int32_t level, int32_t code, std::string_view text) const {
    const std::chrono::duration<double> elapsed = std::chrono::steady_clock::now() - m_start;
    ServerLogger::LogMessage(level, m_method, code, elapsed.count(), text);
  }

  String m_method;
  std::chrono::steady_clock::time_point m_start = std::chrono::steady_clock::now();
};

}  // namespace orvane
