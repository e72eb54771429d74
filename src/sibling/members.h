#pragma once

#include <vector>

#include "request/parameters.h"

// The sibling servers read strictly, also inside the lists of a request. Readers beside those of request/parameters.h.
namespace orvane {

// A word of a code table, in any case; another text is E_PARAMETER_VALUE.
template <auto member, const auto& table, class Parameters>
HRESULT Word(Parameters& parameters, std::string_view key) {
  return Code<member, table, Case::Ignored, E_PARAMETER_VALUE>(parameters, key);
}

// A member of an element of a list, which must be there (E_PARAMETER_MISSING) and of that type (E_PARAMETER_VALUE).
template <class T>
HRESULT TakeMember(IJSONObject* element, std::string_view key, T* value) {
  if (element->Kind(key) == JSONKind::absent) return E_PARAMETER_MISSING;
  std::optional<T> read = Member<T>(element, key);
  if (read) *value = std::move(*read);
  return read ? S_OK : E_PARAMETER_VALUE;
}

// The same for a list whose elements are all of that type: numbers, texts or ComPtr<IJSONObject>.
template <class T>
HRESULT TakeList(IJSONObject* element, std::string_view key, std::vector<T>* items) {
  ComPtr<IJSONArray> list;
  RETURN_IF_FAILED(TakeMember(element, key, &list));
  for (int32_t i = 0; i < list->Count(); ++i) {
    T& item = items->emplace_back();
    if constexpr (requires { item.Out(); }) {
      if (list->Get(i, item.Out()) != S_OK) return E_PARAMETER_VALUE;
    } else {
      if (list->Get(i, &item) != S_OK) return E_PARAMETER_VALUE;
    }
  }
  return S_OK;
}

}  // namespace orvane
