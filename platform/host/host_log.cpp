/*
 * Finds words for a failed HRESULT, from the thread's error info, the code's own text or at last
 * the bare number, and logs them without letting a failure to log reach the caller.
 */
#include "host/host_log.h"

#include "base/errors.h"
#include "base/log.h"
#include "com/error_info.h"

namespace kelvo {

String TakeFailureText(HRESULT failure) {
  const std::optional<ErrorInfo> info = TakeErrorInfo();
  String text = info ? ErrorInfoText(*info) : "";
  if (text.empty()) text = ErrorText(failure);
  return text.empty() ? Format("Error 0x%08lX.", failure) : text;
}

void WarnIfFailed(HRESULT result, std::string_view what) {
  if (Succeeded(result)) return;
  // Threads that must go on come here.
  Ignore(Guarded([&] {
    ServerLogger::LogMessage(kLogDegraded, "Host", kHostWarningCode, Format("%s: %s", what, TakeFailureText(result)));
  }));
}

}  // namespace kelvo
