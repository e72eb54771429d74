#include "map/map_layer.h"

#include <algorithm>

#include "com/error_info.h"
#include "geodatabase/templates.h"
#include "map/controller_types.h"
#include "map/layer_entries.h"

namespace kelvo {
namespace {

constexpr int16_t kStreamVersion = 1;

// One for each role that the table has in the relationship.
HRESULT AddRelateInfos(ITable* table, IRelationshipClass* link, LayerOwner* map, RelateInfos* infos) {
  const RelationshipInfo& keys = link->Relationship();
  const bool hasTable = query<ITable>(link) != nullptr;
  for (const Role role : {Role::Origin, Role::Destination}) {
    const bool isOrigin = role == Role::Origin;
    if ((isOrigin ? keys.origin : keys.destination) != table->Id()) continue;
    ComPtr<ITable> other;
    RETURN_IF_FAILED(isOrigin ? link->GetDestinationClass(other.Out()) : link->GetOriginClass(other.Out()));
    const String& label = isOrigin ? keys.forwardLabel : keys.backwardLabel;
    RelateInfo info{.id = link->Id(),
                    .name = label.empty() ? link->Name() : label,
                    .className = link->Name(),
                    .relatedId = map ? map->IdOfLayerShowing(other) : -1,
                    .role = role,
                    .cardinality = keys.cardinality,
                    .composite = keys.composite,
                    .keyField = isOrigin   ? keys.originKey
                                : hasTable ? keys.destinationKey
                                           : keys.originForeignKey};
    if (hasTable) {
      info.tableId = map ? map->IdOfLayerShowing(link) : -1;
      info.keyFieldInTable = isOrigin ? keys.originForeignKey : keys.destinationForeignKey;
    }
    infos->push_back(MakeObject(std::move(info)));
  }
  return S_OK;
}

HRESULT RefuseLayerOfMap() { return Refuse(E_ACCESSDENIED, "A layer of a map cannot be changed; change a copy."); }

}  // namespace

bool MapLayer::Answers(const Guid& iid) {
  const DatasetType controller = ControllerShownBy(Info().type);
  const bool isController = controller != DatasetType::AnyDataset;
  if (std::ranges::count(IControllerLayer::kIids, iid) > 0) {
    return isController &&
           (iid == IidOf<IControllerLayer>() || std::ranges::count(ControllerLayerIds(controller), iid));
  }
  const bool hasNothingToDraw =
      Info().isTable || isController || (m_definition.source.empty() && !m_definition.entry.empty());
  return !hasNothingToDraw || std::ranges::count(IFeatureLayer::kIids, iid) == 0;
}

HRESULT MapLayer::OpenSource() {
  if (m_table) return S_OK;
  if (m_definition.source.empty() || Answers(IidOf<IControllerLayer>())) return S_FALSE;
  return Guarded([&] {
    ComPtr<IWorkspace> workspace;
    ComPtr<ITable> table;
    RETURN_IF_FAILED(m_databases->Open(m_definition.database, workspace.Out()));
    RETURN_IF_FAILED(workspace->OpenTable(m_definition.source, table.Out()));
    if (IsTemplateTable(table))
      return Refuse(E_DATASET_TYPE, "The tables of shared templates hold what is private, and cannot be published.");
    if (Info().id <= kHighestLayerId && SystemServiceId(MembershipOf(table).role) != 0) {
      return Refuse(E_DATASET_TYPE, Format("'%s' comes with the layer of its network.", table->Name()));
    }
    m_table = table;
    return S_OK;
  });
}

HRESULT MapLayer::GetDataset(IControllerDataset** dataset) noexcept {
  RETURN_IF_FAILED(m_controller.CopyTo(dataset));
  if (m_controller) return S_OK;
  return Guarded([&] {
    ComPtr<IWorkspace> workspace;
    ComPtr<IDataset> opened;
    RETURN_IF_FAILED(m_databases->Open(m_definition.database, workspace.Out()));
    RETURN_IF_FAILED(workspace->OpenDataset(ControllerShownBy(Info().type), m_definition.source, opened.Out()));
    m_controller = query<IControllerDataset>(opened);
    return m_controller ? m_controller.CopyTo(dataset) : E_DATASET_TYPE;
  });
}

HRESULT MapLayer::GetTable(ITable** table) noexcept {
  const HRESULT opened = OpenSource();
  RETURN_IF_FAILED(m_table.CopyTo(table));
  return opened;
}

HRESULT MapLayer::GetFields(const MapFields** fields) noexcept {
  if (!fields) return E_POINTER;
  *fields = nullptr;
  if (const HRESULT opened = OpenSource(); opened != S_OK) return opened;
  return Guarded([&] {
    if (TableInfoPtr info = m_table->Info(); info != m_fieldsSource) {
      // A misspelt name would leave the field that it was meant to hide in sight.
      for (const MapField& field : m_definition.fields) {
        if (info->fields.Find(field.name) >= 0) continue;
        return Refuse(E_NO_SUCH_FIELD,
                      Format("Layer %s names the field %s, which its table lacks.", Info().name, field.name));
      }
      m_fields = MapFields(info->fields, m_definition.fields);
      m_fieldsSource = std::move(info);
    }
    *fields = &m_fields;
    return S_OK;
  });
}

HRESULT MapLayer::GetSourceName(String* name) noexcept {
  if (!name) return E_POINTER;
  return Guarded([&] {
    *name = m_table ? m_table->Name() : m_definition.source;
    return name->empty() ? S_FALSE : S_OK;
  });
}

HRESULT MapLayer::GetExtent(Envelope* extent) noexcept {
  if (Info().isTable) return S_FALSE;
  if (Answers(IidOf<IControllerLayer>())) {
    ComPtr<IControllerDataset> dataset;
    RETURN_IF_FAILED(GetDataset(dataset.Out()));
    return dataset->GetExtent(extent);
  }
  const HRESULT opened = OpenSource();
  return opened == S_OK ? m_table->GetExtent(extent) : opened;
}

HRESULT MapLayer::GetRelateInfos(IRelateInfos** infos) noexcept {
  if (!infos) return E_POINTER;
  *infos = nullptr;
  if (const HRESULT opened = OpenSource(); opened != S_OK) return opened;
  if (m_table->Info()->relationships.empty()) return S_FALSE;
  return Guarded([&] {
    ComPtr<IWorkspace> workspace;
    std::vector<ComPtr<IDataset>> datasets;
    RETURN_IF_FAILED(m_table->GetWorkspace(workspace.Out()));
    RETURN_IF_FAILED(ListAllDatasets(workspace, &datasets));
    RelateInfos found;
    for (const ComPtr<IDataset>& dataset : datasets) {
      const auto link = query<IRelationshipClass>(dataset);
      if (link && !link->Relationship().attachment) RETURN_IF_FAILED(AddRelateInfos(m_table, link, m_owner, &found));
    }
    return found.empty() ? S_FALSE : MakeObject(std::move(found)).CopyTo(infos);
  });
}

HRESULT MapLayer::GetTemplates(std::vector<EditTemplate>* templates) noexcept {
  if (!templates) return E_POINTER;
  return Guarded([&] {
    *templates = m_definition.templates;
    for (EditTemplate& copy : *templates) {
      ComPtr<IUnknown> values;
      RETURN_IF_FAILED(CloneOrShare(copy.values, values.Out()));
      copy.values = query<IPropertySet>(values);
    }
    return S_OK;
  });
}

HRESULT MapLayer::GetFeatureClass(IFeatureClass** featureClass) noexcept {
  if (!featureClass) return E_POINTER;
  *featureClass = nullptr;
  RETURN_IF_FAILED(OpenSource());
  const auto features = query<IFeatureClass>(m_table);
  return features ? features.CopyTo(featureClass) : Refuse(E_DATASET_TYPE, "The data of the layer has no shapes.");
}

HRESULT MapLayer::GetDrawing(ILayerDrawing** drawing) noexcept {
  return Guarded([&] { return MakeObject(m_definition.renderer).CopyTo(drawing); });
}

HRESULT MapLayer::ChangeEntry(std::string_view key, const Variant& value) {
  ComPtr<IJSONObject> entry;
  RETURN_IF_FAILED(ParseJSON(m_definition.entry, entry.Out()));
  RETURN_IF_FAILED(entry->Add(key, value));
  return entry->ToText(&m_definition.entry);
}

HRESULT MapLayer::PutDataSource(ITable* table) noexcept {
  if (m_owner) return RefuseLayerOfMap();
  if (!table) return E_POINTER;
  if (Info().isTable == (query<IFeatureClass>(table) != nullptr)) return E_INVALIDARG;
  return Guarded([&] {
    ComPtr<IWorkspace> workspace;
    RETURN_IF_FAILED(table->GetWorkspace(workspace.Out()));
    RETURN_IF_FAILED(workspace->GetPath(&m_definition.database));
    m_definition.source = table->Name();
    m_table = table;
    // A copy of the data need not have all fields.
    const TableInfoPtr info = table->Info();
    std::erase_if(m_definition.fields, [&](const MapField& field) { return info->fields.Find(field.name) < 0; });
    RETURN_IF_FAILED(ChangeEntry("fields", FieldEntries(m_definition.fields)));
    RETURN_IF_FAILED(ChangeEntry("database", m_definition.database));
    return ChangeEntry("source", m_definition.source);
  });
}

HRESULT MapLayer::PutTemplates(std::vector<EditTemplate> templates) noexcept {
  if (m_owner) return RefuseLayerOfMap();
  return Guarded([&] {
    m_definition.templates = std::move(templates);
    return ChangeEntry("templates", TemplateEntries(m_definition.templates));
  });
}

HRESULT MapLayer::Clone(IClone** copy) noexcept {
  return Guarded([&] {
    const auto layer = Make<MapLayer>();
    RETURN_IF_FAILED(layer->Assign(this));
    return layer.CopyTo(copy);
  });
}

HRESULT MapLayer::Assign(IClone* source) noexcept {
  if (m_owner) return RefuseLayerOfMap();
  const auto* other = dynamic_cast<MapLayer*>(source);
  if (!other) return E_FAIL;
  return Guarded([&] {
    m_definition = other->m_definition;
    m_databases = other->m_databases;
    m_ownership = other->Ownership();
    m_table = other->m_table;
    m_controller = other->m_controller;
    m_fieldsSource = nullptr;
    return S_OK;
  });
}

HRESULT MapLayer::IsEqual(IClone* other, bool* equal) noexcept {
  if (!equal) return E_POINTER;
  const auto* layer = dynamic_cast<MapLayer*>(other);
  *equal = layer && layer->m_definition.entry == m_definition.entry && layer->Info().isTable == Info().isTable;
  return S_OK;
}

HRESULT MapLayer::GetClassID(Guid* classId) noexcept {
  if (!classId) return E_POINTER;
  *classId = kClass;
  return S_OK;
}

HRESULT MapLayer::Save(IStream* stream, bool) noexcept {
  RETURN_IF_FAILED(WriteValue(stream, kStreamVersion));
  RETURN_IF_FAILED(WriteValue(stream, Info().isTable));
  return WriteValue(stream, m_definition.entry);
}

HRESULT MapLayer::Load(IStream* stream) noexcept {
  if (m_owner) return RefuseLayerOfMap();
  return Guarded([&] {
    int16_t version = 0;
    EntryPlace place{.highestId = INT32_MAX};
    String text;
    ComPtr<IJSONObject> json;
    RETURN_IF_FAILED(ReadValue(stream, &version));
    if (version != kStreamVersion) return E_FAIL;
    RETURN_IF_FAILED(ReadValue(stream, &place.isTable));
    RETURN_IF_FAILED(ReadValue(stream, &text));
    RETURN_IF_FAILED(ParseJSON(text, json.Out()));

    EntryReader entry(json, "layer");
    std::vector<LayerDefinition> layers;
    ReadLayerEntry(entry, place, &layers);
    m_definition = std::move(layers.front());
    m_table = nullptr;
    m_controller = nullptr;
    m_fieldsSource = nullptr;
    return S_OK;
  });
}

}  // namespace kelvo
