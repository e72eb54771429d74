#include "sync/exchange/json_upload.h"

#include <algorithm>
#include <unordered_set>

#include "edit/json_features.h"
#include "edit/rows/attachment_edits.h"
#include "edit/rows/client_rows.h"
#include "geodatabase/attachments.h"
#include "geodatabase/delta.h"
#include "geodatabase/names.h"
#include "geometry/projection.h"
#include "geometry/stored.h"
#include "json/writer.h"
#include "layer/time_fields.h"
#include "module/logged_step.h"
#include "request/refusals.h"
#include "request/uploads.h"
#include "service/graphic_orvane.h"
#include "sql/conversions.h"
#include "sync/exchange/edit_lists.h"
#include "sync/keys.h"
#include "sync/replica_layers.h"

namespace orvane {
namespace {

constexpr char kDeserializeJSONToDeltaGdb[] = "GraphicOrvane::DeserializeJSONToDeltaGdb";

// Writes the rows of one table of the service into its tables in the delta.
class ChangeTables {
 public:
  // `table` has the layer's rows or its attachments. `taken` are the fields that the client may know.
  ChangeTables(DeltaWriter& delta, ITable* table, const GraphicFeatureLayer& layer, bool isAttachments,
               std::span<const String> taken)
      : m_delta(delta),
        m_record{.name = isAttachments ? AttachmentTableName(layer.source.table->Name()) : table->Name(),
                 .datasetType = table->Type(),
                 .layerId = layer.id,
                 .isAttachment = isAttachments},
        m_fields(table->Info()->fields) {
    // Values of one that is gone go along, to be refused there.
    for (const String& name : taken) {
      if (m_fields.Find(name) >= 0) continue;
      m_fields.Add({.name = name, .type = FieldType::String});
      m_lost.push_back(name);
    }
    m_fields.Add({.name = String(kChangedFields), .type = FieldType::String});
    m_reference = table->GetSpatialReference();
    m_cells.resize(m_fields.Count());
    m_memory.resize(m_fields.Count());
    if (!isAttachments) m_dates = FindDateWays(layer, m_fields);
  }

  void Refuse(Change kind, std::string_view globalId, EditError error) {
    m_delta.AddResult(m_record, {String(globalId), -1, error.code, std::move(error.text), kind});
  }

  // Begins a row, unless the document has had it before. Without a global id it is refused later.
  bool Begin(Change kind, std::string_view text) {
    const std::optional<Guid> id = GuidOf(text);
    m_globalId = id ? GuidText(*id) : String();
    if (id && !m_seen[kind].insert(*id).second) {
      if (kind == Change::Insert) Refuse(kind, m_globalId, {0, Message(Msg::DuplicateRow)});
      return false;
    }
    std::ranges::fill(m_cells, Cell());
    m_changed.clear();
    return true;
  }
  const String& GlobalId() const { return m_globalId; }

  // What does not fit its field goes in as a value of another kind, and is refused where every upload is judged.
  void Put(std::string_view name, const Variant& value) {
    const int field = m_fields.Find(name);
    const FieldType type = field < 0 ? FieldType::OID : m_fields[field].type;
    if (type == FieldType::OID || type == FieldType::GlobalID || type == FieldType::Geometry) return;
    const auto dates = std::ranges::find(m_dates, field, &DateWay::column);
    const Variant own = dates == m_dates.end() ? value : dates->Store(value);
    m_cells[field] = VariantToCell(own, type, &m_memory[field]).value_or(MisfitFor(field));
    NoteChanged(field);
  }

  void PutLostFields(IJSONObject* attributes) {
    for (const String& name : m_lost) {
      if (IsGiven(attributes, name)) Put(name, attributes->GetVariant(name));
    }
  }

  void PutShape(Shape shape) {
    const int field = m_fields.FindType(FieldType::Geometry);
    m_cells[field] = MisfitFor(field);
    try {
      const bool isSound = Project(&shape, m_reference) && !TryWriteStored(shape, 0, &m_memory[field]);
      if (isSound) m_cells[field] = Cell::OfBlob(m_memory[field]);
    } catch (const HResultError&) {
      // There is no way from its reference to that of the class.
    }
    NoteChanged(field);
  }

  void Finish(Change kind) {
    m_changed += m_changed.empty() ? "[]" : "]";
    m_cells[m_fields.FindType(FieldType::GlobalID)] = Cell::OfText(m_globalId);
    m_cells.back() = Cell::OfText(m_changed);
    const Cell ofDelete[] = {Cell(), Cell::OfText(m_globalId)};
    DeltaRows*& rows = m_rows[kind];
    if (!rows) rows = &m_delta.AddRows(m_record, kind, &m_fields, m_reference);
    const HRESULT added = Guarded([&] { rows->Add(kind == Change::Delete ? ofDelete : m_cells.data()); });
    if (Failed(added)) Fail(LogFailure(added, MethodOf(kind)));
  }

