#pragma once

#include <chrono>
#include <cstdint>
#include <functional>
#include <string_view>

#include "base/text.h"

// One sink for the process: each entry is one line of JSON on standard error, with secrets masked.
namespace kelvo {

inline constexpr int32_t kLogFailure = 1;
inline constexpr int32_t kLogDegraded = 2;
inline constexpr int32_t kLogNotable = 3;
inline constexpr int32_t kLogSummary = 4;
inline constexpr int32_t kLogStep = 5;
inline constexpr int32_t kLogEverything = 100;

// A line is written when its level is not above this one; kLogNotable at first.
void SetLogLevel(int32_t level) noexcept;
int32_t LogLevel() noexcept;
// Lines go to `sink`, one call at a time, in place of standard error; an empty one switches back. What it logs itself
// is passed over.
void SetLogSink(std::function<void(std::string_view line)> sink);
// For the host, when it starts.
void SetRunningInServer(bool running) noexcept;

// Free of state; the service derives from it.
class ServerLogger {
 public:
  // Asked before a costly text.
  static bool WillLog(int32_t level) noexcept { return level <= LogLevel(); }
  static void LogMessage(int32_t level, std::string_view method, int32_t code, std::string_view text) noexcept;
  static void LogMessage(int32_t level, std::string_view method, int32_t code, double seconds,
                         std::string_view text) noexcept;
  static bool IsRunningInServer() noexcept;
};

// One line with the elapsed seconds when it goes out of scope.
class ElapsedTimeLogger {
 public:
  ElapsedTimeLogger(std::string_view method, std::string_view text, int32_t level, int32_t code)
      : m_method(method), m_text(text), m_level(level), m_code(code) {}
  ElapsedTimeLogger(const ElapsedTimeLogger&) = delete;
  ElapsedTimeLogger& operator=(const ElapsedTimeLogger&) = delete;
  ~ElapsedTimeLogger();

  void SetText(std::string_view text) { m_text = text; }

 private:
  String m_method;
  String m_text;
  int32_t m_level;
  int32_t m_code;
  std::chrono::steady_clock::time_point m_start = std::chrono::steady_clock::now();
};

class FormattingLogger {
 public:
  FormattingLogger(int32_t level, std::string_view method, int32_t code)
      : m_level(level), m_method(method), m_code(code) {}

  // Returns the result it was given, so that callers can return it on.
  template <class... Arguments>
  HRESULT Log(HRESULT result, std::string_view format, const Arguments&... arguments) const {
    if (ServerLogger::WillLog(m_level)) Log(format, arguments...);
    return result;
  }
  template <class... Arguments>
  String Log(std::string_view format, const Arguments&... arguments) const {
    String text = Format(format, arguments...);
    ServerLogger::LogMessage(m_level, m_method, m_code, text);
    return text;
  }

 private:
  int32_t m_level;
  String m_method;
  int32_t m_code;
};

// Types: 1 assertion, 2 profile, 3 failed call.
void LogEvent(int32_t type, std::string_view text, std::string_view title = {}, int64_t milliseconds = -1) noexcept;
// Logs the thread's error text, else that of the code, and gives it out; the error information stays. Returns the
// failure it was given, E_FAIL for a success.
HRESULT LogFailure(HRESULT failure, std::string_view method, String* text = nullptr) noexcept;
// For an id that does not fit 32 bits; the caller then answers E_ID_TOO_LARGE.
void LogOIDConversionError(int64_t id) noexcept;

}  // namespace kelvo
