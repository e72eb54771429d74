#include "sync/exchange/download_document.h"

#include <algorithm>

#include "geodatabase/each_row.h"
#include "json/vocabulary.h"
#include "module/edit_result.h"
#include "module/logged_step.h"
#include "service/graphic_orvane.h"
#include "sync/exchange/edit_lists.h"
#include "sync/keys.h"
#include "sync/replica_answers.h"
#include "sync/row_documents.h"

namespace orvane {
namespace {

using namespace replica_keys;

constexpr char kWriteEditsOfLayerOrTable[] = "ReplicationJSONSerializer::WriteEditsOfLayerOrTable";

// Some steps have another name in their line than as its method.
struct Step {
  constexpr Step(const char* name) : method(name), inLine(name) {}
  constexpr Step(const char* name, const char* other) : method(name), inLine(other) {}

  const char *method, *inLine;
};

void TraceBegin(const Step& step) {
  if (!WillLog(kLogEverything)) return;
  LogTrace(Format("ReplicationJSONSerializer::%s", step.method), "Begin ReplicationJSONSerializer.%s method.",
           step.inLine);
}

// How the log and the document speak of a kind of change.
struct KindWords {
  const char *extracted, *serialized;
  Step ofFeatures, ofAttachments;
  const char* results;
};

const KindWords& WordsOf(Change kind) {
  static constexpr KindWords kInserts = {
      "insert", "add", {"WriteObjectAdds", "WriteAdds"}, "WriteAttachmentAddsOrUpdates", "addResults"};
  static constexpr KindWords kUpdates = {"update",
                                         "update",
                                         {"WriteObjectUpdates", "WriteUpdatesToJSON"},
                                         "WriteAttachmentAddsOrUpdates",
                                         "updateResults"};
  static constexpr KindWords kDeletes = {
      "deletes", "deletes", {"WriteObjectDeletes", "WriteDeletesToJSON"}, "WriteAttachmentDeletes", "deleteResults"};
  return kind == Change::Insert ? kInserts : kind == Change::Update ? kUpdates : kDeletes;
}

Attachment AttachmentOf(const Fields& fields, const Cell* cells, int64_t id) {
  const auto text = [&](AttachmentRole role) { return String(cells[RoleOf(fields, role)].View()); };
  Attachment file{.id = id,
                  .globalId = text(AttachmentRole::GlobalId),
                  .parentGlobalId = text(AttachmentRole::ParentKey),
                  .name = text(AttachmentRole::Name),
                  .contentType = text(AttachmentRole::ContentType),
                  .keywords = text(AttachmentRole::Keywords),
                  .exifInfo = text(AttachmentRole::ExifInfo),
                  .data = text(AttachmentRole::Data)};
  file.size = std::ssize(file.data);
  return file;
}

class ReplicationJSONSerializer {
 public:
  ReplicationJSONSerializer(const DownloadDocument& document, JSONWriter& writer)
      : m_document(document), m_writer(writer) {
    for (const DeltaTable& table : document.delta.Tables()) {
      const GraphicFeatureLayer* layer = document.service.layers.GetLayer(table.layerId);
      if (!layer) continue;
      auto changed = std::ranges::find(m_layers, layer, &ChangedLayer::layer);
      if (changed == m_layers.end()) changed = m_layers.insert(changed, {layer, table.serverGen});
      (table.isAttachment ? changed->attachments : changed->features) = &table;
    }
  }

  void Write() {
    TraceBegin("SerializeDeltaGDB");
    const TransportType transport = m_document.parameters.transportType;
    m_writer.StartObject();
    if (transport == TransportType::Embedded) m_writer.Write(c_transportType, RestText(transport));
    m_writer.Write(kReplicaId, m_document.replica.id);
    WriteGenerations();
    m_writer.Write(kResponseType, RestText(ReplicaResponseType::Edits));
    TraceBegin("WriteEdits");
    m_writer.StartArray(kEdits);
    for (const ChangedLayer& changed : m_layers) {
      Logged([&] { WriteEditsOfLayerOrTable(changed); }, "ReplicationJSONSerializer::SerializeDeltaGDB",
             "Failed to write edits to JSON");
    }
    m_writer.EndArray();
    m_writer.EndObject();
  }

 private:
  struct ChangedLayer {
    const GraphicFeatureLayer* layer;
    Moment serverGen;
    const DeltaTable *features = nullptr, *attachments = nullptr;
  };

  bool IsPerLayer() const { return m_document.replica.model == SyncModel::PerLayer; }

  void WriteGenerations() {
    if (!IsPerLayer()) return m_writer.Write(kReplicaServerGen, m_document.replica.serverGen);
    m_writer.StartArray(kLayerServerGens);
    for (const ChangedLayer& changed : m_layers) {
      m_writer.StartObject();
      WriteIdAndGeneration(changed);
      m_writer.EndObject();
    }
    m_writer.EndArray();
  }

  void WriteIdAndGeneration(const ChangedLayer& changed) {
    m_writer.Write(c_id, changed.layer->id);
    if (IsPerLayer()) m_writer.Write(kServerGen, changed.serverGen);
  }

  void WriteEditsOfLayerOrTable(const ChangedLayer& changed) {
    if (changed.features)
      LogTrace("ReplicationJSONSerializer::WriteEdits", "Modified layer or table (%s)", changed.features->name);
    TraceBegin("WriteEditsOfLayerOrTable");
    m_writer.StartObject();
    WriteIdAndGeneration(changed);
    WriteTable(*changed.layer, changed.features, false);
    if (changed.layer->attachments.hasAttachments) WriteTable(*changed.layer, changed.attachments, true);
    m_writer.EndObject();
  }

