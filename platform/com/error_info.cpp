/*
 * Carries the words of a failure between return codes and exceptions through one slot per thread.
 * Refuse, SetErrorInfo and AddErrorRecord fill it; Fail with a bare code moves it into an
 * HResultError, and ResultOfException puts it back where the exception becomes a code again.
 */
#include "com/error_info.h"

#include <new>

namespace kelvo {

namespace {

thread_local std::optional<ErrorInfo> t_errorInfo;

}  // namespace

HRESULT Refuse(HRESULT code, std::string_view text) noexcept {
  try {
    t_errorInfo = ErrorInfo{.description = String(text)};
  } catch (const std::bad_alloc&) {
    // An older text must not stay behind and seem to explain the new code.
    t_errorInfo.reset();
  }
  return code;
}

void SetErrorInfo(ErrorInfo info) noexcept { t_errorInfo = std::move(info); }

void ClearErrorInfo() noexcept { t_errorInfo.reset(); }

std::optional<ErrorInfo> TakeErrorInfo() noexcept { return std::exchange(t_errorInfo, std::nullopt); }

void AddErrorRecord(HRESULT code, std::string_view text) noexcept {
  if (!t_errorInfo) t_errorInfo.emplace();
  try {
    t_errorInfo->records.push_back({code, String(text)});
  } catch (const std::bad_alloc&) {
    // The failure still reaches the caller, only with fewer words.
  }
}

String ErrorInfoText(const ErrorInfo& info) {
  String text = info.description;
  for (const ErrorRecord& record : info.records) {
    // "Load failed", "Disk full." and "Try later" become "Load failed: Disk full. Try later".
    if (!text.empty()) text += text.ends_with('.') ? " " : ": ";
    text += record.text;
  }
  return text;
}

void Fail(HRESULT failure) {
  HResultError error(failure);
  if (std::optional<ErrorInfo> info = TakeErrorInfo()) {
    error.text = info->description.empty() ? ErrorInfoText(*info) : info->description;
    error.info = std::make_shared<ErrorInfo>(std::move(*info));
  }
  throw error;
}

void Fail(HRESULT code, std::string_view text) { throw HResultError(code, String(text)); }

HRESULT ResultOfException() noexcept {
  try {
    // Rethrows the exception being handled, so this must be called from within a catch block; with
    // none in flight the program terminates.
    throw;
  } catch (const HResultError& error) {
    // A success code in an exception would hide the failure from the caller.
    const HRESULT code = Failed(error.code) ? error.code : E_FAIL;
    if (!error.info) return error.text.empty() ? code : Refuse(code, error.text);
    SetErrorInfo(std::move(*error.info));
    return code;
  } catch (const std::bad_alloc&) {
    return E_OUTOFMEMORY;
  } catch (const std::exception& error) {
    return Refuse(E_FAIL, error.what());
  } catch (...) {
    return E_FAIL;
  }
}

}  // namespace kelvo
