#pragma once

#include "json/document.h"
#include "module/platform.h"
#include "sql/fields.h"

// Members that the descriptions of the service and of its layers share.
namespace orvane {

void AddSupportedExportFormats(IJSONObject* json);
void AddSupportedCurveTypes(IJSONObject* json);
void AddSupportedTrueCurvePbfFeatureEncodings(IJSONObject* json);
void AddSessionBasedEditCapabilities(IJSONObject* json);

// Whether clients are told its length.
bool ShowsLength(const Field& field);

// The members of one field: "name", "type", "alias", "domain", "editable", "nullable", "length", "defaultValue",
// "precision" and "modelName", each where it applies. With `domainNameOnly` a domain is {"name"}.
void WriteFieldJSON(IJSONObject* json, const Field& field, bool domainNameOnly);

// An array of texts.
void AddTexts(IJSONObject* json, std::string_view key, std::initializer_list<std::string_view> texts);
// Each of the keys, as true.
void AddTrueFlags(IJSONObject* json, std::initializer_list<std::string_view> keys);

}  // namespace orvane
