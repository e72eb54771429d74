#pragma once

#include "module/log.h"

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
  // Logs a failure with that message and throws it.
  void Require(HRESULT result, std::string_view message) const {
    ThrowIfFailed(ReportHResult(m_method, result, message));
  }
  // The same for work that throws.
  template <class Work>
  auto Step(std::string_view message, Work&& work) const {
    try {
      return work();
    } catch (...) {
      Fail(ReportHResult(m_method, ResultOfException(), message));
    }
  }

 private:
  String m_method;
};

}  // namespace orvane::parcelfabric
