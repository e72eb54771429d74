/*
 * Parses and checks single request values. The list parsers set bad items apart and go on, so that
 * the caller decides whether one of them spoils the request.
 */
#include "request/request_values.h"

#include "base/text.h"
#include "json/vocabulary.h"

namespace orvane {

ObjectIdList ParseObjectIdList(IJSONArray* array, std::string_view text) {
  ObjectIdList list;
  if (!array) {
    for (String& item : Split(text, ",")) {
      // "7,x,9" gives the ids 7 and 9, and x as rejected.
      if (const auto id = ParseInteger(item)) {
        list.ids.push_back(*id);
      } else {
        list.rejected.push_back(std::move(item));
      }
    }
    return list;
  }
  for (int32_t index = 0, count = array->Count(); index < count; ++index) {
    // The order matters: a whole number is an id, a text is rejected, a null is skipped and
    // appears in neither list, and what remains fails the whole call.
    if (int64_t id = 0; array->Get(index, &id)) {
      list.ids.push_back(id);
    } else if (String item; array->Get(index, &item)) {
      list.rejected.push_back(std::move(item));
    } else if (array->Kind(index) != JSONKind::null) {
      Fail(E_INVALIDARG, "An id must be a whole number or a text.");
    }
  }
  return list;
}

GlobalIdList ParseGlobalIdSet(std::span<const String> texts) {
  GlobalIdList list;
  for (size_t position = 0; position < texts.size(); ++position) {
    if (const auto id = GuidOf(texts[position])) {
      // Written anew from the parsed GUID, so different spellings of one id come out alike.
      list.ids.push_back(GuidText(*id));
    } else {
      list.invalidPositions.push_back(position);
    }
  }
  return list;
}

bool IsValidMultipatchOption(GeometryType type, MultipatchOption option) {
  // Other geometry types accept any option, since it is not looked at for them.
  return type != GeometryType::MultiPatch || !TextOf(multipatchOptions, static_cast<int32_t>(option)).empty();
}

bool IsUrl(std::string_view text) { return StartsWithNoCase(text, "http://") || StartsWithNoCase(text, "https://"); }

}  // namespace orvane
