/*
 * Names drawing tools, and builds the feature that a template starts from out of a property set
 * and the layer's fields.
 */
#include "module/template_info.h"

#include "com/persist.h"
#include "json/vocabulary.h"

namespace orvane {

std::string_view DrawingToolToString(DrawingTool tool) {
  const std::string_view name = TextOf(drawingTools, static_cast<int32_t>(tool));
  return name.empty() ? "NoKnownToolName" : name;
}

DataObject PrototypeOf(IPropertySet* values, const PropertyInfos& fields) {
  ComPtr<IUnknown> copy;
  ThrowIfFailed(CloneOrShare(values, copy.Out()));
  DataObject prototype{ObjectState::Feature, query<IPropertySet>(copy)};
  for (const PropertyInfo& field : fields) {
    // Removes by field name, so a value that no field in the list names stays.
    if (prototype.properties && !field.editable) ThrowIfFailed(prototype.properties->RemoveProperty(field.name));
  }
  return prototype;
}

}  // namespace orvane
