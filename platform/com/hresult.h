#pragma once

#include <cassert>
#include <cstdint>
#include <exception>
#include <memory>
#include <string>
#include <string_view>
#include <type_traits>
#include <utility>

// What a call answers with, and where exceptions become such answers.
namespace kelvo {

using String = std::string;

// S_OK: done. S_FALSE: nothing there, or the end. Negative: a failure, with its words in the thread's ErrorInfo.
// One that is dropped does not compile: hand it on, or say with Ignore that it does not matter.
enum [[nodiscard]] HRESULT : int32_t {};

constexpr HRESULT ResultOf(uint32_t bits) { return static_cast<HRESULT>(bits); }
constexpr bool Succeeded(HRESULT result) { return result >= 0; }
constexpr bool Failed(HRESULT result) { return result < 0; }
// For a call whose failure changes nothing for the caller, or has been dealt with already.
constexpr void Ignore(HRESULT) {}

inline constexpr HRESULT S_OK = ResultOf(0);
inline constexpr HRESULT S_FALSE = ResultOf(1);

inline constexpr HRESULT E_NOTIMPL = ResultOf(0x80004001);
inline constexpr HRESULT E_NOINTERFACE = ResultOf(0x80004002);
inline constexpr HRESULT E_POINTER = ResultOf(0x80004003);
inline constexpr HRESULT E_ABORT = ResultOf(0x80004004);
inline constexpr HRESULT E_FAIL = ResultOf(0x80004005);
inline constexpr HRESULT E_UNEXPECTED = ResultOf(0x8000FFFF);
inline constexpr HRESULT E_ACCESSDENIED = ResultOf(0x80070005);
inline constexpr HRESULT E_OUTOFMEMORY = ResultOf(0x8007000E);
inline constexpr HRESULT E_INVALIDARG = ResultOf(0x80070057);
inline constexpr HRESULT DISP_E_TYPEMISMATCH = ResultOf(0x80020005);
inline constexpr HRESULT DISP_E_OVERFLOW = ResultOf(0x8002000A);
inline constexpr HRESULT STG_E_READFAULT = ResultOf(0x8003001E);
inline constexpr HRESULT OLE_E_NOCONNECTION = ResultOf(0x80040004);
inline constexpr HRESULT CLASS_E_NOAGGREGATION = ResultOf(0x80040110);
inline constexpr HRESULT CLASS_E_CLASSNOTAVAILABLE = ResultOf(0x80040111);
inline constexpr HRESULT REGDB_E_CLASSNOTREG = ResultOf(0x80040154);
inline constexpr HRESULT CONNECT_E_NOCONNECTION = ResultOf(0x80040200);
inline constexpr HRESULT SELFREG_E_CLASS = ResultOf(0x80040201);
inline constexpr HRESULT CONNECT_E_CANNOTCONNECT = ResultOf(0x80040202);

inline constexpr HRESULT E_NO_PERMISSION = ResultOf(0x80040205);
inline constexpr HRESULT E_INVALID_SQL = ResultOf(0x80040207);
inline constexpr HRESULT E_NO_SESSION_LOCK = ResultOf(0x80040218);
inline constexpr HRESULT E_NO_SUCH_LAYER = ResultOf(0x80040301);
inline constexpr HRESULT E_DATASET_TYPE = ResultOf(0x80040305);
inline constexpr HRESULT E_NOT_EDITING = ResultOf(0x8004055A);
inline constexpr HRESULT E_INVALID_GEOMETRY = ResultOf(0x80040563);
inline constexpr HRESULT E_NO_SUCH_FIELD = ResultOf(0x80040653);
inline constexpr HRESULT E_FIELD_READ_ONLY = ResultOf(0x80040658);
inline constexpr HRESULT E_TEXT_TOO_LONG = ResultOf(0x8004066C);
inline constexpr HRESULT E_NO_SUCH_ROW = ResultOf(0x80040952);
inline constexpr HRESULT E_ID_TOO_LARGE = ResultOf(0x80040959);
inline constexpr HRESULT E_FIELD_VALUE = ResultOf(0x8004100D);
inline constexpr HRESULT E_VERSION_NAME = ResultOf(0x80041101);
inline constexpr HRESULT E_VERSION_REDEFINED = ResultOf(0x80041105);
inline constexpr HRESULT E_NO_SUCH_VERSION = ResultOf(0x80041106);
inline constexpr HRESULT E_VERSION_EXISTS = ResultOf(0x8004110A);
inline constexpr HRESULT E_VERSION_IN_USE = ResultOf(0x8004110C);
inline constexpr HRESULT E_VERSION_EDITED = ResultOf(0x8004110D);
inline constexpr HRESULT E_VERSION_RECONCILED = ResultOf(0x8004110E);
inline constexpr HRESULT E_NOT_BRANCH_VERSIONED = ResultOf(0x80041117);
inline constexpr HRESULT E_VERSION_NAME_LIMIT = ResultOf(0x8004111A);
inline constexpr HRESULT E_DEFAULT_VERSION = ResultOf(0x80041127);
inline constexpr HRESULT E_SESSION_EDITING = ResultOf(0x80041128);
inline constexpr HRESULT E_LOCK_CONFLICT = ResultOf(0x8004112B);
inline constexpr HRESULT E_NO_CONFLICT = ResultOf(0x80041130);
inline constexpr HRESULT E_IN_TOPOLOGY = ResultOf(0x80041359);
inline constexpr HRESULT E_DATA_LOCKED = ResultOf(0x80041536);
inline constexpr HRESULT E_DATABASE = ResultOf(0x80041538);
inline constexpr HRESULT E_SESSION_NOT_EDITING = ResultOf(0x80041987);
inline constexpr HRESULT E_NO_SUCH_REPLICA = ResultOf(0x80042154);
inline constexpr HRESULT E_REPLICA_EXISTS = ResultOf(0x80042176);
inline constexpr HRESULT E_HISTORY_MISSING = ResultOf(0x80042188);
inline constexpr HRESULT E_NO_GLOBAL_ID = ResultOf(0x8004305F);
inline constexpr HRESULT E_PARAMETER_VALUE = ResultOf(0x80043066);
inline constexpr HRESULT E_PARAMETER_MISSING = ResultOf(0x8004326B);
inline constexpr HRESULT E_NOT_OWNER = ResultOf(0x800432A6);
inline constexpr HRESULT E_NOT_UNREGISTERED = ResultOf(0x800432A8);
inline constexpr HRESULT E_NOT_RECONCILED = ResultOf(0x8004331C);
inline constexpr HRESULT E_TOPOLOGY_DISABLED = ResultOf(0x80043512);
inline constexpr HRESULT E_NO_SUCH_RULE = ResultOf(0x80043707);
inline constexpr HRESULT E_ERROR_STATUS = ResultOf(0x80043743);
inline constexpr HRESULT E_NO_CUT = ResultOf(0x80047F31);
inline constexpr HRESULT E_DETAIL = ResultOf(0x8004FFF0);
inline constexpr HRESULT E_NOT_FOUND = ResultOf(0x80070490);
// The client has an error document already; nothing more is to be written.
inline constexpr HRESULT E_ANSWERED = ResultOf(0x8004FFF1);

struct ErrorInfo;

// What a function throws that hands out its result: the code of a failure and all of its words. Only a refusal throws;
// the end of the rows, no match and an absent member are values. It never leaves through an interface, nor through any
// other function that returns an HRESULT.
struct HResultError : std::exception {
  explicit HResultError(HRESULT code, String text = {}) : code(code), text(std::move(text)) {}
  const char* what() const noexcept override { return text.c_str(); }

