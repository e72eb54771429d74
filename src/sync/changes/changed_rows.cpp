/*
 * Writes what has changed in layers, rows and attachments alike, into a result file and answers
 * with its address. ExtractChanges opens the document and hands each settled range to a single
 * ChangesWriter, which writes one object per layer. Within a layer the features must come first,
 * because the attachment pass reads the row ids that the feature pass has collected in m_rows.
 * Both passes walk the same requested lists, and both keep a thing out of the deletions when its
 * global id turns up again among the insertions.
 */
#include "sync/changes/changed_rows.h"

#include "geodatabase/history.h"
#include "json/vocabulary.h"
#include "module/logged_step.h"
#include "service/graphic_orvane.h"
#include "sync/keys.h"
#include "sync/result_files.h"
#include "sync/row_documents.h"
#include "writers/edited_row_writer.h"

namespace orvane {
namespace {

using namespace replica_keys;

constexpr char kExtractChanges[] = "GraphicOrvane::ExtractChanges";

// One list of "features" and of "attachments".
struct ChangeList {
  // The array's name in the document, the same under "features" and "attachments".
  const char* key;
  Change kind;
  // The list then holds bare global ids in place of whole rows or attachments.
  bool hasGlobalIdsOnly = false;
};

// Whole deleted rows win over their ids: with returnDeletedFeatures and returnDeletes both set,
// there is one list, c_deletes, and no "deleteIds". The result is empty when nothing is asked for,
// which ExtractChanges takes as a reason to read no range.
std::vector<ChangeList> RequestedLists(const ZRNSyncRESTParameters& parameters) {
  std::vector<ChangeList> lists;
  if (parameters.returnInserts) lists.push_back({c_adds, Change::Insert});
  if (parameters.returnUpdates) lists.push_back({c_updates, Change::Update});
  if (parameters.returnDeletedFeatures) {
    lists.push_back({c_deletes, Change::Delete});
  } else if (parameters.returnDeletes) {
    lists.push_back({"deleteIds", Change::Delete, true});
  }
  return lists;
}

const IdSet& IdsOf(const DifferenceIds& ids, Change kind) {
  return kind == Change::Insert ? ids.inserts : kind == Change::Update ? ids.updates : ids.deletes;
}

// Among those whose parents the caller could see at that moment.
void ForEachAttachment(const PreparedQuery& query, Moment moment, AttachmentQuery wanted,
                       const Work<void(const Attachment&)>& visit) {
  // The table is opened as it stood at `moment`, so that attachments deleted since can still be
  // found when the start of a range is given.
  const ComPtr<ITable> parents = OpenTableAt(query.table, {}, moment);
  // `wanted` is the function's own copy, so this condition does not reach the caller's query.
  wanted.parentWhere = query.filter->Value().where;
  parents->GetAttachments()->Find(wanted, [&](const Attachment& attachment) { visit(attachment); });
}

// Adds to `ids` the attachments that these rows had at `moment`; what `ids` already holds stays.
void AddAttachmentsOf(const IdSet& parents, Moment moment, const PreparedQuery& query, IdSet& ids) {
  if (parents.IsEmpty()) return;
  ForEachAttachment(query, moment, {.parents = parents}, [&](const Attachment& attachment) { ids.Add(attachment.id); });
}

// Like a row that was given back, its attachments have other ids, but the same global ids: they are there.
void LeaveOutThoseGivenBack(Moment from, Moment to, const PreparedQuery& query, DifferenceIds& changed) {
  // A global id can only be on both sides if both sides have something, so the two queries are
  // spared otherwise.
  if (changed.inserts.IsEmpty() || changed.deletes.IsEmpty()) return;
  std::set<String> present;
  ForEachAttachment(query, to, {.ids = changed.inserts},
                    [&](const Attachment& attachment) { present.insert(attachment.globalId); });
  // Deletions are looked up at `from`, insertions at `to`, since each exists only at its own end.
  // For example, attachment 5 is deleted and comes back as 9 with the same global id: inserts {9}
  // and deletes {5} become inserts {9} and no deletes.
  IdSet gone;
  ForEachAttachment(query, from, {.ids = changed.deletes}, [&](const Attachment& attachment) {
    if (!present.contains(attachment.globalId)) gone.Add(attachment.id);
  });
  changed.deletes = std::move(gone);
}

// The log spells `success` in two ways.
TimedLine TimeReading(const GraphicFeatureLayer& layer, ITable* table, const LayerGenerationRange& range,
                      const char* success) {
  // Branched data is logged with "Successful" whatever `success` says, and upperMomentGiven makes
  // a difference only to data that is not branched.
  const bool isBranched = layer.versioning.isDataVersioned;
  const char* const step = isBranched               ? "IBranchTableImplPtr::BranchDifferences"
                           : range.upperMomentGiven ? "IVersionedTableImplPtr::ArchiveDifferencesNoLock"
                                                    : "IVersionedTableImplPtr::ArchiveDifferences";
  return {kLogSummary,
          kExtractChanges,
          LogCode::Detail,
          "%s(..) for dataset %s was %s.",
          step,
          table->Name(),
          isBranched ? "Successful" : success};
}

// Writes the elements of "edits".
class ChangesWriter {
 public:
  ChangesWriter(const GraphicOrvane& service, const ZRNSyncRESTParameters& parameters, ResultFiles& files,
                JSONWriter& writer)
      : m_service(service), m_parameters(parameters), m_files(files), m_writer(writer) {}

