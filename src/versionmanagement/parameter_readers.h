#pragma once

#include <vector>

#include "geodatabase/versions.h"
#include "request/parameters.h"

// Readers for the tables of keys, beside those of request/parameters.h.
namespace orvane::versions {

// What most operations of a version begin with.
struct SessionParameters : RequestParameters {
  Guid sessionId;
};

// A word of a code table, in any case; another text is E_PARAMETER_VALUE.
template <auto member, const auto& table, class Parameters>
HRESULT Word(Parameters& parameters, std::string_view key) {
  return Code<member, table, Case::Ignored, E_PARAMETER_VALUE>(parameters, key);
}

// 0 stays 0, which is "not given". Any other number is a moment after it, so that none before 1970 reads as "now".
template <auto member, class Parameters>
HRESULT GivenMoment(Parameters& parameters, std::string_view key) {
  double number = 0;
  const HRESULT read = Take(parameters.input, key, &number);
  if (number != 0) parameters.*member = std::max<Moment>(MomentFromNumber(number), 1);
  return read;
}

// The same where a number below 0 means the present, as in a query.
template <auto member, class Parameters>
HRESULT PastMoment(Parameters& parameters, std::string_view key) {
  double number = 0;
  const HRESULT read = Take(parameters.input, key, &number);
  return number > 0 ? GivenMoment<member>(parameters, key) : read;
}

HRESULT TakeLayerIds(IJSONObject* input, std::string_view key, std::vector<int32_t>* ids);

template <auto member, class Parameters>
HRESULT LayerIds(Parameters& parameters, std::string_view key) {
  return TakeLayerIds(parameters.input, key, &(parameters.*member));
}

struct LayerRows {
  int32_t layerId = 0;
  IdSet objectIds;
};

// [{"layerId", "objectIds"}], in the order sent; an element without ids is left out.
HRESULT TakeRows(IJSONObject* input, std::string_view key, std::vector<LayerRows>* rows);

template <auto member, class Parameters>
HRESULT Rows(Parameters& parameters, std::string_view key) {
  return TakeRows(parameters.input, key, &(parameters.*member));
}

// A member of an element of a list, which must be there (E_PARAMETER_MISSING) and of that type (E_PARAMETER_VALUE).
template <class T>
HRESULT TakeMember(IJSONObject* element, std::string_view key, T* value) {
  if (element->Kind(key) == JSONKind::absent) return E_PARAMETER_MISSING;
  std::optional<T> read = Member<T>(element, key);
  if (read) *value = std::move(*read);
  return read ? S_OK : E_PARAMETER_VALUE;
}

// A member of that kind whose elements are all objects.
HRESULT TakeObjects(IJSONObject* element, std::string_view key, std::vector<ComPtr<IJSONObject>>* objects);

}  // namespace orvane::versions