 private:
  const char* MethodOf(Change kind) const {
    if (m_record.isAttachment) return "GraphicOrvane::WriteInsertOrUpdateAttachmentRows";
    return kind == Change::Delete ? "GraphicOrvane::WriteDeleteFeatures" : "GraphicOrvane::WriteInsertOrUpdateFeatures";
  }

  Cell MisfitFor(int field) const {
    return CellKindOf(m_fields[field].type) == Cell::Blob ? Cell::OfText("?") : Cell::OfBlob("?");
  }

  void NoteChanged(int field) {
    m_changed += m_changed.empty() ? '[' : ',';
    AppendJSONText(&m_changed, m_fields[field].name);
  }

  DeltaWriter& m_delta;
  const DeltaTable m_record;
  Fields m_fields;
  std::vector<String> m_lost;
  ComPtr<ISpatialReference> m_reference;
  // A delta has them as the data has them.
  std::vector<DateWay> m_dates;
  std::map<Change, DeltaRows*> m_rows;
  std::map<Change, std::unordered_set<Guid>> m_seen;
  // Of the row at hand.
  String m_globalId, m_changed;
  std::vector<Cell> m_cells;
  std::vector<String> m_memory;
};

using WriteElement = Work<void(IJSONObject* element, Change kind)>;

// Elements of another kind are passed over.
void WriteLists(IJSONObject* edits, ChangeTables& tables, const WriteElement& write) {
  for (const auto& [kind, key] : kEditLists) {
    const ComPtr<IJSONArray> list = ArrayIn(edits, key);
    for (int32_t i = 0; list && i < list->Count(); ++i) {
      ComPtr<IJSONObject> element;
      String globalId;
      if (kind != Change::Delete && list->Get(i, &element)) write(element, kind);
      if (kind != Change::Delete || !list->Get(i, &globalId)) continue;
      if (tables.Begin(kind, globalId)) tables.Finish(kind);
    }
  }
}

// `reference` is that of shapes which name none.
void WriteFeatureEdits(const GraphicFeatureLayer& layer, ISpatialReference* reference, IJSONObject* edits,
                       ChangeTables& tables) {
  JSONFeatureReader reader(layer);
  DataObject object;
  WriteLists(edits, tables, [&](IJSONObject* feature, Change kind) {
    reader.Read(feature, &object);
    if (!object.properties) return tables.Refuse(kind, "", ErrorOf(EditErrorKind::GlobalIdMissing));
    if (!tables.Begin(kind, GetGlobalIdValue(layer, object))) return;
    for (const auto& [name, value] : object.properties->Items()) tables.Put(name, value);
    tables.PutLostFields(ObjectIn(feature, c_attributes));
    if (object.geometry) {
      Shape shape = object.geometry->Get();
      shape.reference = IsUsable(shape.reference) ? WithTransformationsOf(reference, shape.reference)
                                                  : ComPtr<ISpatialReference>(reference);
      tables.PutShape(std::move(shape));
    }
    tables.Finish(kind);
  });
}

constexpr std::pair<AttachmentRole, const char*> kAttachmentKeys[] = {{AttachmentRole::Name, "name"},
                                                                      {AttachmentRole::ContentType, "contentType"},
                                                                      {AttachmentRole::Keywords, "keywords"},
                                                                      {AttachmentRole::ExifInfo, "exifInfo"},
                                                                      {AttachmentRole::Data, "data"}};

// A row of the attachment table with the element's description and bytes, or why there is none.
std::optional<Msg> ReadAttachment(IAttachments* attachments, IJSONObject* element, Change kind, IRow* row) {
  std::optional<String> uploaded;
  if (const String id = Member<String>(element, "uploadId").value_or(""); !id.empty()) {
    const HRESULT read = GuardedOut(&uploaded, [&] { return ReadWholeFile(FetchUpload(id).localPath); });
    if (Failed(read)) return Msg::AttachmentNotInUpload;
  }
  if (kind == Change::Insert && !GuidOf(Member<String>(element, c_parentGlobalId).value_or(""))) {
    return Msg::ParentGlobalIdMissing;
  }
  // Not as an insert, which would look for a parent that this very upload may bring.
  const bool lacksData = kind == Change::Insert && !uploaded && element->Kind("data") != JSONKind::text;
  const std::string_view bytes = uploaded ? std::string_view(*uploaded) : std::string_view();
  if (lacksData || Failed(Guarded([&] { attachments->FillRow(element, false, bytes, row); })))
    return Msg::RowNotPopulated;
  return std::nullopt;
}

void WriteAttachmentEdits(IAttachments* attachments, ITable* table, IJSONObject* edits, ChangeTables& tables) {
  const TableInfoPtr info = table->Info();
  WriteLists(edits, tables, [&](IJSONObject* element, Change kind) {
    if (!tables.Begin(kind, Member<String>(element, c_globalId).value_or(""))) return;
    if (tables.GlobalId().empty()) return tables.Finish(kind);
    const ComPtr<IRow> row = table->CreateRow();
    if (const std::optional<Msg> flaw = ReadAttachment(attachments, element, kind, row)) {
      ClearErrorInfo();
      const auto failed =
          kind == Change::Insert ? EditErrorKind::AttachmentNotAdded : EditErrorKind::AttachmentNotUpdated;
      return tables.Refuse(kind, tables.GlobalId(), {ErrorOf(failed).code, Message(*flaw)});
    }
    for (const auto& [role, key] : kAttachmentKeys) {
      const int field = RoleOf(info->fields, role);
      const Variant value = row->GetValue(field);
      const bool isCleared = role != AttachmentRole::Data && element->Kind(key) == JSONKind::null;
      if (isCleared || !value.IsNothing()) tables.Put(info->fields[field].name, value);
    }
    if (kind == Change::Insert) {
      tables.Put(info->fields[RoleOf(info->fields, AttachmentRole::ParentKey)].name,
                 *Member<String>(element, c_parentGlobalId));
    }
    tables.Finish(kind);
  });
}

constexpr ParameterName kFeatureEditNames[] = {
    {c_adds, kFeatureNames}, {c_updates, kFeatureNames}, {"deleteIds"}, {"deletes"}, {kAnyName}};
constexpr ParameterName kAttachmentEditNames[] = {
    {c_adds, kAttachmentNames}, {c_updates, kAttachmentNames}, {"deleteIds"}, {"deletes"}, {kAnyName}};
constexpr ParameterName kLayerEditNames[] = {
    {c_id}, {c_features, kFeatureEditNames}, {replica_keys::kAttachments, kAttachmentEditNames}, {kAnyName}};

// What is wrong with the edits of one table; empty for nothing.
String FlawOfTable(IJSONObject* edits) {
  if (IsFilled(edits, "deletes")) return "Deletes are listed under \"deleteIds\".";
  // Such as the "inserts" of version differences: passed over, the client would take them for sent.
  const auto isKnown = [&](const auto& row) { return IsGiven(edits, row.second); };
  const auto isSaid = [&](const JSONMember& member) { return IsFilled(edits, member.key); };
  if (std::ranges::none_of(kEditLists, isKnown) && std::ranges::any_of(edits->Members(), isSaid))
    return "Edits are listed under \"adds\", \"updates\" and \"deleteIds\".";
  for (const auto& [kind, key] : kEditLists) {
    const auto list = Member<ComPtr<IJSONArray>>(edits, key);
    if (!list && IsGiven(edits, key)) return Format("\"%s\" must be a list.", key);
    const JSONKind wanted = kind == Change::Delete ? JSONKind::text : JSONKind::object;
    for (int32_t i = 0; list && i < (*list)->Count(); ++i) {
      if ((*list)->Kind(i) != wanted)
        return Format(kind == Change::Delete ? "\"%s\" must list global ids." : "\"%s\" must list objects.", key);
    }
  }
  return {};
}

bool HasEdits(IJSONObject* edits) {
  return std::ranges::any_of(kEditLists, [&](const auto& row) {
    const auto list = Member<ComPtr<IJSONArray>>(edits, row.second);
    return list && (*list)->Count() > 0;
  });
}

String FlawOfLayer(std::span<const SyncLayer> layers, IJSONObject* element) {
  int32_t id = -1;
  if (!element || !element->Get(c_id, &id)) return "Each element needs the \"id\" of a layer.";
  for (const char* key : {c_adds, c_updates, "deletes", "deleteIds"}) {
    if (IsFilled(element, key))
      return Format("Layer %d: \"%s\" belongs into \"features\" or \"attachments\".", id, key);
  }
  const auto has = [&](const char* key) { return IsGiven(element, key); };
  const auto mayBeEdits = [&](JSONMember& member) {
    return member.node.Kind() >= JSONKind::object && IsFilled(element, member.key);
  };
  if (!has(c_features) && !has(replica_keys::kAttachments) && std::ranges::any_of(element->Members(), mayBeEdits))
    return Format("Layer %d: edits belong into \"features\" or \"attachments\".", id);
  for (const auto& [key, ofAttachments] : {std::pair(c_features, false), {replica_keys::kAttachments, true}}) {
    const auto edits = Member<ComPtr<IJSONObject>>(element, key);
    if (!edits && IsGiven(element, key)) return Format("Layer %d: \"%s\" must be an object.", id, key);
    if (!edits) continue;
    if (const String flaw = FlawOfTable(*edits); !flaw.empty()) return Format("Layer %d: %s", id, flaw);
    const auto uploads = [id, ofTable = ofAttachments](const SyncLayer& layer) {
      return layer.layerId == id && layer.isAttachmentTable == ofTable && Uploads(layer.direction);
    };
    if (HasEdits(*edits) && std::ranges::none_of(layers, uploads))
      return Format("This synchronisation takes no \"%s\" of layer %d.", key, id);
  }
  return {};
}

class UploadWriter {
 public:
  UploadWriter(const GraphicOrvane& service, const Replica& replica, std::span<const SyncLayer> layers,
               DeltaWriter& delta, UploadedTables& uploaded)
      : m_service(service), m_replica(replica), m_layers(layers), m_delta(delta), m_uploaded(uploaded) {}

