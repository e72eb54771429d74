#include "module/log.h"

namespace orvane {
namespace {

// A SOAP message and the method that it calls time the same operation: only the outer one speaks.
thread_local int32_t t_outermostEndCode = 0;

}  // namespace

OperationTimeLogger::OperationTimeLogger(std::string_view method, std::string_view operation, int32_t beginCode,
                                         int32_t endCode, int32_t level)
    : m_method(method),
      m_operation(operation),
      m_endCode(endCode),
      m_level(level),
      m_active(WillLog(level) && endCode != t_outermostEndCode) {
  if (!m_active) return;
  if (t_outermostEndCode == 0) t_outermostEndCode = endCode;
  LogMessage(level, method, beginCode, Msg::OperationStarted, operation);
  m_start = std::chrono::steady_clock::now();
}

OperationTimeLogger::~OperationTimeLogger() {
  if (!m_active) return;
  if (t_outermostEndCode == m_endCode) t_outermostEndCode = 0;
  const std::chrono::duration<double> elapsed = std::chrono::steady_clock::now() - m_start;
  Ignore(Guarded([&] {
    const String text = Message(m_endText, m_operation);
    ServerLogger::LogMessage(m_level, m_method, m_endCode, elapsed.count(), text);
    return S_OK;
  }));
}

}  // namespace orvane
