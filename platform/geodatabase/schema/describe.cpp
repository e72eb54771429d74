/*
 * Writes the JSON description of one dataset: its names and reference, then the fields, indexes,
 * subtypes and relationships of a class, the ends and keys of a relationship, or the members of a
 * feature dataset or controller. The positions of the fields to show are settled first, and the
 * parts that name fields go by them. Whatever stands for another dataset is given by its layer
 * number, and left out if it has none.
 */
#include <algorithm>

#include "geodatabase/controllers.h"
#include "geodatabase/dates.h"
#include "geodatabase/json_requests.h"
#include "geodatabase/store/store.h"
#include "geometry/encoding.h"
#include "json/document.h"
#include "json/vocabulary.h"

namespace kelvo {

namespace {

using Members = std::initializer_list<std::pair<std::string_view, Variant>>;

void AddMembers(IJSONObject* object, Members members) {
  for (const auto& [key, value] : members) object->Put(key, value);
}

template <class Code>
Variant CodeName(CodeTable table, Code code) {
  // The code is looked up by its number, so one template serves each enumeration.
  return TextOf(table, static_cast<int32_t>(code));
}

// Made for a single call of Write, since the list of shown fields is only ever added to.
class Describer {
 public:
  Describer(const Catalogue& catalogue, const DescribeOptions& options) : m_catalogue(catalogue), m_options(options) {}

  void Write(const DatasetEntry& entry, IJSONObject* out) {
    AddMembers(out, {{"name", entry.name}, {"datasetType", CodeName(datasetTypes, entry.type)}});
    // A table that is not in the catalogue has no guid, and the key is left out.
    if (entry.guid != kNullGuid) out->Put("catalogId", GuidText(entry.guid));
    if (const auto layer = LayerOf(entry)) out->Put(c_layerId, *layer);
    if (entry.reference) {
      String reference;
      AppendReference(entry.reference, true, &reference);
      // The reference is JSON text already, and Put would store it as a quoted string.
      out->AddRaw(c_spatialReference, reference);
    }
    if (!entry.definition.empty()) out->AddRaw("definition", entry.definition);
    // The converted info is a temporary that lives until this statement ends, so nothing in
    // WriteClass may keep a reference to it.
    if (entry.table) WriteClass(*InUtc(entry.table, m_options.dates), out);
    // A relationship with a table of its own gets both parts, the class above and the relationship
    // here.
    if (entry.relationship) return WriteRelationship(*entry.relationship, out);
    if (!entry.table) WriteMembers(entry, out);
  }

 private:
  std::optional<int32_t> LayerOf(const DatasetEntry& entry) const {
    // A layer given by dataset id wins over one given by name.
    if (const auto found = m_options.layerOfDataset.find(entry.id); found != m_options.layerOfDataset.end()) {
      return found->second;
    }
    for (const auto& [name, layer] : m_options.layerOfClass) {
      // Entries are compared by address, so `entry` must come from this same catalogue. Find turns
      // the published name into its entry.
      if (m_catalogue.Find(name).get() == &entry) return layer;
    }
    return std::nullopt;
  }

  // A position of -1, for a field the class lacks, is never in the list, so callers may ask
  // without checking first.
  bool IsShown(int field) const { return std::find(m_shown.begin(), m_shown.end(), field) != m_shown.end(); }

  void WriteClass(const TableInfo& info, IJSONObject* out) {
    for (int field = 0; field < info.fields.Count(); ++field) {
      // Goes through Find, so a requested name matches as it would anywhere else, and an unknown
      // one, which gives a negative position, matches nothing.
      const auto names = [&](const String& name) { return info.fields.Find(name) == field; };
      // No requested fields means all of them. If those at 3 and 1 are requested, the list becomes
      // 1, 3: the order of the class, not of the request.
      if (m_options.fields.empty() || std::any_of(m_options.fields.begin(), m_options.fields.end(), names)) {
        m_shown.push_back(field);
      }
    }
    AddMembers(out, {{"aliasName", info.alias},
                     {"modelName", info.modelName},
                     {"hasAttachments", info.attachments >= 0},
                     {"editorTrackingEnabled", info.tracking.enabled}});
    // The kind of geometry is told even when the shape field itself is not among those shown.
    if (info.shape >= 0) {
      const Field& shape = info.fields[info.shape];
      AddMembers(out, {{"featureType", CodeName(featureTypes, info.featureType)},
                       {"geometryType", TypeText(shape.geometryType)},
                       {"hasZ", shape.hasZ},
                       {"hasM", shape.hasM}});
    }
    WriteFieldRoles(info, out);
    WriteFields(info, out);
    WriteIndexes(info, out);
    WriteSubtypes(info, out);
    WriteRelationshipsOf(info, out);
  }