  void WriteLayer(IJSONObject* element) {
    const std::optional<int32_t> id = Member<int32_t>(element, c_id);
    if (!id) Fail(E_FAIL, "An element of the edits has no id.");
    const GraphicFeatureLayer* layer = m_service.layers.GetLayer(*id);
    if (!layer) Fail(LogAndRefuse(E_FAIL, kDeserializeJSONToDeltaGdb, "Layer: %d not found", *id));
    for (const SyncLayer& own : m_layers) {
      if (own.layerId == *id && Uploads(own.direction)) WriteTable(*layer, own, element);
    }
  }

 private:
  void WriteTable(const GraphicFeatureLayer& layer, const SyncLayer& own, IJSONObject* element) {
    const auto edits =
        Member<ComPtr<IJSONObject>>(element, own.isAttachmentTable ? replica_keys::kAttachments : c_features);
    if (!edits) return;
    const std::pair key(layer.id, own.isAttachmentTable);
    const auto updates = Member<ComPtr<IJSONArray>>(*edits, c_updates);
    m_uploaded[key] |= updates && (*updates)->Count() > 0;

    ComPtr<ITable> table = layer.source.table;
    if (own.isAttachmentTable) table = layer.attachments.manager->GetTable();
    const auto dataset = std::ranges::find_if(m_replica.description.datasets, [&](const ReplicaDataset& each) {
      return !own.isAttachmentTable && LayerShowing(m_service, each) == &layer;
    });
    const bool isKnown = dataset != m_replica.description.datasets.end();
    const std::vector<String> taken = isKnown ? dataset->fields : std::vector<String>();
    ChangeTables& tables = m_tables.try_emplace(key, m_delta, table, layer, own.isAttachmentTable, taken).first->second;
    if (own.isAttachmentTable) return WriteAttachmentEdits(layer.attachments.manager, table, *edits, tables);
    ISpatialReference* const reference = m_replica.description.reference;
    WriteFeatureEdits(layer, reference ? reference : layer.geometry.spatialReference.Get(), *edits, tables);
  }

