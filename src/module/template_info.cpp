#include "module/template_info.h"

#include "json/vocabulary.h"
#include "module/value_classes.h"
#include "xml/members.h"

namespace orvane {

std::string_view DrawingToolToString(DrawingTool tool) {
  const std::string_view name = TextOf(drawingTools, static_cast<int32_t>(tool));
  return name.empty() ? "NoKnownToolName" : name;
}

HRESULT SetPrototype(TemplateInfo& info, const DataObject& source, const PropertyInfos& fields) {
  DataObject prototype = source;
  RETURN_IF_FAILED(UnshareMembers(ValueTraits<DataObject>::kType, &prototype));
  RemoveNonEditableProperties(prototype, fields);
  info.prototype = std::move(prototype);
  return S_OK;
}

}  // namespace orvane