  void WriteFieldRoles(const TableInfo& info, IJSONObject* out) const {
    // Roles are positions, and those of editor tracking are found by name. A role that is not
    // filled, or whose field is not shown, is dropped below.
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
      if (IsShown(field)) out->Put(key, info.fields[field].name);
    }
  }

  void WriteFields(const TableInfo& info, IJSONObject* out) const {
    const ComPtr<IJSONArray> fields = out->AddArray("fields");
    for (int position : m_shown) {
      const Field& field = info.fields[position];
      const ComPtr<IJSONObject> json = fields->AddObject();
      AddMembers(json, {{"name", field.name},
                        {"type", CodeName(fieldTypes, field.type)},
                        {"alias", field.alias},
                        {"modelName", field.modelName},
                        {"length", field.length},
                        {"nullable", field.nullable},
                        {"editable", field.editable},
                        {"required", field.required},
                        {"defaultValue", ValueForJSON(field.defaultValue, field.type)}});
      if (field.domain) WriteDomain(*field.domain, json->AddObject("domain"));
    }
  }

  void WriteIndexes(const TableInfo& info, IJSONObject* out) const {
    const ComPtr<IJSONArray> indexes = out->AddArray("indexes");
    for (const Index& index : info.indexes) {
      // With fields 1 and 3 shown, an index over 1 and 4 is left out whole, since part of its
      // fields would misstate it and the rest would name a hidden one.
      if (!std::all_of(index.fields.begin(), index.fields.end(), [&](int field) { return IsShown(field); })) continue;
      const ComPtr<IJSONObject> json = indexes->AddObject();
      AddMembers(json, {{"name", index.name}, {"isUnique", index.unique}, {"isAscending", index.ascending}});
      const ComPtr<IJSONArray> fields = json->AddArray("fields");
      for (int field : index.fields) fields->Put(info.fields[field].name);
    }
  }

  void WriteSubtypes(const TableInfo& info, IJSONObject* out) const {
    // Covers both a class without subtypes, where the position is negative, and a subtype field
    // that was not requested.
    if (!IsShown(info.subtypeField)) return;
    out->Put("defaultSubtypeCode", info.defaultSubtype);
    const ComPtr<IJSONArray> subtypes = out->AddArray("subtypes");
    for (const Subtype& subtype : info.subtypes) {
      const ComPtr<IJSONObject> json = subtypes->AddObject();
      WriteSubtype(info, subtype.code, m_shown, false, json);
    }
  }

  // Only those whose two sides are layers: the others would give away classes that are not published.
  void WriteRelationshipsOf(const TableInfo& info, IJSONObject* out) const {
    const ComPtr<IJSONArray> list = out->AddArray("relationships");
    for (int32_t id : info.relationships) {
      const DatasetEntryPtr entry = m_catalogue.Find(id);
      // Each id in the list must lead to an entry with a relationship, as neither is checked here.
      const RelationshipInfo& relationship = *entry->relationship;
      if (!LayerOf(*m_catalogue.Find(relationship.origin)) || !LayerOf(*m_catalogue.Find(relationship.destination))) {
        continue;
      }
      const ComPtr<IJSONObject> json = list->AddObject();
      json->Put(c_name, entry->name);
      WriteRelationship(relationship, json);
    }
  }

  void WriteRelationship(const RelationshipInfo& info, IJSONObject* out) const {
    for (const auto& [key, side] :
         {std::pair{"originLayerId", info.origin}, {"destinationLayerId", info.destination}}) {
      // Matters when a relationship is described by itself: a side that is no layer is left out.
      // In the list of a class both sides were checked before.
      if (const auto layer = LayerOf(*m_catalogue.Find(side))) out->Put(key, *layer);
    }
    AddMembers(out, {{"cardinality", CodeName(relationshipCardinalities, info.cardinality)},
                     {"composite", info.composite},
                     {"originKey", info.originKey},
                     {"originForeignKey", info.originForeignKey},
                     {"destinationKey", info.destinationKey},
                     {"destinationForeignKey", info.destinationForeignKey},
                     {"forwardLabel", info.forwardLabel},
                     {"backwardLabel", info.backwardLabel}});
  }