  // `table` is null when the delta has nothing of it.
  void WriteTable(const GraphicFeatureLayer& layer, const DeltaTable* table, bool isAttachments) {
    TraceBegin(isAttachments ? "WriteAttachmentEdits" : "WriteFeatureEdits");
    const char* const member = isAttachments ? kAttachments : c_features;
    m_writer.StartObject(member);
    std::vector<DeltaResult> results;
    if (table) {
      for (const auto& [kind, key] : kEditLists) WriteList(layer, *table, kind, key);
      results = Logged([&] { return m_document.delta.GetResults(table->name); }, kWriteEditsOfLayerOrTable,
                       "Failed to serialize edit results of %s to JSON for (%s)", member, table->name);
    }
    WriteTableEditResults({layer.id, isAttachments}, results);
    m_writer.EndObject();
  }

  void WriteList(const GraphicFeatureLayer& layer, const DeltaTable& table, Change kind, const char* key) {
    const KindWords& words = WordsOf(kind);
    const ComPtr<ITable> rows =
        Logged([&] { return m_document.delta.GetRows(table.name, kind); }, kWriteEditsOfLayerOrTable,
               "Failed to extract data changes of type %s for (%s)", words.extracted, table.name);
    TraceBegin(table.isAttachment ? words.ofAttachments : words.ofFeatures);
    if (!rows) return;
    m_writer.StartArray(key);
    Logged([&] { WriteRows(layer, rows, kind, table.isAttachment); }, kWriteEditsOfLayerOrTable,
           "Failed to serialize %s %s to JSON for (%s)", words.serialized,
           table.isAttachment ? kAttachments : c_features, table.name);
    m_writer.EndArray();
  }

  void WriteRows(const GraphicFeatureLayer& layer, ITable* table, Change kind, bool isAttachments) {
    QueryFilter filter;
    filter.outputReference = table->GetSpatialReference();
    const ComPtr<ICursor> rows = table->Search(filter);
    if (kind == Change::Delete) {
      const int globalId = rows->Find(kDeletedGlobalId);
      return ForEachRow(*rows, [&](const Cell* cells) { m_writer.Write({}, cells[globalId].View()); });
    }
    if (!isAttachments) return WriteChangedFeatures(layer, *rows, filter);
    ResultFiles* const byAddress = m_document.parameters.returnAttachmentsDataByUrl ? &m_document.files : nullptr;
    ForEachRow(*rows, [&](const Cell* cells, int64_t id) {
      WriteAttachment(layer, AttachmentOf(rows->GetFields(), cells, id), byAddress, m_writer);
    });
  }

  void WriteChangedFeatures(const GraphicFeatureLayer& layer, ICursor& rows, const QueryFilter& filter) {
    int64_t last = -1;
    const auto beforeRow = [&](int64_t id) {
      last = id;
      TraceSerializeRow();
    };
    Logged([&] { WriteFeatures(layer, rows, filter, m_writer, beforeRow); }, kWriteEditsOfLayerOrTable,
           "Failed to serialize feature with OID (%lld) to JSON of layer or table (%s)", last, layer.name);
  }

  // Refusals come first. A list is there, be it empty, when the client's document had that table or those updates.
  void WriteTableEditResults(UploadedTables::key_type table, std::span<const DeltaResult> results) {
    TraceBegin("WriteTableEditResults");
    const auto uploaded = m_document.uploaded.find(table);
    for (const auto& [kind, key] : kEditLists) {
      const bool isAwaited = uploaded != m_document.uploaded.end() &&
                             (kind == Change::Insert || (kind == Change::Update && uploaded->second));
      if (!isAwaited && std::ranges::count(results, kind, &DeltaResult::kind) == 0) continue;
      if (kind != Change::Delete) TraceBegin(kind == Change::Insert ? "PopulateAddsResults" : "PopulateUpdatesResults");
      m_writer.StartArray(WordsOf(kind).results);
      TraceBegin("WriteEditResults");
      for (const DeltaResult& result : results) {
        if (result.kind == kind && result.IsRefusal()) WriteResult(result);
      }
      if (kind == Change::Insert && m_document.parameters.returnIdsForAdds) WriteIdsForAddedFeatures(results);
      m_writer.EndArray();
    }
  }

  void WriteIdsForAddedFeatures(std::span<const DeltaResult> results) {
    TraceBegin({"WriteIdsForAddedFeatures", "WriteIdsForAddedFeaturesToJSON"});
    for (const DeltaResult& result : results) {
      if (!result.IsRefusal()) WriteResult(result);
    }
  }

  void WriteResult(const DeltaResult& result) {
    m_writer.StartObject();
    WriteEditResultMembers(
        m_writer, {result.objectId, result.globalId, !result.IsRefusal(), result.code, result.description}, true);
    m_writer.EndObject();
  }

  const DownloadDocument& m_document;
  JSONWriter& m_writer;
  std::vector<ChangedLayer> m_layers;
};

}  // namespace

void SerializeDeltaGDB(const DownloadDocument& document, JSONWriter& writer) {
  ReplicationJSONSerializer(document, writer).Write();
}

ComPtr<IJSONArray> GetErrorResultsForSync(const DeltaReader& delta) {
  ComPtr<IJSONArray> infos = MakeJSONArray();
  for (const DeltaTable& table : delta.Tables()) {
    for (const DeltaResult& result : delta.GetResults(table.name)) {
      const ComPtr<IJSONObject> info = MakeJSONObject();
      info->Put("errorCode", result.code);
      info->Put(c_description, result.description);
      if (!result.globalId.empty()) info->Put("objectGUID", result.globalId);
      info->Put(c_layerId, table.layerId);
      info->Put("objectType", int32_t{table.isAttachment});
      infos->Put(info);
    }
  }
  return infos;
}

}  // namespace orvane
