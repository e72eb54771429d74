#pragma once

#include <optional>
#include <string_view>
#include <vector>

#include "geodatabase/edits.h"
#include "json/document.h"
#include "module/platform.h"

// What became of one edited row.
namespace kelvo {
class JSONWriter;
}

namespace orvane {

// What became of one add, update or delete.
struct EditResult {
  int64_t objectId = -1;
  // In braces; empty when there is none.
  String globalId;
  bool succeeded = false;
  int32_t code = -1;
  String description;
  // Only JSON shows these three. The arrays, which may be null, tell what became of a feature's 3D files.
  std::optional<int32_t> extendedCode;
  ComPtr<IJSONArray> details, infos;
  // In the client's list, from 0, where the results before it have gone.
  std::optional<size_t> place;

  static EditResult Success(int64_t objectId, String globalId = {}) { return {objectId, std::move(globalId), true, 0}; }
  static EditResult Failure(EditError error, int64_t objectId = -1, String globalId = {}) {
    return {objectId, std::move(globalId), false, error.code, std::move(error.text)};
  }
};
using EditResults = std::vector<EditResult>;

// Of an edit that failed, with `cause` as its extended code. What the database itself said is for the log alone.
EditResult FailedEdit(EditErrorKind kind, HRESULT cause, int64_t objectId = -1, String globalId = {});
// Right after a store that failed: where a rule, a domain or a key refused the row, its words are the description. What
// else is wrong with the input is told behind it.
EditResult FailedStore(EditErrorKind kind, HRESULT cause, int64_t objectId, String globalId);
// For a text that should have been a global id.
EditResult InvalidGlobalId(std::string_view text);
// Every success becomes a failure of that kind; its ids stay.
void MarkUndone(EditResults* results, EditErrorKind kind = EditErrorKind::RolledBack);

// Into the object that the writer has open: "objectId", "globalId" if asked for (null when there is none), "success",
// and of a failure "error" with "code", "extendedCode" where there is one, and "description"; then "details" and
// "infos" where it has them.
void WriteEditResultMembers(JSONWriter& writer, const EditResult& result, bool withGlobalId);

// For the log: "OID Array = [7, 9]".
String OidArrayToString(const EditResults& results);

}  // namespace orvane