  // The layers in a feature dataset, or under a controller.
  void WriteMembers(const DatasetEntry& entry, IJSONObject* out) const {
    const ComPtr<IJSONArray> members = out->AddArray("members");
    for (const DatasetEntryPtr& member : m_catalogue.datasets) {
      // A feature dataset is the parent of its members, while a controller is listed in the
      // entries of its classes, so both ways are tried.
      const bool belongs =
          member->parent == entry.id || std::count(member->controllers.begin(), member->controllers.end(), entry.id);
      // A member that is not published is passed over without a trace in the answer.
      const auto layer = belongs ? LayerOf(*member) : std::nullopt;
      if (!layer) continue;
      const ComPtr<IJSONObject> json = members->AddObject();
      AddMembers(json, {{"name", member->name}, {"layerId", *layer}});
      // Only a controller has roles. A class in it without a positive source id gets just its name
      // and layer.
      const ControllerClass* role = entry.control ? entry.control->FindClass(member->id) : nullptr;
      if (role && role->sourceId > 0) WriteSource(*entry.control, *role, json);
    }
    if (entry.control && !entry.control->rules.empty()) WriteTopologyRules(*entry.control, out);
  }

  // What a client needs to name the ends of an association.
  static void WriteSource(const Control& control, const ControllerClass& source, IJSONObject* out) {
    AddMembers(out,
               {{"sourceId", source.sourceId}, {"usageType", source.usageType}, {"sourceType", source.sourceType}});
    const ComPtr<IJSONArray> terminals = out->AddArray("terminals");
    // The control keeps the terminals of all sources in one list, so those of this source are
    // picked out.
    for (const NetworkTerminal& terminal : control.terminals) {
      if (terminal.sourceId == source.sourceId)
        AddMembers(terminals->AddObject(), {{"id", terminal.id}, {"name", terminal.name}});
    }
  }

  void WriteTopologyRules(const Control& control, IJSONObject* out) const {
    const ComPtr<IJSONArray> rules = out->AddArray("topologyRules");
    for (const TopologyRule& rule : control.rules) {
      const ComPtr<IJSONObject> json = rules->AddObject();
      // The kind goes out as its number, unlike the named codes elsewhere in the description.
      AddMembers(json, {{"id", rule.id}, {"kind", static_cast<int32_t>(rule.kind)}});
      // Runs once for each side, with the side's name as prefix: "origin" gives originLayerId and
      // originSubtype.
      for (const auto& [side, classId, subtype] : {std::tuple("origin", rule.classId, rule.subtype),
                                                   std::tuple("destination", rule.otherClassId, rule.otherSubtype)}) {
        // A rule may have no class on one side, with an id that is not positive. It then gets no
        // layer, just like a class that is not published.
        const auto layer = classId > 0 ? LayerOf(*m_catalogue.Find(classId)) : std::nullopt;
        if (layer) json->Put(String(side) + "LayerId", *layer);
        // A missing subtype key means that the rule holds for all subtypes.
        if (subtype != TopologyRule::kAllSubtypes) json->Put(String(side) + "Subtype", subtype);
      }
    }
  }

  // Both references are only borrowed, so the catalogue and the options must outlive the
  // Describer.
  const Catalogue& m_catalogue;
  const DescribeOptions& m_options;
  // Positions in the fields of the class, filled at the start of WriteClass before any other part
  // reads them.
  std::vector<int> m_shown;
};

}  // namespace

void IDataset::Describe(const DescribeOptions& options, IJSONObject* out) {
  // Keeps the snapshot alive until the description is written.
  const CataloguePtr catalogue = GetStore().GetCatalogue();
  const DatasetEntryPtr current = catalogue->Find(Id());
  // The object can outlast its dataset, which may have been deleted since it was opened.
  if (!current) Fail(E_NOT_FOUND);
  Describer(*catalogue, options).Write(*current, out);
}

}  // namespace kelvo
