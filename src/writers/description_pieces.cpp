/*
 * Fills the list and object members of a layer's description from the layer's settings, the info
 * of its table and the service. The public functions do not depend on each other's order: each
 * reads the Described it is given and writes into its own container. What they share are the small
 * rules: IsEnabled for both attachment lists, WriteTemplateList for templates inside and outside
 * of types, and IsForClients for what differs between clients and replicas or publishing.
 */
#include "writers/description_pieces.h"

#include "geodatabase/json_requests.h"
#include "geodatabase/objects3d.h"
#include "host/environment.h"
#include "json/vocabulary.h"
#include "layer/description_members.h"
#include "layer/fields.h"
#include "service/graphic_orvane.h"

namespace orvane {

namespace {

struct AttachmentProperty {
  AttachmentRole role;
  std::string_view name;
  // Told where the table has no such column.
  std::string_view usualColumn;
};

// The order here is the order in both attachment lists. An empty usual column means that
// "fieldName" comes out empty when the table has no column for the role.
constexpr AttachmentProperty kAttachmentProperties[] = {
    {AttachmentRole::AttachmentId, "id", ""},
    {AttachmentRole::GlobalId, "globalId", "global_id"},
    {AttachmentRole::Name, "name", ""},
    {AttachmentRole::Size, "size", ""},
    {AttachmentRole::ContentType, "contentType", ""},
    {AttachmentRole::Keywords, "keywords", "keywords"},
    {AttachmentRole::ExifInfo, "exifInfo", "exif_info"},
};

// True implies that the table has a column for the role, which WriteAttachmentFields relies on
// when it indexes the fields. Exif info also needs the service's setting.
bool IsEnabled(const Described& described, const Fields& fields, AttachmentRole role) {
  return RoleOf(fields, role) >= 0 && (role != AttachmentRole::ExifInfo || described.service.settings.exifInfoEnabled);
}

void WriteTypeDomain(const DomainInfo& info, bool nameOnly, IJSONObject* json) {
  // The caller has already added the object, so a field with neither form keeps an empty one. Past
  // this check, an info that is not inherited has a domain, which the branches below dereference.
  if (!info.inherited && !info.domain) return;
  if (nameOnly) {
    const String& name = info.inherited ? info.domainName : info.domain->name;
    if (!name.empty()) json->Put(c_name, name);
  } else if (info.inherited) {
    json->Put(c_type, "inherited");
  } else {
    WriteDomain(*info.domain, json);
  }
}

// As the rows tell it.
Variant ValueOfProperty(const GraphicFeatureLayer& layer, std::string_view name, const Variant& value) {
  const PropertyInfo* info = FindPropertyInfo(layer, name);
  // A name that the layer does not know has no type to convert to, so its value goes out
  // unchanged.
  return info ? ValueForJSON(value, info->type) : value;
}

void WritePrototype(const GraphicFeatureLayer& layer, const DataObject& prototype, IJSONObject* json) {
  // Added before the check, so a prototype without properties still shows an empty "attributes".
  const ComPtr<IJSONObject> attributes = json->AddObject("attributes");
  if (!prototype.properties) return;
  for (const auto& [name, value] : prototype.properties->Items())
    attributes->Put(name, ValueOfProperty(layer, name, value));
}

void WriteTemplateList(const GraphicFeatureLayer& layer, const TemplateInfos& infos, IJSONArray* templates) {
  for (const TemplateInfo& info : infos) {
    // Checked before the entry is added. One such template fails the whole list.
    if (!info.prototype) Fail(E_INVALIDARG, "The template " + info.name + " has no prototype.");
    const ComPtr<IJSONObject> json = templates->AddObject();
    json->Put(c_name, info.name);
    json->Put(c_description, info.description);
    WritePrototype(layer, *info.prototype, json->AddObject("prototype"));
    json->Put("drawingTool", DrawingToolToString(info.defaultTool));
    if (info.thumbnail) json->Put("thumbnail", info.thumbnail);
  }
}

}  // namespace

bool IsForClients(const Described& described) {
  return !described.options.forReplica && RequestScope::Current() && !CurrentDeployment().publishing;
}

void WriteLayerFields(const Described& described, IJSONArray* fields) {
  const LayerFields& own = described.layer.fields;
  const bool withMeasures = IsForClients(described);
  for (const PropertyInfo& info : own.propertyInfos) {
    const bool isMeasure = EqualNoCase(info.name, own.lengthFieldName) || EqualNoCase(info.name, own.areaFieldName);
    // Length and area fields are listed for clients but left out for replicas and publishing.
    if (isMeasure && !withMeasures) continue;
    const ComPtr<IJSONObject> json = fields->AddObject();
    WriteFieldJSON(json, info, described.options.domainNamesOnly);
    const bool isId = EqualNoCase(info.name, own.oidPropName) || EqualNoCase(info.name, own.globalIdPropName);
    // Id fields are not flagged even where their info says required.
    if (info.required && !isId) json->Put("required", true);
  }
}

void WriteGeometryField(const Described& described, IJSONObject* json) {
  // The shape column is looked up in the table and not among the layer's properties; a layer whose
  // table lacks it cannot be described this way.
  const int position = described.table->fields.Find(described.layer.geometry.geometryFieldName);
  if (position < 0) Fail(E_POINTER);
  Field field = described.table->fields[position];
  // Editable needs both the table's and the layer's consent. The change is made on a local field,
  // so the table's info keeps its own value.
  field.editable = field.editable && described.layer.settings.allowGeometryUpdates;
  WriteFieldJSON(json, field, described.options.domainNamesOnly);
}

void WriteAttachmentProperties(const Described& described, IJSONArray* properties) {
  const TableInfoPtr table = described.layer.attachments.table->Info();
  // Every property gets an entry, even when disabled. Without a keywords column, "fieldName" is
  // the usual "keywords" and "isEnabled" is false; with an exif column but the setting off, the
  // real column name stands beside false.
  for (const AttachmentProperty& property : kAttachmentProperties) {
    const int position = RoleOf(table->fields, property.role);
    const ComPtr<IJSONObject> json = properties->AddObject();
    json->Put(c_name, property.name);
    json->Put("fieldName", position < 0 ? property.usualColumn : std::string_view(table->fields[position].name));
    json->Put("isEnabled", IsEnabled(described, table->fields, property.role));
  }
}

void WriteAttachmentFields(const Described& described, IJSONArray* fields) {
  const TableInfoPtr table = described.layer.attachments.table->Info();
  for (const AttachmentProperty& property : kAttachmentProperties) {
    // Unlike the list of properties, this one leaves disabled entries out.
    if (!IsEnabled(described, table->fields, property.role)) continue;
    Field field = table->fields[RoleOf(table->fields, property.role)];
    field.modelName.clear();
    // With the domain gone, the flag for domain names below has nothing to act on.
    field.domain.reset();
    WriteFieldJSON(fields->AddObject(), field, false);
  }
}

void WriteTypes(const Described& described, IJSONArray* types) {
  const String& idName = described.layer.types.typeIdPropName;
  if (idName.empty()) return;
  for (const DataObjectType& type : described.layer.types.types) {
    const ComPtr<IJSONObject> json = types->AddObject();
    // The id is converted as a value of the type field, so that clients can match it with what the
    // rows hold.
    json->Put(c_id, ValueOfProperty(described.layer, idName, type.typeId));
    json->Put(c_name, type.name);
    const ComPtr<IJSONObject> domains = json->AddObject("domains");
    for (const auto& [field, info] : type.domains) {
      WriteTypeDomain(info, described.options.domainNamesOnly, domains->AddObject(field));
    }
    const ComPtr<IJSONArray> templates = MakeJSONArray();
    WriteTemplateList(described.layer, type.templates, templates);
    json->Put("templates", templates);
  }
}

void WriteTemplates(const Described& described, IJSONArray* templates) {
  const LayerTypes& types = described.layer.types;
  // The counterpart of the early return in WriteTypes: for one layer, at most one of the two
  // functions writes templates.
  if (types.typeIdPropName.empty()) WriteTemplateList(described.layer, types.templates, templates);
}

void WriteSubtypes(const Described& described, IJSONArray* subtypes) {
  const TableInfo& table = *described.table;
  // Positions in the table's fields, gathered once because they are the same for every subtype.
  // The object id is left out.
  std::vector<int> published;
  for (int i = 0; i < table.fields.Count(); ++i) {
    const Field& field = table.fields[i];
    if (field.type != FieldType::OID && FindPropertyInfo(described.layer, field.name)) published.push_back(i);
  }
  for (const Subtype& subtype : table.subtypes)
    WriteSubtype(table, subtype.code, published, described.options.domainNamesOnly, subtypes->AddObject());
}

void WriteLayerRelationships(const Described& described, IJSONArray* relationships) {
  for (const RelateInfo& relation : described.layer.relations) {
    const RelationshipEntry* entry = described.service.relationships.Find(relation.id);
    // Clients do not see the relationship from a 3D object layer to its assets, while replicas and
    // publishing do. A relation without an entry in the service is never skipped here.
    if (entry && IsForClients(described) && Is3DObjectClass(described.layer.source.table) && LeadsToAssets(*entry))
      continue;
    const ComPtr<IJSONObject> json = relationships->AddObject();
    json->Put(c_id, relation.id);
    json->Put(c_name, relation.name);
    json->Put("relatedTableId", relation.relatedId);
    json->Put("cardinality", TextOf(relationshipCardinalities, static_cast<int32_t>(relation.cardinality)));
    json->Put("role", TextOf(relationshipRoles, static_cast<int32_t>(relation.role)));
    json->Put("keyField", relation.keyField);
    json->Put("composite", relation.composite);
    // The null id covers both a missing entry and a relationship without a catalog id.
    const Guid catalogId = entry ? entry->relationship->CatalogId() : kNullGuid;
    if (catalogId != kNullGuid && IsForClients(described)) json->Put("catalogID", GuidText(catalogId));
    // Below 0 there is no relationship table, and the two members that describe it are omitted.
    // Members for all relations must therefore be put before this line.
    if (relation.tableId < 0) continue;
    json->Put("relationshipTableId", relation.tableId);
    json->Put("keyFieldInRelationshipTable", relation.keyFieldInTable);
  }
}

Variant TimeReferenceJSON(ITimeReference* reference) {
  if (!reference) return Variant::Null();
  String zone, iana;
  bool respectsDaylightSaving = false;
  // A name or flag that cannot be read does not fail the description; its member is written all
  // the same.
  Ignore(reference->GetZoneName(&zone));
  Ignore(reference->GetIanaName(&iana));
  Ignore(reference->GetRespectsDaylightSavingTime(&respectsDaylightSaving));
  const ComPtr<IJSONObject> json = MakeJSONObject();
  json->Put("timeZone", zone);
  json->Put("timeZoneIANA", iana);
  json->Put("respectsDaylightSaving", respectsDaylightSaving);
  return json;
}

}  // namespace orvane
