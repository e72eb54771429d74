#pragma once

#include <chrono>
#include <optional>
#include <string_view>

#include "base/log.h"
#include "json/vocabulary.h"
#include "module/messages.h"

// One call for each line; the text is only built when the line is written.
//
//   LogError("GraphicOrvane::InitLayers", Msg::LayerNotInitialized, name);
//   LogMessage(kLogSummary, method, LogCode::DateFields, "Found %d fields.", count);
namespace orvane {

// A message or a format. Without arguments it is taken as it stands, so a ready text may hold a "%".
class LogText {
 public:
  LogText(Msg id) : m_format(MessageFormat(id)) {}
  LogText(const char* format) : m_format(format) {}
  LogText(std::string_view format) : m_format(format) {}
  LogText(const String& format) : m_format(format) {}

  String With() const { return String(m_format); }
  String With(const auto&... arguments) const { return Format(m_format, arguments...); }

 private:
  std::string_view m_format;
};

inline bool WillLog(int32_t level) noexcept { return ServerLogger::WillLog(level); }

void LogMessage(int32_t level, std::string_view method, int32_t code, LogText text, const auto&... arguments) {
  if (WillLog(level)) ServerLogger::LogMessage(level, method, code, text.With(arguments...));
}

// Level 1, code 17000.
void LogError(std::string_view method, LogText text, const auto&... arguments) {
  LogMessage(kLogFailure, method, LogCode::Failure, text, arguments...);
}

// Level 2, code 17001.
void LogWarning(std::string_view method, LogText text, const auto&... arguments) {
  LogMessage(kLogDegraded, method, LogCode::Warning, text, arguments...);
}

// Level 4, code 17002.
void LogDetail(std::string_view method, LogText text, const auto&... arguments) {
  LogMessage(kLogSummary, method, LogCode::Detail, text, arguments...);
}

// Level 5, code 17002.
void LogStep(std::string_view method, LogText text, const auto&... arguments) {
  LogMessage(kLogStep, method, LogCode::Detail, text, arguments...);
}

// Level 100, code 17003.
void LogTrace(std::string_view method, LogText text, const auto&... arguments) {
  LogMessage(kLogEverything, method, LogCode::Trace, text, arguments...);
}

inline const char* BoolText(bool value) { return value ? "true" : "false"; }

// LogError, and the failure back. The client does not see the text.
HRESULT Logged(HRESULT failure, std::string_view method, LogText text, const auto&... arguments) {
  LogError(method, text, arguments...);
  return failure;
}

// LogError and Refuse with the same text.
HRESULT LogAndRefuse(HRESULT failure, std::string_view method, LogText text, const auto&... arguments) {
  const String words = text.With(arguments...);
  LogError(method, words);
  return Refuse(failure, words);
}

// One line with the seconds that its scope took. It costs nothing where the level is not written.
class TimedLine {
 public:
  TimedLine(int32_t level, std::string_view method, int32_t code, LogText text, const auto&... arguments) {
    if (WillLog(level)) m_line.emplace(method, text.With(arguments...), level, code);
  }

 private:
  std::optional<ElapsedTimeLogger> m_line;
};

// Writes "Add has started." at once, and "Add has completed." with the elapsed seconds on every way out of its scope.
// `method` and `operation` must outlive it.
class OperationTimeLogger {
 public:
  OperationTimeLogger(std::string_view method, std::string_view operation, int32_t beginCode, int32_t endCode,
                      int32_t level = kLogSummary);
  OperationTimeLogger(const OperationTimeLogger&) = delete;
  OperationTimeLogger& operator=(const OperationTimeLogger&) = delete;
  ~OperationTimeLogger();

  // The last line then says "Add executed successfully."
  void SetSuccessMessage() { m_endText = Msg::OperationSucceeded; }

 private:
  std::string_view m_method;
  std::string_view m_operation;
  int32_t m_endCode;
  int32_t m_level;
  bool m_active;
  Msg m_endText = Msg::OperationCompleted;
  std::chrono::steady_clock::time_point m_start;
};

}  // namespace orvane
