#pragma once

#include <map>
#include <optional>
#include <string_view>
#include <vector>

#include "base/property_set.h"
#include "base/text.h"
#include "geometry/projection.h"
#include "geometry/shape.h"
#include "json/document.h"
#include "map/renderer.h"

// A map definition as plain values.
namespace kelvo {

// What is known of a layer or standalone table without touching its data.
struct LayerInfo {
  static constexpr int32_t kNoPopup = 0, kUrlPopup = 1, kTextPopup = 2;

  int32_t id = -1;
  String name, type;
  int32_t parentId = -1;
  std::vector<int32_t> subLayerIds;
  String description, copyright;
  double minScale = 0, maxScale = 0;
  bool visible = true;
  // May hold CURRENT_USER.
  String definition;
  String displayField;
  int32_t popupType = kTextPopup;
  String floorField;
  bool isTable = false;
  // A plain group is no layer of any service.
  bool isGroup = false;
};

struct MapField {
  String name, alias;
  bool visible = true, editable = true;
};

struct EditTemplate {
  String name, description, tags, tool;
  // Field name to value; null without values.
  ComPtr<IPropertySet> values;
  ComPtr<IJSONObject> thumbnail;
};

struct LayerTime {
  String start, end, track, timeZone;
  double interval = 0;
  int32_t units = 0;
};

struct LayerDefinition {
  LayerInfo info;
  // The dataset, and the absolute path of its database.
  String source, database;
  // Only those that differ from the table's.
  std::vector<MapField> fields;
  LayerTime time;
  String preferredTimeZone;
  String popupContent;
  Renderer renderer;
  std::vector<EditTemplate> templates;
  // Its entry of the document as JSON, with its database and without its children.
  String entry;
};

struct MapInfo {
  String name, serviceDescription, description, copyright;
  double referenceScale = 0;
  // Title, Author, Comments, Subject, Category, Keywords in this order, or null.
  ComPtr<IPropertySet> documentInfo;
};

// The document of a map as a value.
struct MapDefinition {
  // A JSON document, a GeoPackage or a geodatabase folder, told apart by content. Missing or unreadable: E_INVALIDARG;
  // malformed: E_FAIL. The error text names path and member.
  // Where a `document` is given, it counts in place of what the file holds by now.
  static MapDefinition Load(std::string_view path, std::string_view document = {});
  // The text of a JSON document, with the errors of Load; empty for data, whose map is made anew each time.
  static String ReadDocument(std::string_view path);
  // Databases are looked for relative to `folder`.
  static MapDefinition Parse(std::string_view json, std::string_view folder);

  MapInfo info;
  ComPtr<ISpatialReference> reference;
  Envelope initialExtent;
  // Empty: none is named, dates are UTC.
  String timeZone, preferredTimeZone;
  bool datesInUnknownTimeZone = false;
  std::vector<ComPtr<IGeoTransformation>> transformations;
  int32_t maxRecordCount = 2000, standardMaxRecordCount = 0, tileMaxRecordCount = 0;
  double maxRecordCountFactor = 1;
  bool indoors = false;
  std::map<String, double, NoCaseLess> costUnits;
  std::map<String, String, NoCaseLess> properties;
  // In drawing order, each parent before its children.
  std::vector<LayerDefinition> layers;
  std::vector<LayerDefinition> tables;
};

}  // namespace kelvo
