#pragma once

#include <span>
#include <vector>

#include "geometry/shape.h"
#include "json/document.h"
#include "module/platform.h"
#include "request/refusals.h"
#include "request/request_codes.h"

// Single values of a request: texts, references, lists of ids.
namespace orvane {

// Neither absent, null nor an empty text. In a form null is the text "null".
bool IsGiven(IJSONObject* input, std::string_view key);

// A text that may come back in an answer. S_FALSE when absent, E_FAIL when it holds script; `text` is then unchanged.
HRESULT GetValidatedStringParameter(IJSONObject* input, std::string_view key, String* text);

// Null when absent, unreadable or unknown.
ComPtr<ISpatialReference> ParseSpatialReferenceParameter(IJSONObject* input, std::string_view key);

// The empty text is the default; E_UNEXPECTED for one that names no encoding.
HRESULT ParseFeatureEncoding(std::string_view text, FeatureEncoding* encoding);

// Both in the order sent. What is rejected may be a global id.
struct ObjectIdList {
  std::vector<int64_t> ids;
  std::vector<String> rejected;
};
// From the array, in which a text is never an id; when it is null, from the text between commas.
ObjectIdList ParseObjectIdList(IJSONArray* array, std::string_view text);

// The ids of a delete, between commas. Clients rely on "12abc" being 12, but an item of more than one word is refused:
// "1 OR 1=1" must not delete row 1.
HRESULT ParseIdsToDelete(std::string_view key, std::string_view text, std::vector<int64_t>* ids);

struct GlobalIdList {
  // In braces and upper case, in the order sent.
  std::vector<String> ids;
  // Of the texts that are no GUID, ascending.
  std::vector<size_t> invalidPositions;
};
GlobalIdList ParseGlobalIdSet(std::span<const String> texts);

// For options that come as numbers; those of ZRNRestParameters are always valid.
bool IsValidMultipatchOption(GeometryType type, MultipatchOption option);

// Whether it begins with http:// or https://.
bool IsUrl(std::string_view text);

}  // namespace orvane
