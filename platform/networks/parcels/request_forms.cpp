#include "base/text.h"
#include "com/error_info.h"
#include "json/document.h"
#include "networks/parcels.h"

namespace kelvo {
namespace {

constexpr std::string_view kIdKey = "id", kLayerKey = "layerId";
constexpr std::pair<std::string_view, String FieldMapEntry::*> kFieldMapMembers[] = {
    {"sourceLayerId", &FieldMapEntry::sourceLayer},
    {"sourceField", &FieldMapEntry::sourceField},
    {"targetLayerId", &FieldMapEntry::targetLayer},
    {"targetField", &FieldMapEntry::targetField},
};

HRESULT ReadText(IJSONObject* json, std::string_view key, String* text) {
  const HRESULT read = json->Get(key, text);
  return read == S_FALSE ? Refuse(E_INVALIDARG, Format("The member '%s' is missing.", key)) : read;
}

}  // namespace

HRESULT ReadParcel(IJSONObject* json, ParcelReference* parcel) {
  if (!json || !parcel) return E_POINTER;
  parcel->id = GuidOf(Member<String>(json, kIdKey).value_or("")).value_or(kNullGuid);
  return ReadText(json, kLayerKey, &parcel->layer);
}

HRESULT ReadFieldMapEntry(IJSONObject* json, FieldMapEntry* entry) {
  if (!json || !entry) return E_POINTER;
  for (const auto& [key, member] : kFieldMapMembers) RETURN_IF_FAILED(ReadText(json, key, &(entry->*member)));
  return S_OK;
}

HRESULT ReadRecord(IJSONObject* input, std::string_view key, Guid* record) {
  if (!input || !record) return E_POINTER;
  *record = kNullGuid;
  const JSONKind kind = input->Kind(key);
  const std::optional<String> text = Member<String>(input, key);
  if (kind == JSONKind::absent || kind == JSONKind::null || text == "") return S_FALSE;
  *record = GuidOf(text.value_or("")).value_or(kNullGuid);
  return *record != kNullGuid ? S_OK : Refuse(E_INVALIDARG, Format("'%s' is not the id of a record.", key));
}

}  // namespace kelvo
