#include <algorithm>

#include "geodatabase/controllers.h"
#include "geodatabase/json_requests.h"
#include "geodatabase/schema/schema.h"
#include "geometry/encoding.h"
#include "json/document.h"
#include "json/vocabulary.h"

namespace kelvo::schema {
namespace {

using Members = std::initializer_list<std::pair<std::string_view, Variant>>;

HRESULT AddMembers(IJSONObject* object, Members members) {
  for (const auto& [key, value] : members) RETURN_IF_FAILED(object->Add(key, value));
  return S_OK;
}

template <class Code>
Variant CodeName(CodeTable table, Code code) {
  return TextOf(table, static_cast<int32_t>(code));
}

class Describer {
 public:
  Describer(const Catalogue& catalogue, const DescribeOptions& options) : m_catalogue(catalogue), m_options(options) {}

  HRESULT Write(const DatasetEntry& entry, IJSONObject* out) {
    RETURN_IF_FAILED(AddMembers(out, {{"name", entry.name}, {"datasetType", CodeName(datasetTypes, entry.type)}}));
    if (entry.guid != kNullGuid) RETURN_IF_FAILED(out->Add("catalogId", GuidText(entry.guid)));
    if (const auto layer = LayerOf(entry)) RETURN_IF_FAILED(out->Add(c_layerId, *layer));
    if (entry.reference) {
      String reference;
      AppendReference(entry.reference, true, &reference);
      RETURN_IF_FAILED(out->AddRaw(gSpatialReference, reference));
    }
    if (!entry.definition.empty()) RETURN_IF_FAILED(out->AddRaw("definition", entry.definition));
    if (entry.table) RETURN_IF_FAILED(WriteClass(*entry.table, out));
    if (entry.relationship) return WriteRelationship(*entry.relationship, out);
    return entry.table ? S_OK : WriteMembers(entry, out);
  }

 private:
  std::optional<int32_t> LayerOf(const DatasetEntry& entry) const {
    if (const auto found = m_options.layerOfDataset.find(entry.id); found != m_options.layerOfDataset.end()) {
      return found->second;
    }
    for (const auto& [name, layer] : m_options.layerOfClass) {
      if (m_catalogue.Find(name).get() == &entry) return layer;
    }
    return std::nullopt;
  }

  bool IsShown(int field) const { return std::find(m_shown.begin(), m_shown.end(), field) != m_shown.end(); }

  HRESULT WriteClass(const TableInfo& info, IJSONObject* out) {
    for (int field = 0; field < info.fields.Count(); ++field) {
      const auto names = [&](const String& name) { return info.fields.Find(name) == field; };
      if (m_options.fields.empty() || std::any_of(m_options.fields.begin(), m_options.fields.end(), names)) {
        m_shown.push_back(field);
      }
    }
    RETURN_IF_FAILED(AddMembers(out, {{"aliasName", info.alias},
                                      {"modelName", info.modelName},
                                      {"hasAttachments", info.attachments >= 0},
                                      {"editorTrackingEnabled", info.tracking.enabled}}));
    if (info.shape >= 0) {
      const Field& shape = info.fields[info.shape];
      RETURN_IF_FAILED(AddMembers(out, {{"featureType", CodeName(featureTypes, info.featureType)},
                                        {"geometryType", TypeText(shape.geometryType)},
                                        {"hasZ", shape.hasZ},
                                        {"hasM", shape.hasM}}));
    }
    RETURN_IF_FAILED(WriteFieldRoles(info, out));
    RETURN_IF_FAILED(WriteFields(info, out));
    RETURN_IF_FAILED(WriteIndexes(info, out));
    RETURN_IF_FAILED(WriteSubtypes(info, out));
    return WriteRelationshipsOf(info, out);
  }

  HRESULT WriteFieldRoles(const TableInfo& info, IJSONObject* out) const {
    const std::pair<std::string_view, int> roles[] = {
        {"objectIdField", info.objectId},
        {"globalIdField", info.globalId},
        {"shapeField", info.shape},
        {"lengthField", info.length},
        {"areaField", info.area},
        {"subtypeField", info.subtypeField},
        {"creatorField", info.fields.Find(info.tracking.creator)},
        {"creationDateField", info.fields.Find(info.tracking.created)},
        {"editorField", info.fields.Find(info.tracking.editor)},
        {"editDateField", info.fields.Find(info.tracking.edited)},
    };
    for (const auto& [key, field] : roles) {
      if (IsShown(field)) RETURN_IF_FAILED(out->Add(key, info.fields[field].name));
    }
    return S_OK;
  }

