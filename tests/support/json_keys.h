#pragma once

#include "base/text.h"
#include "json/document.h"
#include "support/geodatabase.h"

namespace kelvo::test {

// The keys of an object, in order, with commas between them. None for null.
inline String KeysOf(IJSONObject* object) {
  std::vector<String> keys;
  for (const JSONMember& member : object ? object->Members() : std::span<JSONMember>()) keys.push_back(member.key);
  return Join(keys, ",");
}

}  // namespace kelvo::test
