/*
 * Serves one layer or table of a map from its definition, opening the data at the first question
 * and keeping it. Access rules and time zone come from the map while the layer belongs to one;
 * free copies carry the rules with them and are the ones that may be changed. Changes go both to
 * the definition and to its JSON entry, because saving and comparing use the entry. Whatever
 * replaces the definition or the data source must also drop what was kept of the old data.
 */
#include "map/map_layer.h"

#include <algorithm>

#include "geodatabase/templates.h"
#include "map/analyses.h"
#include "map/controller_types.h"
#include "map/layer_entries.h"
#include "map/map.h"
#include "map/row_access.h"
#include "networks/network.h"

namespace kelvo {
namespace {

constexpr int16_t kStreamVersion = 1;

// One for each role that the table has in the relationship.
void AddRelateInfos(ITable* table, IRelationshipClass* link, IMap* map, RelateInfos* infos) {
  const RelationshipInfo& keys = link->Relationship();
  const bool hasTable = query<ITable>(link) != nullptr;
  for (const Role role : {Role::Origin, Role::Destination}) {
    const bool isOrigin = role == Role::Origin;
    // A table related to itself passes this test in both rounds and gets two entries.
    if ((isOrigin ? keys.origin : keys.destination) != table->Id()) continue;
    const ComPtr<ITable> other = isOrigin ? link->GetDestinationClass() : link->GetOriginClass();
    const String& label = isOrigin ? keys.forwardLabel : keys.backwardLabel;
    // The key field is the one in this table. For a destination that is the origin's foreign key,
    // unless a table between the two holds the pairs; then it is the destination's own key.
    // Without a map the related id is -1.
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
}

// Round what the caller sees of a controller's classes.
Envelope ExtentInMap(const IMap& map, IControllerDataset* controller, ISpatialReference* reference) {
  Envelope visible{.reference = reference};
  for (IMapLayer* layer : map.Layers()) {
    // Controller layers in the map have no table and drop out here, so asking for a layer's extent
    // below does not lead back into this function.
    const ComPtr<ITable> table = layer->TryTable();
    if (!table || controller->RoleOf(table->Id()) == ClassRole::None ||
        !SameObject(table->GetWorkspace(), controller->GetWorkspace())) {
      continue;
    }
    std::optional<Envelope> own = layer->GetVisibleExtent();
    if (!own || own->IsEmpty()) continue;
    // Boxes can be joined only in one reference, so each is projected to that of the result first.
    own->Project(visible.reference);
    visible.Union(*own);
  }
  return visible;
}

}  // namespace

const OwnershipAccess& IMapLayer::Ownership() const { return m_map ? m_map->Ownership() : m_ownership; }

void IMapLayer::LeaveMap() {
  // The rules must be fetched while m_map is still set, since Ownership() reads them from the map.
  m_ownership = Ownership();
  m_map = nullptr;
}

bool IMapLayer::Answers(const Guid& iid) {
  const DatasetType controller = ControllerShownBy(Info().type);
  const bool isController = controller != DatasetType::AnyDataset;
  // The general controller interface is answered for any controller type, the more special ones
  // just for the type that they belong to. Other layers deny them all.
  if (std::ranges::count(IControllerLayer::kIids, iid) > 0) {
    return isController &&
           (iid == IidOf<IControllerLayer>() || std::ranges::count(ControllerLayerIds(controller), iid));
  }
  // A group is known by an entry without a source. A new layer has neither, so it still answers as
  // a feature layer until it is loaded.
  const bool hasNothingToDraw =
      Info().isTable || isController || (m_definition.source.empty() && !m_definition.entry.empty());
  return !hasNothingToDraw || std::ranges::count(IFeatureLayer::kIids, iid) == 0;
}

ComPtr<ITable> IMapLayer::GetTable() {
  // Groups and controller layers get null here rather than an error; callers must expect it.
  if (m_table || m_definition.source.empty() || Answers(IidOf<IControllerLayer>())) return m_table;
  ComPtr<ITable> table = m_databases->Open(m_definition.database)->OpenTable(m_definition.source);
  if (IsTemplateTable(table))
    Fail(E_DATASET_TYPE, "The tables of shared templates hold what is private, and cannot be published.");
  // Ids above kHighestLayerId are those of the system layers themselves, which have to open these
  // very tables.
  if (Info().id <= kHighestLayerId && SystemServiceId(MembershipOf(table).role) != 0)
    Fail(E_DATASET_TYPE, Format("'%s' comes with the layer of its network.", table->Name()));
  // The table is kept only once it has passed both checks, so a refused one is refused again at
  // the next call.
  return m_table = std::move(table);
}

// Only errors that carry an HRESULT become null; other exceptions still reach the caller.
ComPtr<ITable> IMapLayer::TryTable() {
  try {
    return GetTable();
  } catch (const HResultError&) {
    return nullptr;
  }
}

ComPtr<IControllerDataset> IMapLayer::GetDataset() {
  if (m_controller) return m_controller;
  const ComPtr<IWorkspace> workspace = m_databases->Open(m_definition.database);
  // The workspace opens by type and name, but the result must also prove to be a controller before
  // the layer can use it.
  m_controller = query<IControllerDataset>(workspace->OpenDataset(ControllerShownBy(Info().type), m_definition.source));
  if (!m_controller) Fail(E_DATASET_TYPE);
  return m_controller;
}

DateZonePtr IMapLayer::GetDates() {
  const ComPtr<ITable> table = GetTable();
  DateZonePtr zone = DateZone::Named(m_definition.time.timeZone);
  // A zone named in the layer's definition wins; the zone of the service is asked for only when
  // none is named and the layer is in a map.
  if (m_map && m_definition.time.timeZone.empty()) zone = m_map->ZoneOfService();
  if (!zone || !table) return nullptr;
  return DateZone::But(DatesIn(zone, table->Info()->tracking), UtcFieldsOf(MembershipOf(table)));
}

const MapFields* IMapLayer::GetFields() {
  const ComPtr<ITable> table = GetTable();
  if (!table) return nullptr;
  // The fields are made again when the table hands out another info object. The returned address
  // stays the same, but what lies there may then change.
  if (TableInfoPtr info = table->Info(); info != m_fieldsSource) {
    // A misspelt name would leave the field that it was meant to hide in sight.
    for (const MapField& field : m_definition.fields) {
      // MapFields passes over unknown names in silence, so they must be caught before it is built.
      // As m_fieldsSource is set last, a failed check is repeated at the next call.
      if (info->fields.Find(field.name) >= 0) continue;
      Fail(E_NO_SUCH_FIELD, Format("Layer %s names the field %s, which its table lacks.", Info().name, field.name));
    }
    m_fields = MapFields(info->fields, m_definition.fields);
    m_fieldsSource = std::move(info);
  }
  return &m_fields;
}

std::optional<Envelope> IMapLayer::GetVisibleExtent() {
  if (Info().isTable) return std::nullopt;
  if (Answers(IidOf<IControllerLayer>())) {
    const ComPtr<IControllerDataset> controller = GetDataset();
    const Envelope all = controller->GetExtent();
    if (!all.reference) return std::nullopt;
    const OwnershipAccess& rule = Ownership();
    // The box of the whole controller would show where the rows of others lie. A caller shut out
    // from them gets the joined boxes of what the map's layers show him instead.
    const bool isClosed = rule.enabled && !rule.othersMayQuery && !CurrentCaller().isOwner;
    return isClosed && m_map ? ExtentInMap(*m_map, controller, all.reference) : all;
  }
  const auto features = query<IFeatureClass>(GetTable());
  const ComPtr<ISpatialReference> reference = features ? features->GetSpatialReference() : nullptr;
  if (!reference) return std::nullopt;
  try {
    // The rule on other people's rows and the caller's row access both narrow the box. When
    // neither sets a condition, the table's own extent serves and nothing is measured here.
    const String reach = GetMentionAccess(Ownership(), features, CurrentCaller(), Access::Query);
    const Condition where = And(reach, GetRowAccess(this, CurrentCaller(), Access::Query).Where());
    return where.IsEmpty() ? features->GetExtent() : GetExtentOf({.where = where});
  } catch (const HResultError& error) {
    // A definition that cannot be read hides every row, but must not keep clients from the other layers.
    if (error.code != E_INVALID_SQL) throw;
    // The box is empty but has its reference, which tells a layer without visible rows from one
    // without shapes.
    return Envelope{.reference = reference};
  }
}

// Each description of a layer tells the extent, and to measure millions of rows takes seconds.
Envelope IMapLayer::GetExtentOf(const QueryFilter& rows) {
  using Clock = std::chrono::steady_clock;
  constexpr size_t kMostKept = 100;
  constexpr std::chrono::milliseconds kLong(100);
  const ComPtr<ITable> table = GetTable();
  // The same condition can give another box for another geometry type, so both go into the key.
  const String condition = rows.where.Text(), key = Format("%d %s", static_cast<int>(rows.geometryType), condition);
  const Clock::time_point now = Clock::now();
  // The edit time is read before measuring. An edit made meanwhile then makes the kept box look
  // old, not current.
  const Date lastEdit = table->GetLastEdit();
  if (const auto kept = m_extents.find(key); kept != m_extents.end()) {
    const auto& [extent, edited, at, took] = kept->second;
    // Some files do not tell of edits, and what a condition says of today is another thing tomorrow.
    const bool isSame = edited == lastEdit && edited != 0 && ToUpper(condition).find("CURRENT_") == String::npos;
    // A box that took 300 ms is served for up to 3 s even after edits; one that took 80 ms is
    // measured again as soon as it cannot be shown to be the same.
    if (isSame || (took > kLong && now - at < 10 * took)) return extent;
  }
  // When 100 boxes are kept, all of them go at once; that bounds the memory without tracking which
  // were used last.
  if (m_extents.size() >= kMostKept) m_extents.clear();
  QueryFilter zoned = rows;
  zoned.where.SetDates(GetDates());
  // A malformed shape fails those who read it, not everybody who asks where the rows lie.
  Envelope extent = MeasureExtent(table, std::move(zoned), nullptr, "readableExtent");
  // Age counts from the start of the measuring: a box that took 2 s is kept for 20 s from then,
  // about 18 s after it was ready.
  m_extents[key] = {extent, lastEdit, now, Clock::now() - now};
  return extent;
}

ComPtr<IRelateInfos> IMapLayer::GetRelateInfos() {
  const ComPtr<ITable> table = GetTable();
  // The table knows whether it has relationships at all, which spares most callers the walk
  // through every dataset of the workspace.
  if (!table || table->Info()->relationships.empty()) return nullptr;
  RelateInfos found;
  for (const ComPtr<IDataset>& dataset : ListAllDatasets(table->GetWorkspace())) {
    const auto link = query<IRelationshipClass>(dataset);
    if (link && !link->Relationship().attachment) AddRelateInfos(table, link, m_map, &found);
  }
  return found.empty() ? nullptr : MakeObject(std::move(found));
}

std::vector<EditTemplate> IMapLayer::GetTemplates() const {
  std::vector<EditTemplate> templates = m_definition.templates;
  // Copying the list copies just the pointers to the values, so the values are cloned too where
  // they can be; otherwise a caller's change would reach the definition.
  for (EditTemplate& copy : templates) {
    ComPtr<IUnknown> values;
    ThrowIfFailed(CloneOrShare(copy.values, values.Out()));
    copy.values = query<IPropertySet>(values);
  }
  return templates;
}

ComPtr<IFeatureClass> IMapLayer::GetFeatureClass() {
  ComPtr<IFeatureClass> features = query<IFeatureClass>(GetTable());
  if (!features) Fail(E_DATASET_TYPE, "The data of the layer has no shapes.");
  return features;
}

void IMapLayer::RefuseIfOfMap() const {
  if (m_map) Fail(E_ACCESSDENIED, "A layer of a map cannot be changed; change a copy.");
}

// Save and IsEqual look at the entry and not at the parsed members, so a change to a member must
// be repeated here or it is lost in the stream.
void IMapLayer::ChangeEntry(std::string_view key, const Variant& value) {
  const ComPtr<IJSONObject> entry = ParseJSON(m_definition.entry);
  entry->Put(key, value);
  m_definition.entry = entry->ToText();
}

void IMapLayer::PutDataSource(ITable* table) {
  RefuseIfOfMap();
  if (!table) Fail(E_POINTER);
  // Fails when a table is given data with shapes, or a layer data without.
  if (Info().isTable == (query<IFeatureClass>(table) != nullptr)) Fail(E_INVALIDARG);
  m_definition.database = table->GetWorkspace()->GetPath();
  m_definition.source = table->Name();
  // Forget() clears m_table too, so the new table can be set only afterwards.
  Forget();
  m_table = table;
  // A copy of the data need not have all fields.
  const TableInfoPtr info = table->Info();
  // GetFields() would fail on any name that the new table lacks.
  std::erase_if(m_definition.fields, [&](const MapField& field) { return info->fields.Find(field.name) < 0; });
  ChangeEntry("fields", FieldEntries(m_definition.fields));
  ChangeEntry("database", m_definition.database);
  ChangeEntry("source", m_definition.source);
}

void IMapLayer::HideAllBut(const Fields& published) {
  RefuseIfOfMap();
  const auto isHidden = [&](const String& field) { return published.Find(field) < 0; };
  std::erase_if(m_definition.fields, [&](const MapField& field) { return isHidden(field.name); });
  ChangeEntry("fields", FieldEntries(m_definition.fields));
  // An entry must name some database.
  m_definition.database = m_definition.source;
  ChangeEntry("database", m_definition.database);
  LayerInfo& info = m_definition.info;
  if (isHidden(info.displayField)) ChangeEntry("displayField", info.displayField = "");
  if (isHidden(info.floorField)) ChangeEntry("floorField", info.floorField = "");
  try {
    // A definition that cannot be parsed with the published fields alone is dropped whole, since
    // its text may name a hidden one.
    ParseSql(info.definition, SqlKind::Where, published);
  } catch (const SqlError&) {
    ChangeEntry("definition", info.definition = "");
  }
}

void IMapLayer::PutTemplates(std::vector<EditTemplate> templates) {
  RefuseIfOfMap();
  m_definition.templates = std::move(templates);
  ChangeEntry("templates", TemplateEntries(m_definition.templates));
}

// m_fields may stay, because GetFields() makes them anew once m_fieldsSource is null.
void IMapLayer::Forget() {
  m_table = nullptr;
  m_controller = nullptr;
  m_fieldsSource = nullptr;
  m_extents.clear();
}

ComPtr<IMapLayer> IMapLayer::MakeCopy() {
  // A new layer has no map, so Assign() accepts it even when this one belongs to a map.
  ComPtr<IMapLayer> copy = Make<IMapLayer>();
  ThrowIfFailed(copy->Assign(this));
  return copy;
}

HRESULT IMapLayer::Clone(IClone** copy) noexcept {
  return GuardedOut(copy, [&] { return MakeCopy(); });
}

HRESULT IMapLayer::Assign(IClone* source) noexcept {
  return Guarded([&] {
    RefuseIfOfMap();
    const auto* other = dynamic_cast<IMapLayer*>(source);
    if (!other) Fail(E_FAIL);
    m_definition = other->m_definition;
    m_databases = other->m_databases;
    // Asked through the method, because the other layer may still be in a map and then its own
    // member is not the one in force.
    m_ownership = other->Ownership();
    Forget();
    // Taking over the opened data spares the copy from opening it again; it must follow Forget().
    m_table = other->m_table;
    m_controller = other->m_controller;
  });
}

// The texts of the entries are compared as they stand. Whether it is a table is compared apart, as
// the stream also keeps that outside the entry. Null or a foreign object is unequal, not an error.
HRESULT IMapLayer::IsEqual(IClone* other, bool* equal) noexcept {
  if (!equal) return E_POINTER;
  const auto* layer = dynamic_cast<IMapLayer*>(other);
  *equal = layer && layer->m_definition.entry == m_definition.entry && layer->Info().isTable == Info().isTable;
  return S_OK;
}

HRESULT IMapLayer::GetClassID(Guid* classId) noexcept {
  if (!classId) return E_POINTER;
  *classId = kClass;
  return S_OK;
}

HRESULT IMapLayer::Save(IStream* stream, bool) noexcept {
  // Load() reads these three values in the same order and refuses any other version.
  RETURN_IF_FAILED(WriteValue(stream, kStreamVersion));
  RETURN_IF_FAILED(WriteValue(stream, Info().isTable));
  return WriteValue(stream, m_definition.entry);
}

HRESULT IMapLayer::Load(IStream* stream) noexcept {
  return Guarded([&] {
    RefuseIfOfMap();
    int16_t version = 0;
    // The highest id is lifted so that a saved system layer, whose id lies above those of ordinary
    // layers, can be read back.
    EntryPlace place{.highestId = INT32_MAX};
    String text;
    ComPtr<IJSONObject> json;
    ThrowIfFailed(ReadValue(stream, &version));
    if (version != kStreamVersion) Fail(E_FAIL);
    ThrowIfFailed(ReadValue(stream, &place.isTable));
    ThrowIfFailed(ReadValue(stream, &text));
    json = ParseJSON(text);

    EntryReader entry(json, "layer");
    std::vector<LayerDefinition> layers;
    ReadLayerEntry(entry, place, &layers);
    // The definition is replaced after everything has been read, so a failed load leaves the layer
    // as it was.
    m_definition = std::move(layers.front());
    Forget();
  });
}

}  // namespace kelvo
