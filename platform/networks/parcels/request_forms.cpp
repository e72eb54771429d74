/*
 * Turns the JSON of a request into parcel references, field map entries and record ids, and fails
 * with E_INVALIDARG where a required text is missing.
 */
#include "base/text.h"
#include "json/parameters.h"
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

String TextIn(IJSONObject* json, std::string_view key) {
  std::optional<String> text = Member<String>(json, key);
  if (!text) Fail(E_INVALIDARG, Format("The member '%s' is missing.", key));
  return std::move(*text);
}

}  // namespace

constinit const ParameterName kParcelNames[] = {{kIdKey}, {kLayerKey}};
constinit const ParameterName kFieldMapNames[] = {
    {"sourceLayerId"}, {"sourceField"}, {"targetLayerId"}, {"targetField"}};

// An id that cannot be read becomes the null GUID and is not refused here, while a missing layer
// fails.
ParcelReference ReadParcel(IJSONObject* json) {
  return {GuidOf(Member<String>(json, kIdKey).value_or("")).value_or(kNullGuid), TextIn(json, kLayerKey)};
}

FieldMapEntry ReadFieldMapEntry(IJSONObject* json) {
  FieldMapEntry entry;
  // The table ties each name to its member, and TextIn makes all four texts required.
  for (const auto& [key, member] : kFieldMapMembers) entry.*member = TextIn(json, key);
  return entry;
}

std::optional<Guid> ReadRecord(IJSONObject* input, std::string_view key) {
  // Left out gives nullopt, while a given id that is unreadable or null fails. A GUID that is
  // returned is thus never the null one.
  if (!IsGiven(input, key)) return std::nullopt;
  const Guid record = GuidOf(Member<String>(input, key).value_or("")).value_or(kNullGuid);
  if (record == kNullGuid) Fail(E_INVALIDARG, Format("'%s' is not the id of a record.", key));
  return record;
}

}  // namespace kelvo
