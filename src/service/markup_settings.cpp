#include <algorithm>

#include "json/document.h"
#include "layer/fields.h"
#include "module/log.h"
#include "service/graphic_orvane.h"
#include "service/setting_text.h"

namespace orvane {
namespace {

constexpr char kSetLayersXssPrevention[] = "GraphicOrvane::SetLayersXssPrevention";

// Layer name to field names between commas; null when none are trusted.
ComPtr<IJSONObject> ReadTrustedFields(IPropertySet* properties) {
  const std::optional<String> text = SettingText(properties, "xssTrustedFields");
  if (!text) return nullptr;
  LogDetail(kSetLayersXssPrevention, "xssTrustedFields = %s", *text);
  if (ComPtr<IJSONObject> trusted = TryParseJSON(*text)) return trusted;
  LogWarning(kSetLayersXssPrevention, "xssTrustedFields is not a JSON object: no field is trusted.");
  return nullptr;
}

void TellUnknownLayers(const GraphicOrvane& service, IJSONObject* trusted) {
  if (!trusted) return;
  const auto& layers = service.layers.GetDataObjectTables();
  for (const auto& [name, fields] : trusted->Members()) {
    if (std::ranges::none_of(layers, [&](const auto& layer) { return layer.second->name == name; }))
      LogWarning(kSetLayersXssPrevention, "xssTrustedFields names the layer '%s', which the service does not have.",
                 name);
  }
}

// The first of two words unless the second is said. Any other word is told, since it counts as the first.
bool SaysSecond(IPropertySet* properties, const char* key, const char* first, const char* second) {
  const std::optional<String> text = SettingText(properties, key);
  if (text && !Says(text, first) && !Says(text, second)) {
    LogWarning(kSetLayersXssPrevention, "The property %s has the value '%s', which cannot be read and counts as %s.",
               key, *text, first);
  }
  return Says(text, second);
}

}  // namespace

void SetLayersXssPrevention(GraphicOrvane& service, IPropertySet* properties) {
  ServiceSettings& settings = service.settings;
  settings.xssPreventionEnabled = !SaysSecond(properties, "xssPreventionEnabled", "true", "false");
  LogDetail(kSetLayersXssPrevention, "xssPreventionEnabled = %s", BoolText(settings.xssPreventionEnabled));
  if (!settings.xssPreventionEnabled) {
    const String everyField[] = {"*"};
    for (const auto& [id, layer] : service.layers.GetDataObjectTables()) PutTrustedFields(*layer, everyField);
    return;
  }

  settings.xssValidateInputOnly = !SaysSecond(properties, "xssPreventionRule", "input", "inputOutput");
  LogDetail(kSetLayersXssPrevention, "xssPreventionRule = %s", settings.xssValidateInputOnly ? "input" : "inputOutput");
  settings.xssRejectInvalidInput = !SaysSecond(properties, "xssInputRule", "rejectInvalid", "sanitizeInvalid");
  LogDetail(kSetLayersXssPrevention, "xssInputRule = %s",
            settings.xssRejectInvalidInput ? "rejectInvalid" : "sanitizeInvalid");

  const ComPtr<IJSONObject> trusted = ReadTrustedFields(properties);
  TellUnknownLayers(service, trusted);
  for (const auto& [id, layer] : service.layers.GetDataObjectTables()) {
    layer->protection.xssValidateInputOnly = settings.xssValidateInputOnly;
    layer->protection.xssRejectInvalidInput = settings.xssRejectInvalidInput;
    const String fields = Member<String>(trusted, layer->name).value_or("");
    if (fields.empty()) continue;
    LogStep(kSetLayersXssPrevention, "Layer: %s has trusted field(s): %s", layer->name, fields);
    PutTrustedFields(*layer, Split(fields, ","));
  }
}

}  // namespace orvane
