#include "module/edit_result.h"

#include "base/text.h"
#include "json/vocabulary.h"
#include "json/writer.h"

namespace orvane {

void WriteEditResultMembers(JSONWriter& writer, const EditResult& result, bool withGlobalId) {
  writer.Write(c_objectId, result.objectId);
  if (withGlobalId && result.globalId.empty()) {
    writer.Write(gGlobalId, nullptr);
  } else if (withGlobalId) {
    writer.Write(gGlobalId, result.globalId);
  }
  writer.Write(c_success, result.succeeded);
  if (!result.succeeded) {
    writer.StartObject(c_error);
    writer.Write(c_code, result.code);
    if (result.extendedCode) writer.Write(c_extendedCode, *result.extendedCode);
    writer.Write(c_description, result.description);
    writer.EndObject();
  }
  if (result.details) writer.Write(c_details, result.details);
  if (result.infos) writer.Write("infos", result.infos);
}

String OidArrayToString(const EditResults& results) {
  std::vector<String> ids;
  for (const EditResult& result : results) ids.push_back(std::to_string(result.objectId));
  return Format("OID Array = [%s]", Join(ids, ", "));
}

}  // namespace orvane
