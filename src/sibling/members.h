#pragma once

#include <vector>

#include "request/parameters.h"

// The sibling servers read strictly, also inside the lists of a request. Readers beside those of request/parameters.h.
namespace orvane {

// A word of a code table, in any case; another text is E_PARAMETER_VALUE.
template <auto member, const auto& table, class Parameters>
bool Word(Parameters& parameters, std::string_view key) {
  return Code<member, table, Case::Ignored, E_PARAMETER_VALUE>(parameters, key);
}

// By a function that refuses by itself what it cannot read.
template <auto read, class Parameters>
bool Throwing(Parameters& parameters, std::string_view key) {
  read(parameters, key);
  return true;
}

// A member of an element of a list, which must be there (E_PARAMETER_MISSING) and of that type (E_PARAMETER_VALUE).
template <class T>
T TakeMember(IJSONObject* element, std::string_view key) {
  if (element->Kind(key) == JSONKind::absent) Fail(E_PARAMETER_MISSING);
  std::optional<T> read = Member<T>(element, key);
  if (!read) Fail(E_PARAMETER_VALUE);
  return std::move(*read);
}

// The same for a list whose elements are all of that type: numbers, texts or ComPtr<IJSONObject>.
template <class T>
std::vector<T> TakeList(IJSONObject* element, std::string_view key) {
  const auto list = TakeMember<ComPtr<IJSONArray>>(element, key);
  std::vector<T> items(list->Count());
  for (int32_t i = 0; i < list->Count(); ++i) {
    if (!list->Get(i, &items[i])) Fail(E_PARAMETER_VALUE);
  }
  return items;
}

}  // namespace orvane
