#include "geodatabase/json_requests.h"
#include "json/vocabulary.h"
#include "layer/description_members.h"

namespace orvane {
namespace {

HRESULT AddDomain(IJSONObject* json, const Domain* domain, bool nameOnly) {
  if (!domain) return json->Add("domain", nullptr);
  ComPtr<IJSONObject> object;
  RETURN_IF_FAILED(json->AddObject("domain", object.Out()));
  return nameOnly ? object->Add(c_name, domain->name) : WriteDomain(*domain, object);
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

HRESULT WriteFieldJSON(IJSONObject* json, const Field& field, bool domainNameOnly) {
  json->Put(c_name, field.name);
  json->Put(c_type, TextOf(fieldTypes, static_cast<int32_t>(field.type)));
  json->Put("alias", field.alias);
  RETURN_IF_FAILED(AddDomain(json, field.domain.get(), domainNameOnly));
  json->Put("editable", field.editable);
  json->Put("nullable", field.nullable);
  if (ShowsLength(field)) json->Put("length", field.length);
  RETURN_IF_FAILED(json->Add("defaultValue", ValueForJSON(field.defaultValue, field.type)));
  if (field.type == FieldType::Date && field.precision > 0) json->Put("precision", field.precision);
  if (!field.modelName.empty()) json->Put("modelName", field.modelName);
  return S_OK;
}

}  // namespace orvane