  HRESULT code;
  String text;
  // Where a failure left more than a text.
  std::shared_ptr<ErrorInfo> info;
};

// Throws a failed result, and takes the words along that it has left with the thread: who swallows the exception
// swallows them too.
[[noreturn]] void Fail(HRESULT failure);
[[noreturn]] void Fail(HRESULT code, std::string_view text);

// For the functions that still return an HRESULT.
inline void ThrowIfFailed(HRESULT result) {
  if (Failed(result)) Fail(result);
}

// Inside a catch block: the code of the exception in flight, whose words go back to the thread.
HRESULT ResultOfException() noexcept;

// Runs the body of a function that returns an HRESULT: here exceptions end. `work` returns one too, or nothing.
template <class F>
HRESULT Guarded(F&& work) noexcept {
  try {
    if constexpr (std::is_void_v<decltype(work())>) {
      work();
      return S_OK;
    } else {
      return work();
    }
  } catch (...) {
    return ResultOfException();
  }
}

// The same for a function with an out value, which `work` returns.
template <class T, class F>
HRESULT GuardedOut(T* out, F&& work) noexcept {
  return out ? Guarded([&] { *out = work(); }) : E_POINTER;
}

}  // namespace kelvo

// Hands a failure on; every success, S_FALSE among them, goes on.
#define RETURN_IF_FAILED(...)                                                           \
  do {                                                                                  \
    if (const ::kelvo::HRESULT failure_ = (__VA_ARGS__); failure_ < 0) return failure_; \
  } while (false)
