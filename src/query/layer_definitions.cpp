#include "query/layer_definitions.h"

#include <utility>

#include "base/text.h"
#include "json/document.h"
#include "json/vocabulary.h"
#include "request/parameters.h"

namespace orvane {
namespace {

void Define(int64_t layerId, LayerDefinition definition, LayerDefinitions* definitions) {
  ++definitions->count;
  // Cut down to 32 bits, a huge id would name another layer.
  definitions->byLayer.emplace(std::in_range<int32_t>(layerId) ? layerId : -1, std::move(definition));
}

HRESULT ReadObjectForm(IJSONObject* object, std::string_view key, LayerDefinitions* definitions) {
  String layerId;
  Variant where;
  for (int32_t index = 0; index < object->Count(); ++index) {
    RETURN_IF_FAILED(object->GetAt(index, &layerId, &where));
    if (!where.IsText()) return RefuseParameter(E_INVALIDARG, key);
    Define(LeadingInteger(layerId), {String(where.Text())}, definitions);
  }
  return S_OK;
}

// Passed over, a condition would give all rows, and a list of fields all of them.
HRESULT ReadDefinition(IJSONObject* element, LayerDefinition* definition) {
  const std::optional<String> where = Member<String>(element, "where");
  if (!where && IsGiven(element, "where")) return RefuseParameter(E_INVALIDARG, "where");
  definition->where = where.value_or("");
  std::vector<String> names;
  if (Take(element, "outFields", &names) != S_OK && IsGiven(element, "outFields")) {
    return RefuseParameter(E_INVALIDARG, "outFields");
  }
  if (!names.empty()) definition->outFields = Join(names, ",");
  return S_OK;
}

HRESULT ReadArrayForm(IJSONArray* array, LayerDefinitions* definitions) {
  for (int32_t index = 0; index < array->Count(); ++index) {
    ComPtr<IJSONObject> element;
    Ignore(array->Get(index, element.Out()));
    const auto layerId = Member<int32_t>(element, c_layerId);
    if (!layerId) continue;
    LayerDefinition definition;
    RETURN_IF_FAILED(ReadDefinition(element, &definition));
    Define(*layerId, std::move(definition), definitions);
  }
  return S_OK;
}

void ReadTextForm(std::string_view text, LayerDefinitions* definitions) {
  for (const String& item : Split(text, ";")) {
    const auto [layerId, where] = SplitOnce(item, ':');
    if (!layerId.empty() && where.data()) Define(LeadingInteger(layerId), {String(Trim(where))}, definitions);
  }
}

}  // namespace

HRESULT ParseLayerDefs(IJSONObject* input, LayerDefinitions* definitions) {
  for (const std::string_view key : {"layerDefs", "layerDefinitions"}) {
    if (const auto object = Member<ComPtr<IJSONObject>>(input, key)) return ReadObjectForm(*object, key, definitions);
    if (const auto array = Member<ComPtr<IJSONArray>>(input, key)) return ReadArrayForm(*array, definitions);
    if (const String text = Member<String>(input, key).value_or(""); !text.empty()) {
      ReadTextForm(text, definitions);
      if (definitions->count == 0) return RefuseParameter(E_INVALIDARG, key);
      break;
    }
  }
  return S_OK;
}

}  // namespace orvane
