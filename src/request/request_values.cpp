#include "request/request_values.h"

#include <algorithm>
#include <cctype>

#include "base/markup.h"
#include "base/text.h"
#include "geometry/encoding.h"
#include "host/rest.h"
#include "json/vocabulary.h"
#include "module/messages.h"

namespace orvane {

bool IsGiven(IJSONObject* input, std::string_view key) {
  const JSONKind kind = input->Kind(key);
  if (kind != JSONKind::text) return kind > JSONKind::null;
  const auto text = Member<String>(input, key);
  return text != "" && text != "null";
}

HRESULT GetValidatedStringParameter(IJSONObject* input, std::string_view key, String* text) {
  auto given = Member<String>(input, key);
  if (!given) return S_FALSE;
  if (!IsSafeText(*given)) return RefuseParameter(E_FAIL, key);
  *text = std::move(*given);
  return S_OK;
}

ComPtr<ISpatialReference> ParseSpatialReferenceParameter(IJSONObject* input, std::string_view key) {
  Variant value;
  if (!input || input->GetVariant(key, &value) != S_OK) return nullptr;
  ComPtr<ISpatialReference> reference;
  if (Failed(ReadReference(value, reference.Out()))) ClearErrorInfo();
  return IsUsable(reference) ? reference : nullptr;
}

HRESULT ParseFeatureEncoding(std::string_view text, FeatureEncoding* encoding) {
  const auto code = CodeOfNoCase(featureEncodings, text);
  if (!code && !text.empty()) return E_UNEXPECTED;
  *encoding = code ? static_cast<FeatureEncoding>(*code) : FeatureEncoding::Default;
  return S_OK;
}

ObjectIdList ParseObjectIdList(IJSONArray* array, std::string_view text) {
  ObjectIdList list;
  if (!array) {
    for (String& item : Split(text, ",")) {
      if (const auto id = ParseInteger(item)) {
        list.ids.push_back(*id);
      } else {
        list.rejected.push_back(std::move(item));
      }
    }
    return list;
  }
  for (int32_t index = 0, count = array->Count(); index < count; ++index) {
    if (int64_t id = 0; array->Get(index, &id) == S_OK) {
      list.ids.push_back(id);
    } else if (String item; array->Get(index, &item) == S_OK) {
      list.rejected.push_back(std::move(item));
    }
  }
  return list;
}

HRESULT ParseIdsToDelete(std::string_view key, std::string_view text, std::vector<int64_t>* ids) {
  const auto belongsToWord = [](unsigned char c) { return std::isalnum(c) || c == '-' || c == '+'; };
  for (const String& item : Split(text, ",")) {
    if (!std::all_of(item.begin(), item.end(), belongsToWord)) return RefuseParameter(E_INVALIDARG, key);
    ids->push_back(LeadingInteger(item));
  }
  return S_OK;
}

GlobalIdList ParseGlobalIdSet(std::span<const String> texts) {
  GlobalIdList list;
  for (size_t position = 0; position < texts.size(); ++position) {
    if (const auto id = GuidOf(texts[position])) {
      list.ids.push_back(GuidText(*id));
    } else {
      list.invalidPositions.push_back(position);
    }
  }
  return list;
}

bool IsValidMultipatchOption(GeometryType type, MultipatchOption option) {
  return type != GeometryType::MultiPatch || !TextOf(multipatchOptions, static_cast<int32_t>(option)).empty();
}

bool IsUrl(std::string_view text) { return StartsWithNoCase(text, "http://") || StartsWithNoCase(text, "https://"); }

}  // namespace orvane
