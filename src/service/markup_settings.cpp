#include "json/document.h"
#include "layer/fields.h"
#include "module/log.h"
#include "service/graphic_orvane.h"
#include "service/setting_text.h"

namespace orvane {
namespace {

constexpr char kMethod[] = "GraphicOrvane::SetLayersXssPrevention";

// Layer name to field names between commas; null when none are trusted.
ComPtr<IJSONObject> ReadTrustedFields(IPropertySet* properties) {
  const std::optional<String> text = SettingText(properties, "xssTrustedFields");
  if (!text) return nullptr;
  LogDetail(kMethod, "xssTrustedFields = %s", *text);
  ComPtr<IJSONObject> trusted;
  if (Succeeded(ParseJSON(*text, trusted.Out()))) return trusted;
  ClearErrorInfo();
  LogWarning(kMethod, "xssTrustedFields is not a JSON object: no field is trusted.");
  return nullptr;
}

}  // namespace

void SetLayersXssPrevention(GraphicOrvane& service, IPropertySet* properties) {
  ServiceSettings& settings = service.settings;
  settings.xssPreventionEnabled = !Says(SettingText(properties, "xssPreventionEnabled"), "false");
  LogDetail(kMethod, "xssPreventionEnabled = %s", BoolText(settings.xssPreventionEnabled));
  if (!settings.xssPreventionEnabled) {
    const String everyField[] = {"*"};
    for (const auto& [id, layer] : service.layers.GetDataObjectTables()) PutTrustedFields(*layer, everyField);
    return;
  }

  settings.xssValidateInputOnly = !Says(SettingText(properties, "xssPreventionRule"), "inputOutput");
  LogDetail(kMethod, "xssPreventionRule = %s", settings.xssValidateInputOnly ? "input" : "inputOutput");
  settings.xssRejectInvalidInput = !Says(SettingText(properties, "xssInputRule"), "sanitizeInvalid");
  LogDetail(kMethod, "xssInputRule = %s", settings.xssRejectInvalidInput ? "rejectInvalid" : "sanitizeInvalid");

  const ComPtr<IJSONObject> trusted = ReadTrustedFields(properties);
  for (const auto& [id, layer] : service.layers.GetDataObjectTables()) {
    layer->protection.xssValidateInputOnly = settings.xssValidateInputOnly;
    layer->protection.xssRejectInvalidInput = settings.xssRejectInvalidInput;
    const String fields = Member<String>(trusted, layer->name).value_or("");
    if (fields.empty()) continue;
    LogStep(kMethod, "Layer: %s has trusted field(s): %s", layer->name, fields);
    PutTrustedFields(*layer, Split(fields, ","));
  }
}

}  // namespace orvane