  const GraphicOrvane& m_service;
  const Replica& m_replica;
  const std::span<const SyncLayer> m_layers;
  DeltaWriter& m_delta;
  UploadedTables& m_uploaded;
  // A layer may stand twice in a document.
  std::map<UploadedTables::key_type, ChangeTables> m_tables;
};

}  // namespace

void CheckUploadedEdits(std::span<const SyncLayer> layers, IJSONArray* edits) {
  for (int32_t i = 0; i < edits->Count(); ++i) {
    ComPtr<IJSONObject> element;
    if (edits->Get(i, &element)) CheckNames(element, kLayerEditNames);
    if (const String flaw = FlawOfLayer(layers, element); !flaw.empty()) {
      FailWithDetail(RefuseParameter(E_PARAMETER_VALUE, replica_keys::kEdits), flaw);
    }
  }
}

UploadedTables DeserializeJSONToDeltaGdb(const GraphicOrvane& service, const Replica& replica,
                                         std::span<const SyncLayer> layers, IJSONArray* edits, const path& file) {
  LogTrace(kDeserializeJSONToDeltaGdb, "Begin GraphicOrvane::DeserializeJSONToDeltaGdb method.");
  std::optional<DeltaWriter> delta;
  const DeltaHeader header{.replica = replica.id, .direction = SyncDirection::Upload, .target = replica.target};
  Logged([&] { delta.emplace(file.native(), header); }, kDeserializeJSONToDeltaGdb, "Failed to create delta gdb.");
  UploadedTables tables;
  UploadWriter writer(service, replica, layers, *delta, tables);
  for (int32_t i = 0; i < edits->Count(); ++i) {
    ComPtr<IJSONObject> element;
    if (!edits->Get(i, &element)) continue;
    Logged([&] { writer.WriteLayer(element); }, kDeserializeJSONToDeltaGdb, "Failed to deserialize layers.");
  }
  delta->Close();
  return tables;
}

}  // namespace orvane
