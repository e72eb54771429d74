#pragma once

#include <span>
#include <vector>

#include "geometry/shape.h"
#include "json/parameters.h"
#include "map/query_parameters.h"
#include "module/platform.h"
#include "request/refusals.h"

// Single values of a request: texts, references, lists of ids.
namespace orvane {

// Both in the order sent. What is rejected may be a global id.
struct ObjectIdList {
  std::vector<int64_t> ids;
  std::vector<String> rejected;
};
// From the array, in which a text is never an id; when it is null, from the text between commas.
ObjectIdList ParseObjectIdList(IJSONArray* array, std::string_view text);

struct GlobalIdList {
  // In braces and upper case, in the order sent.
  std::vector<String> ids;
  // Of the texts that are no GUID, ascending.
  std::vector<size_t> invalidPositions;
};
GlobalIdList ParseGlobalIdSet(std::span<const String> texts);

// For options that come as numbers; those of REST requests are always valid.
bool IsValidMultipatchOption(GeometryType type, MultipatchOption option);

// Whether it begins with http:// or https://.
bool IsUrl(std::string_view text);

}  // namespace orvane
