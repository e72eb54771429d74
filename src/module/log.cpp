#include "module/log.h"

namespace orvane {

void LogElapsed(std::string_view method, double seconds, std::string_view text) noexcept {
  ServerLogger::LogMessage(kLogStep, method, LogCode::Detail, seconds, text);
}

OperationTimeLogger::OperationTimeLogger(std::string_view method, std::string_view operation, int32_t beginCode,
                                         int32_t endCode, int32_t level)
    : m_method(method), m_operation(operation), m_endCode(endCode), m_level(level), m_active(WillLog(level)) {
  if (!m_active) return;
  LogMessage(level, method, beginCode, Msg::OperationStarted, operation);
  m_start = std::chrono::steady_clock::now();
}

OperationTimeLogger::~OperationTimeLogger() {
  if (!m_active) return;
  const std::chrono::duration<double> elapsed = std::chrono::steady_clock::now() - m_start;
  Guarded([&] {
    const String text = Message(Msg::OperationCompleted, m_operation);
    ServerLogger::LogMessage(m_level, m_method, m_endCode, elapsed.count(), text);
    return S_OK;
  });
}

}  // namespace orvane
