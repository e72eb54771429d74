#pragma once

#include <vector>

#include "geodatabase/versions.h"
#include "sibling/members.h"

// Readers for the tables of keys, beside those of request/parameters.h and sibling/members.h.
namespace orvane::versions {

// 0 stays 0, which is "not given". Any other number is a moment after it, so that none before 1970 reads as "now".
template <auto member, class Parameters>
bool GivenMoment(Parameters& parameters, std::string_view key) {
  double number = 0;
  const bool isTaken = Take(parameters.input, key, &number);
  if (number != 0) parameters.*member = std::max<Moment>(MomentFromNumber(number), 1);
  return isTaken;
}

// The same where a number below 0 means the present, as in a query.
template <auto member, class Parameters>
bool PastMoment(Parameters& parameters, std::string_view key) {
  double number = 0;
  const bool isTaken = Take(parameters.input, key, &number);
  return number > 0 ? GivenMoment<member>(parameters, key) : isTaken;
}

struct LayerRows {
  int32_t layerId = 0;
  IdSet objectIds;
};

// [{"layerId", "objectIds"}], in the order sent; an element without ids is left out.
inline constexpr ParameterName kRowNames[] = {{c_layerId}, {c_objectIds}};
std::vector<LayerRows> TakeRows(IJSONObject* input, std::string_view key);

template <auto member, class Parameters>
bool Rows(Parameters& parameters, std::string_view key) {
  parameters.*member = TakeRows(parameters.input, key);
  return true;
}

}  // namespace orvane::versions
