#include "geodatabase/json_requests.h"
#include "json/vocabulary.h"
#include "layer/description_members.h"

namespace orvane {
namespace {

void AddDomain(IJSONObject* json, const Domain* domain, bool nameOnly) {
  if (!domain) return json->Put("domain", nullptr);
  const ComPtr<IJSONObject> object = json->AddObject("domain");
  nameOnly ? object->Put(c_name, domain->name) : WriteDomain(*domain, object);
}

}  // namespace

bool ShowsLength(const Field& field) {
  switch (field.type) {
    case FieldType::String:
    case FieldType::Date:
    case FieldType::GUID:
    case FieldType::GlobalID:
    case FieldType::XML:
    case FieldType::DateOnly:
    case FieldType::TimeOnly:
      return true;
    default:
      // By it clients tell ids of 64 bits.
      return field.type == FieldType::OID && field.length == 8;
  }
}

void WriteFieldJSON(IJSONObject* json, const Field& field, bool domainNameOnly) {
  json->Put(c_name, field.name);
  json->Put(c_type, TextOf(fieldTypes, static_cast<int32_t>(field.type)));
  json->Put("alias", field.alias);
  AddDomain(json, field.domain.get(), domainNameOnly);
  json->Put("editable", field.editable);
  json->Put("nullable", field.nullable);
  if (ShowsLength(field)) json->Put("length", field.length);
  json->Put("defaultValue", ValueForJSON(field.defaultValue, field.type));
  if (field.type == FieldType::Date && field.precision > 0) json->Put("precision", field.precision);
  if (!field.modelName.empty()) json->Put("modelName", field.modelName);
}

}  // namespace orvane