  HRESULT WriteFields(const TableInfo& info, IJSONObject* out) const {
    ComPtr<IJSONArray> fields;
    RETURN_IF_FAILED(out->AddArray("fields", fields.Out()));
    for (int position : m_shown) {
      const Field& field = info.fields[position];
      ComPtr<IJSONObject> json, domain;
      RETURN_IF_FAILED(fields->AddObject(json.Out()));
      RETURN_IF_FAILED(AddMembers(json, {{"name", field.name},
                                         {"type", CodeName(fieldTypes, field.type)},
                                         {"alias", field.alias},
                                         {"modelName", field.modelName},
                                         {"length", field.length},
                                         {"nullable", field.nullable},
                                         {"editable", field.editable},
                                         {"required", field.required},
                                         {"defaultValue", ValueForJSON(field.defaultValue, field.type)}}));
      if (!field.domain) continue;
      RETURN_IF_FAILED(json->AddObject("domain", domain.Out()));
      RETURN_IF_FAILED(WriteDomain(*field.domain, domain));
    }
    return S_OK;
  }

  HRESULT WriteIndexes(const TableInfo& info, IJSONObject* out) const {
    ComPtr<IJSONArray> indexes;
    RETURN_IF_FAILED(out->AddArray("indexes", indexes.Out()));
    for (const Index& index : info.indexes) {
      if (!std::all_of(index.fields.begin(), index.fields.end(), [&](int field) { return IsShown(field); })) continue;
      ComPtr<IJSONObject> json;
      ComPtr<IJSONArray> fields;
      RETURN_IF_FAILED(indexes->AddObject(json.Out()));
      RETURN_IF_FAILED(
          AddMembers(json, {{"name", index.name}, {"isUnique", index.unique}, {"isAscending", index.ascending}}));
      RETURN_IF_FAILED(json->AddArray("fields", fields.Out()));
      for (int field : index.fields) RETURN_IF_FAILED(fields->Add(info.fields[field].name));
    }
    return S_OK;
  }

  HRESULT WriteSubtypes(const TableInfo& info, IJSONObject* out) const {
    if (!IsShown(info.subtypeField)) return S_OK;
    ComPtr<IJSONArray> subtypes;
    RETURN_IF_FAILED(out->Add("defaultSubtypeCode", info.defaultSubtype));
    RETURN_IF_FAILED(out->AddArray("subtypes", subtypes.Out()));
    for (const Subtype& subtype : info.subtypes) {
      ComPtr<IJSONObject> json;
      RETURN_IF_FAILED(subtypes->AddObject(json.Out()));
      RETURN_IF_FAILED(WriteSubtype(info, subtype.code, m_shown, false, json));
    }
    return S_OK;
  }

  // Only those whose two sides are layers: the others would give away classes that are not published.
  HRESULT WriteRelationshipsOf(const TableInfo& info, IJSONObject* out) const {
    ComPtr<IJSONArray> list;
    RETURN_IF_FAILED(out->AddArray("relationships", list.Out()));
    for (int32_t id : info.relationships) {
      const DatasetEntryPtr entry = m_catalogue.Find(id);
      const RelationshipInfo& relationship = *entry->relationship;
      if (!LayerOf(*m_catalogue.Find(relationship.origin)) || !LayerOf(*m_catalogue.Find(relationship.destination))) {
        continue;
      }
      ComPtr<IJSONObject> json;
      RETURN_IF_FAILED(list->AddObject(json.Out()));
      RETURN_IF_FAILED(json->Add(c_name, entry->name));
      RETURN_IF_FAILED(WriteRelationship(relationship, json));
    }
    return S_OK;
  }

