#pragma once

#include <optional>
#include <string_view>
#include <vector>

#include "com/unknown.h"

// The words that go with a failure. Each thread keeps those of its last one.
namespace kelvo {

struct ErrorRecord {
  HRESULT code = S_OK;
  String text;
};

// What the calling thread's last failure says in words.
struct ErrorInfo {
  String description;
  String source;
  Guid iid;
  String helpFile;
  std::vector<ErrorRecord> records;
};

// The label in ErrorInfo::iid of a row refused on its way into a table.
inline constexpr Guid kEditErrorId = "B667828B-C85B-4D2C-9B10-0F202244869B"_guid;

// Sets the text and returns the code: the usual way to fail.
HRESULT Refuse(HRESULT code, std::string_view text) noexcept;

void SetErrorInfo(ErrorInfo info) noexcept;
void ClearErrorInfo() noexcept;
// Takes it away; who must keep it over a rollback, a log line or a wait puts it back.
std::optional<ErrorInfo> TakeErrorInfo() noexcept;
// Makes the information when there is none. An explanation meant for the client carries E_DETAIL.
void AddErrorRecord(HRESULT code, std::string_view text) noexcept;
// The description and the texts of all records, in order.
String ErrorInfoText(const ErrorInfo& info);

struct ISupportErrorInfo : IUnknown {
  static constexpr Guid kIids[] = {"DF0B3D60-548F-101B-8E65-08002B2BD119"_guid};

  // S_OK when failures of that interface come with error information, else S_FALSE.
  virtual HRESULT InterfaceSupportsErrorInfo(const Guid& iid) noexcept = 0;
};

}  // namespace kelvo
