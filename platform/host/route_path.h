#pragma once

#include <algorithm>
#include <string_view>
#include <vector>

#include "base/text.h"

// Matches addresses against the paths of routes.
namespace kelvo {

inline constexpr std::string_view kAnyId = "*";

// No elements for the root; "jobs/" ends in an empty one.
inline std::vector<std::string_view> SplitRoutePath(std::string_view path) {
  if (path.starts_with('/')) path.remove_prefix(1);
  std::vector<std::string_view> elements;
  for (size_t start = 0; !path.empty() && start <= path.size();) {
    const size_t end = std::min(path.find('/', start), path.size());
    elements.push_back(path.substr(start, end - start));
    start = end + 1;
  }
  return elements;
}

template <class Pattern, class Elements>
bool FitsRoute(const Pattern& pattern, const Elements& elements) {
  return std::equal(
      pattern.begin(), pattern.end(), elements.begin(), elements.end(),
      [](std::string_view wanted, std::string_view given) { return wanted == kAnyId || EqualNoCase(wanted, given); });
}

}  // namespace kelvo
