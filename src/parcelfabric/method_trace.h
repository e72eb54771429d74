#pragma once

#include "sibling/method_log.h"

// The parcel fabric server's lines in the log, which have codes of their own.
namespace orvane::parcelfabric {

// Logs a failure with its code, name and description, and gives the result back; a success passes in silence. The
// thread's error information stays. The client does not see the message.
HRESULT ReportHResult(std::string_view method, HRESULT result, std::string_view message);

// Writes "Entering" and the method's name at once, and "Exiting" on every way out of its scope.
class MethodTrace {
 public:
  explicit MethodTrace(String method);
  MethodTrace(const MethodTrace&) = delete;
  MethodTrace& operator=(const MethodTrace&) = delete;
  ~MethodTrace();

  const String& Method() const { return m_method; }

  // A line of progress, at level 100.
  void Log(LogText text, const auto&... arguments) const {
    LogMessage(kLogEverything, m_method, LogCode::ParcelTrace, text, arguments...);
  }
  // Logs the failure of a step (see Checked) with that message, and throws it.
  auto Step(std::string_view message, auto&& step) const {
    return Checked(step, [&](HRESULT failure) { return ReportHResult(m_method, failure, message); });
  }

 private:
  String m_method;
};

}  // namespace orvane::parcelfabric
