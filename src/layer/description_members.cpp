/*
 * Writes fixed parts of a JSON description: the values are constants, the same for whatever object
 * is passed in. The first four functions only choose keys and values, while AddTexts and
 * AddTrueFlags do the writing and suit other members as well.
 */
#include "layer/description_members.h"

namespace orvane {

void AddSupportedExportFormats(IJSONObject* json) {
  // One text with commas, where the lists of the next two functions are arrays.
  json->Put("supportedExportFormats", "sqlite,filegdb,shapefile,csv,geojson,kml,excel,featureCollection");
}

void AddSupportedCurveTypes(IJSONObject* json) {
  AddTexts(json, "supportedCurveTypes",
           {"kelvoGeometryCircularArc", "kelvoGeometryEllipticArc", "kelvoGeometryBezier3Curve"});
}

void AddSupportedTrueCurvePbfFeatureEncodings(IJSONObject* json) {
  AddTexts(json, "supportedTrueCurvePbfFeatureEncodings", {"kelvoCompressedShapeBuffer", "kelvoDefault"});
}

void AddSessionBasedEditCapabilities(IJSONObject* json) {
  AddTrueFlags(json, {"supportsSessionBasedDeleteFeatures", "supportsSessionBasedAddFeatures",
                      "supportsSessionBasedUpdateFeatures", "supportsSessionBasedDeleteAttachments",
                      "supportsSessionBasedAddAttachments", "supportsSessionBasedUpdateAttachments"});
}

void AddTexts(IJSONObject* json, std::string_view key, std::initializer_list<std::string_view> texts) {
  // Called for an empty list too, so the key then has an array without entries.
  const ComPtr<IJSONArray> list = json->AddArray(key);
  for (const std::string_view text : texts) list->Put(text);
}

void AddTrueFlags(IJSONObject* json, std::initializer_list<std::string_view> keys) {
  for (const std::string_view key : keys) json->Put(key, true);
}

}  // namespace orvane
