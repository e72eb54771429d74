/*
 * Writes the log lines of a parcel operation and words its failures. The thread's error
 * information is taken out to be logged and then put back, so a caller further up still finds it.
 */
#include "parcelfabric/method_trace.h"

#include "base/errors.h"

namespace orvane::parcelfabric {
namespace {

constexpr std::string_view kNameOfUnknownCodes = "Unknown or new error";

// An empty message and E_INVALIDARG start the line with "Method failed. HRESULT = 0x80070057"; the
// name and the description follow only where there are any.
String FailureLine(HRESULT failure, std::string_view message) {
  String line =
      Format("%s. HRESULT = 0x%x", message.empty() ? "Method failed" : message, static_cast<uint32_t>(failure));
  if (const std::string_view name = ErrorName(failure); name != kNameOfUnknownCodes) line += Format(" : %s", name);
  if (const String description = ErrorText(failure); !description.empty()) line += " : " + description;
  return line;
}

}  // namespace

MethodTrace::MethodTrace(String method) : m_method(std::move(method)) { Log("Entering %s", m_method); }

MethodTrace::~MethodTrace() {
  // An exception that left a destructor would end the process, so one from the log is caught here
  // and dropped.
  Ignore(Guarded([&] { Log("Exiting %s", m_method); }));
}

HRESULT ReportHResult(std::string_view method, HRESULT result, std::string_view message) {
  if (Succeeded(result)) return result;
  LogMessage(kLogFailure, method, LogCode::ParcelFailure, FailureLine(result, message));
  if (std::optional<ErrorInfo> info = TakeErrorInfo()) {
    if (!info->description.empty())
      LogMessage(kLogEverything, method, LogCode::ThreadErrorDescription, " ERROR INFO = %s", info->description);
    SetErrorInfo(std::move(*info));
  }
  return result;
}

}  // namespace orvane::parcelfabric
