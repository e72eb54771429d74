#pragma once

#include <optional>
#include <string_view>

#include "base/property_set.h"
#include "base/text.h"
#include "map/map_server.h"
#include "module/platform.h"

// A setting counts only as a text of at least one letter.
namespace orvane {

inline std::optional<String> SettingText(IPropertySet* properties, std::string_view key) {
  std::optional<String> text = Property<String>(properties, key);
  return text && !text->empty() ? text : std::nullopt;
}

inline std::optional<String> SettingText(IMapServer* mapServer, std::string_view key) {
  std::optional<String> text = mapServer->GetProperty(key);
  return text && !text->empty() ? text : std::nullopt;
}

// Case does not count.
inline bool Says(const std::optional<String>& setting, std::string_view word) {
  return setting && EqualNoCase(*setting, word);
}

}  // namespace orvane
