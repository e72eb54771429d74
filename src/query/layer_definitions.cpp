#include "query/layer_definitions.h"

#include <utility>

#include "base/text.h"
#include "json/document.h"
#include "json/vocabulary.h"
#include "request/request_values.h"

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

void ReadArrayForm(IJSONArray* array, LayerDefinitions* definitions) {
  for (int32_t index = 0; index < array->Count(); ++index) {
    ComPtr<IJSONObject> element;
    Ignore(array->Get(index, element.Out()));
    const auto layerId = Member<int32_t>(element, c_layerId);
    if (!layerId) continue;
    LayerDefinition definition{Member<String>(element, "where").value_or("")};
    if (auto fields = Member<String>(element, "outFields"); fields && !fields->empty()) definition.outFields = *fields;
    Define(*layerId, std::move(definition), definitions);
  }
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
    if (const auto array = Member<ComPtr<IJSONArray>>(input, key)) {
      ReadArrayForm(*array, definitions);
      break;
    }
    if (const String text = Member<String>(input, key).value_or(""); !text.empty()) {
      ReadTextForm(text, definitions);
      if (definitions->count == 0) return RefuseParameter(E_INVALIDARG, key);
      break;
    }
  }
  return S_OK;
}

}  // namespace orvane