  // The layer is dereferenced without a test: the range must have gone through SettleRanges, which
  // drops layers without a data table.
  void WriteLayer(const LayerGenerationRange& range) {
    const GraphicFeatureLayer& layer = *m_service.layers.GetLayer(range.layerId);
    // Geometries come in the reference asked for by outSR, or else in the service's own.
    const PreparedQuery query = PrepareChanges(
        layer, m_parameters, range, m_parameters.outSR ? m_parameters.outSR : m_service.info.spatialReference);
    m_writer.StartObject();
    m_writer.Write(c_id, layer.id);
    // This must run before WriteAttachments, since it clears m_rows and fills it for this layer.
    // Each of the two has its own Logged call, so that the message tells which half of which layer
    // failed.
    Logged([&] { WriteFeatures(layer, query, range); }, kExtractChanges,
           "Failed to generate extract changes response for layer %ld.", layer.id);
    Logged([&] { WriteAttachments(layer, query, range); }, kExtractChanges,
           "Failed to generate extract changes attachment response for layer %ld.", layer.id);
    m_writer.EndObject();
  }

  bool HasChanges() const { return m_hasChanges; }

 private:
  void WriteFeatures(const GraphicFeatureLayer& layer, const PreparedQuery& query, const LayerGenerationRange& range) {
    EditedRowOptions options{.spatialReference = query.filter->Value().outputReference};
    EditedRowWriter features(m_writer, layer, {.returnZ = true, .returnM = true}, options);
    const TimedLine timer = TimeReading(layer, query.table, range, "Successfull");
    // One writer serves all layers, and object ids mean something only within their own, so those
    // of the layer before must go.
    m_rows.clear();
    m_writer.StartObject(c_features);
    // Every cursor reads the same range through the same filter, and only the kind of change
    // differs. That makes it possible to compare the insertions with the deletions below.
    const auto open = [&](Change kind) {
      return OpenDifferences(query.table, kind, range.fromGen, range.toGen, &query.filter->Value(),
                             query.isRestricted ? Filtering::AsView : Filtering::OfResult);
    };
    for (const ChangeList& list : m_lists) {
      // A row that was deleted and given back has another object id, but the same global id: it is there.
      std::set<String> present;
      // The first cursor only tells whether there is any deletion at all; without one, the
      // insertions need not be read. The deletions are opened afresh below, so the row taken here
      // is not lost.
      if (list.kind == Change::Delete && open(Change::Delete)->Next()) {
        const ComPtr<IDifferenceCursor> inserts = open(Change::Insert);
        while (const auto inserted = inserts->Next()) present.insert(GlobalIdOf(layer, inserted->row));
      }
      const ComPtr<IDifferenceCursor> changes = open(list.kind);
      m_writer.StartArray(list.key);
      while (const auto changed = changes->Next()) {
        // `present` is filled for the deletions alone, so insertions and updates pass. If row 12
        // was deleted and came back as 31, then 31 stands among the insertions and 12 is skipped
        // before it reaches m_hasChanges or m_rows; its attachments are then not added as those of
        // a deleted row.
        if (present.contains(GlobalIdOf(layer, changed->row))) continue;
        m_hasChanges = true;
        // Noted for lists of bare global ids too, as WriteAttachments needs the rows whichever way
        // they are written.
        m_rows[list.kind].Add(changed->row->Id());
        WriteRow(layer, changed->row, list.hasGlobalIdsOnly ? nullptr : &features);
      }
      m_writer.EndArray();
    }
    m_writer.EndObject();
  }

  static String GlobalIdOf(const GraphicFeatureLayer& layer, IRow* row) {
    return row->GetValue(row->GetFields().Find(layer.fields.globalIdPropName)).AsText();
  }

  // Without `features`, its global id.
  void WriteRow(const GraphicFeatureLayer& layer, IRow* row, EditedRowWriter* features) {
    if (!features) return m_writer.Write({}, GlobalIdOf(layer, row));
    TraceSerializeRow();
    features->Write(row);
  }