  HRESULT WriteRelationship(const RelationshipInfo& info, IJSONObject* out) const {
    for (const auto& [key, side] :
         {std::pair{"originLayerId", info.origin}, {"destinationLayerId", info.destination}}) {
      if (const auto layer = LayerOf(*m_catalogue.Find(side))) RETURN_IF_FAILED(out->Add(key, *layer));
    }
    return AddMembers(out, {{"cardinality", CodeName(relationshipCardinalities, info.cardinality)},
                            {"composite", info.composite},
                            {"originKey", info.originKey},
                            {"originForeignKey", info.originForeignKey},
                            {"destinationKey", info.destinationKey},
                            {"destinationForeignKey", info.destinationForeignKey},
                            {"forwardLabel", info.forwardLabel},
                            {"backwardLabel", info.backwardLabel}});
  }

  // The layers in a feature dataset, or under a controller.
  HRESULT WriteMembers(const DatasetEntry& entry, IJSONObject* out) const {
    ComPtr<IJSONArray> members;
    RETURN_IF_FAILED(out->AddArray("members", members.Out()));
    for (const DatasetEntryPtr& member : m_catalogue.datasets) {
      const bool belongs =
          member->parent == entry.id || std::count(member->controllers.begin(), member->controllers.end(), entry.id);
      const auto layer = belongs ? LayerOf(*member) : std::nullopt;
      if (!layer) continue;
      ComPtr<IJSONObject> json;
      RETURN_IF_FAILED(members->AddObject(json.Out()));
      RETURN_IF_FAILED(AddMembers(json, {{"name", member->name}, {"layerId", *layer}}));
      const ControllerClass* role = entry.control ? entry.control->FindClass(member->id) : nullptr;
      if (role && role->sourceId > 0) RETURN_IF_FAILED(WriteSource(*entry.control, *role, json));
    }
    return entry.control && !entry.control->rules.empty() ? WriteTopologyRules(*entry.control, out) : S_OK;
  }

  // What a client needs to name the ends of an association.
  static HRESULT WriteSource(const Control& control, const ControllerClass& source, IJSONObject* out) {
    ComPtr<IJSONArray> terminals;
    RETURN_IF_FAILED(AddMembers(
        out, {{"sourceId", source.sourceId}, {"usageType", source.usageType}, {"sourceType", source.sourceType}}));
    RETURN_IF_FAILED(out->AddArray("terminals", terminals.Out()));
    for (const NetworkTerminal& terminal : control.terminals) {
      if (terminal.sourceId != source.sourceId) continue;
      ComPtr<IJSONObject> json;
      RETURN_IF_FAILED(terminals->AddObject(json.Out()));
      RETURN_IF_FAILED(AddMembers(json, {{"id", terminal.id}, {"name", terminal.name}}));
    }
    return S_OK;
  }

  HRESULT WriteTopologyRules(const Control& control, IJSONObject* out) const {
    ComPtr<IJSONArray> rules;
    RETURN_IF_FAILED(out->AddArray("topologyRules", rules.Out()));
    for (const TopologyRule& rule : control.rules) {
      ComPtr<IJSONObject> json;
      RETURN_IF_FAILED(rules->AddObject(json.Out()));
      RETURN_IF_FAILED(AddMembers(json, {{"id", rule.id}, {"kind", static_cast<int32_t>(rule.kind)}}));
      for (const auto& [side, classId, subtype] : {std::tuple("origin", rule.classId, rule.subtype),
                                                   std::tuple("destination", rule.otherClassId, rule.otherSubtype)}) {
        const auto layer = classId > 0 ? LayerOf(*m_catalogue.Find(classId)) : std::nullopt;
        if (layer) json->Put(String(side) + "LayerId", *layer);
        if (subtype != TopologyRule::kAllSubtypes) json->Put(String(side) + "Subtype", subtype);
      }
    }
    return S_OK;
  }

  const Catalogue& m_catalogue;
  const DescribeOptions& m_options;
  std::vector<int> m_shown;
};

}  // namespace

HRESULT Describe(const Catalogue& catalogue, const DatasetEntry& entry, const DescribeOptions& options,
                 IJSONObject* out) {
  if (!out) return E_POINTER;
  const DatasetEntryPtr current = catalogue.Find(entry.id);
  return current ? Describer(catalogue, options).Write(*current, out) : E_NOT_FOUND;
}

}  // namespace kelvo::schema
