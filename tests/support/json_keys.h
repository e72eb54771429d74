#pragma once

#include "base/text.h"
#include "json/document.h"
#include "support/geodatabase.h"

namespace kelvo::test {

// The keys of an object, in order, with commas between them. None for null.
inline String KeysOf(IJSONObject* object) {
  std::vector<String> keys(object ? object->Count() : 0);
  for (int32_t i = 0; i < std::ssize(keys); ++i) Must(object->GetAt(i, &keys[i], nullptr));
  return Join(keys, ",");
}

}  // namespace kelvo::test