  void WriteAttachments(const GraphicFeatureLayer& layer, const PreparedQuery& query,
                        const LayerGenerationRange& range) {
    // The layer's object then has no member for attachments at all, whereas a layer without
    // changes has one with empty arrays.
    if (!m_parameters.returnAttachments || !layer.attachments.hasAttachments) return;
    DifferenceIds changed;
    const ComPtr<ITable> table = query.table->GetAttachments()->GetTable();
    const TimedLine timer = TimeReading(layer, table, range, "Successful");
    // Attachments may have come to the layer after the range began; there were none before.
    const Moment from = std::max<Moment>(range.fromGen, table->Info()->historySince);
    // With a range from 100 to 200 and a history since 150, 150 to 200 is read. With a range that
    // ends at 120, `from` lies beyond its end, nothing is read and the lists stay empty.
    if (from <= range.toGen) changed = GetDifferenceIds(table, from, range.toGen);
    // Those of a row that came into the caller's sight, or left it, come and go with it though they have not changed.
    if (query.isRestricted && from <= range.toGen) {
      // Rows that came into sight are looked up at the end of the range and rows that left it at
      // the start, the moments at which the caller could see them.
      AddAttachmentsOf(m_rows[Change::Insert], range.toGen, query, changed.inserts);
      AddAttachmentsOf(m_rows[Change::Delete], from, query, changed.deletes);
    }
    // This follows the additions above, so that attachments which came or went with their rows are
    // compared by global id as well.
    LeaveOutThoseGivenBack(from, range.toGen, query, changed);

    m_writer.StartObject(kAttachments);
    for (const ChangeList& list : m_lists) {
      m_writer.StartArray(list.key);
      // Deleted attachments are gone at the end of the range and so are read as of its start; the
      // others are written as they are at its end.
      WriteAttachmentsAt(list.kind == Change::Delete ? from : range.toGen, layer, query, IdsOf(changed, list.kind),
                         list);
      m_writer.EndArray();
    }
    m_writer.EndObject();
  }

  void WriteAttachmentsAt(Moment moment, const GraphicFeatureLayer& layer, const PreparedQuery& query, const IdSet& ids,
                          const ChangeList& list) {
    if (ids.IsEmpty()) return;
    ForEachAttachment(query, moment, {.ids = ids, .data = !list.hasGlobalIdsOnly}, [&](const Attachment& attachment) {
      // When a row comes into sight, all its attachments are added to the insertions. One that was
      // also edited in the range would stand in both lists; here it is left out of the updates.
      if (list.kind == Change::Update && m_rows[Change::Insert].Contains(attachment.parentId)) return;
      m_hasChanges = true;
      ResultFiles* const byAddress = m_parameters.returnAttachmentsDataByUrl ? &m_files : nullptr;
      if (!list.hasGlobalIdsOnly) return WriteAttachment(layer, attachment, byAddress, m_writer);
      m_writer.Write({}, attachment.globalId);
    });
  }

  const GraphicOrvane& m_service;
  const ZRNSyncRESTParameters& m_parameters;
  // Built from m_parameters, so it must be declared after it: members are initialised in the order
  // of their declaration.
  const std::vector<ChangeList> m_lists = RequestedLists(m_parameters);
  ResultFiles& m_files;
  JSONWriter& m_writer;
  // Those that were written of the layer at hand.
  std::map<Change, IdSet> m_rows;
  // Set by rows and attachments of any layer and never reset, so it speaks for the whole document
  // and is complete only after the last WriteLayer.
  bool m_hasChanges = false;
};

}  // namespace

void ExtractChanges(GraphicOrvane& service, const ZRNSyncRESTParameters& parameters,
                    std::span<const LayerGenerationRange> ranges, JSONWriter& answer) {
  // Embedded is not refused: the log notes the switch, and the result goes into a file like any
  // other.
  if (parameters.transportType == TransportType::Embedded) {
    LogDetail(kExtractChanges,
              "ExtractChanges does not support returning features in embedded response. Switching transport type to "
              "url.");
  }
  // Who has asked for nothing gets no generations to go on from.
  if (RequestedLists(parameters).empty()) ranges = {};

  // `changes` keeps references to `files` and `writer`, so both are declared before it and outlive
  // it.
  ResultFiles files(service);
  ResultDocument document;
  document.Open(files, true);
  JSONWriter& writer = document.Writer();
  ChangesWriter changes(service, parameters, files, writer);
  writer.StartObject();
  writer.StartArray(kEdits);
  for (const LayerGenerationRange& range : ranges) changes.WriteLayer(range);
  writer.EndArray();
  WriteLayerServerGens(ranges, writer);
  writer.Write(c_transportType, RestText(TransportType::Url));
  writer.EndObject();

  // The document has to be complete before its file is delivered and its address given out.
  document.Finish();
  const String url = files.Deliver(document.File());
  answer.StartObject();
  answer.Write(kResponseType,
               changes.HasChanges() ? "kelvoDataChangesResponseTypeEdits" : "kelvoDataChangesResponseTypeNoEdits");
  answer.Write("resultUrl", url);
  answer.EndObject();
}

}  // namespace orvane
