#pragma once

#include <optional>
#include <vector>

#include "json/document.h"
#include "module/data_object.h"

// The editing templates, types and domains in a layer's description.
namespace orvane {

enum class DrawingTool : int32_t {
  None = 0,
  Point = 1,
  Line = 2,
  Polygon = 3,
  AutoCompletePolygon = 4,
  Circle = 5,
  Ellipse = 6,
  Rectangle = 7,
  Freehand = 8,
  AutoCompleteFreehand = 9,
};

// "NoKnownToolName" for any other code.
std::string_view DrawingToolToString(DrawingTool tool);

// What a new feature starts from.
struct TemplateInfo {
  String name, description;
  DrawingTool defaultTool = DrawingTool::None;
  std::optional<DataObject> prototype;
  // May be null; only JSON shows it.
  ComPtr<IJSONObject> thumbnail;
};
using TemplateInfos = std::vector<TemplateInfo>;

// A feature with copies of the values of editable fields.
DataObject PrototypeOf(IPropertySet* values, const PropertyInfos& fields);

// A field's domain within a type: its own, or the table's, which is then only named.
struct DomainInfo {
  DomainPtr domain;
  bool inherited = false;
  String domainName;
};

struct FieldDomain {
  String field;
  DomainInfo info;
};

// A subtype, or a unique value of the renderer.
struct DataObjectType {
  String name;
  Variant typeId;
  std::vector<FieldDomain> domains;
  TemplateInfos templates;
};
using DataObjectTypes = std::vector<DataObjectType>;

}  // namespace orvane
