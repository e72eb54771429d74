/*
 * Reads the conditions that a service query sends per layer into a map from layer id to
 * definition. Take picks one of three readers by the JSON kind of the value: object, array or, for
 * the rest, text. The reader fills a scratch map, which replaces the caller's only once the whole
 * value has been read, so a single bad entry leaves the caller's map as it was.
 */
#include "query/layer_definitions.h"

#include "json/vocabulary.h"
#include "request/parameters.h"

namespace orvane {
namespace {

// Taken for 0, a name would give another layer's rows.
bool Define(std::string_view layerId, String where, LayerDefinitions* definitions) {
  const std::optional<int64_t> id = ParseInteger(layerId);
  // An id beyond 32 bits is refused, since the cast below would turn 4294967296 into 0.
  if (!id || !std::in_range<int32_t>(*id)) return false;
  // emplace leaves an existing entry alone: "0:a=1;0:b=2" keeps a=1, and the repeat is no failure.
  definitions->emplace(static_cast<int32_t>(*id), LayerDefinition{std::move(where)});
  return true;
}

bool ReadObjectForm(IJSONObject* object, LayerDefinitions* definitions) {
  for (auto& [layerId, where] : object->Members()) {
    if (where.Kind() != JSONKind::text || !Define(layerId, String(where.Value().Text()), definitions)) return false;
  }
  return true;
}

// Passed over, a condition would give all rows, and a list of fields all of them.
bool ReadDefinition(IJSONObject* element, LayerDefinition* definition) {
  std::vector<String> names;
  if (!TakeSqlIfGiven(element, "where", &definition->where) || !TakeIfGiven(element, "outFields", &names)) return false;
  // Names are joined into one list, so ["a", "b"] becomes "a,b"; with none, the default "*" stays.
  if (!names.empty()) definition->outFields = Join(names, ",");
  return true;
}

// Elements that name no layer do not count.
bool ReadArrayForm(IJSONArray* array, LayerDefinitions* definitions) {
  for (int32_t index = 0; index < array->Count(); ++index) {
    ComPtr<IJSONObject> element;
    array->Get(index, &element);
    if (!element || !IsGiven(element, c_layerId)) continue;
    int32_t layerId = 0;
    LayerDefinition definition;
    if (!Take(element, c_layerId, &layerId) || !ReadDefinition(element, &definition)) return false;
    definitions->emplace(layerId, std::move(definition));
  }
  return true;
}

bool ReadTextForm(std::string_view text, LayerDefinitions* definitions) {
  for (const String& item : Split(text, ";")) {
    const auto [layerId, where] = SplitOnce(item, ':');
    // The pointer is tested, not the length, because it is a missing colon that has to fail the
    // whole text.
    if (!where.data() || !Define(layerId, String(Trim(where)), definitions)) return false;
  }
  return true;
}

}  // namespace

bool Take(IJSONObject* input, std::string_view key, LayerDefinitions* definitions) {
  if (!IsGiven(input, key)) return false;
  LayerDefinitions read;
  bool isReadable = false;
  if (const auto object = Member<ComPtr<IJSONObject>>(input, key)) {
    isReadable = ReadObjectForm(*object, &read);
  } else if (const auto array = Member<ComPtr<IJSONArray>>(input, key)) {
    isReadable = ReadArrayForm(*array, &read);
  } else {
    isReadable = ReadTextForm(Member<String>(input, key).value_or(""), &read);
  }
  if (isReadable) *definitions = std::move(read);
  return isReadable;
}

}  // namespace orvane
