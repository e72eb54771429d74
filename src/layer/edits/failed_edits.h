#pragma once

#include <string_view>

#include "module/edit_result.h"

// The result of an edit that failed, by its kind.
namespace orvane {

// With `cause` as its extended code. What the database itself said is for the log alone.
EditResult FailedEdit(EditErrorKind kind, HRESULT cause, int64_t objectId = -1, String globalId = {});
// Right after a store that failed: where a rule, a domain or a key refused the row, its words are the description.
EditResult FailedStore(EditErrorKind kind, HRESULT cause, int64_t objectId, String globalId);
// For a text that should have been a global id.
EditResult InvalidGlobalId(std::string_view text);

// Every success becomes a failure of that kind; its ids stay.
void MarkUndone(EditResults* results, EditErrorKind kind = EditErrorKind::RolledBack);

}  // namespace orvane
