/*
 * Reads an upload of delimited protobuf messages and hands each layer edit to a visitor as
 * TableChanges. ReadUpload takes one message at a time, ReadMessage chooses the edits that count
 * and their headers, and ReadChanges builds the changes. GatherPbfEdits goes down this path once
 * to collect layer ids and oddities, and returns a feed that goes down it again over the same
 * stream. The row sources refer to the message in memory, so a visitor must finish with its
 * changes before it returns.
 */
#include "base/request_errors.h"
#include "edit/edit_answers.h"
#include "edit/gathering.h"
#include "edit/pbf_features.h"
#include "geodatabase/features.pb.h"
#include "geometry/encoding.h"
#include "json/vocabulary.h"
#include "request/uploads.h"
#include "service/graphic_orvane.h"

namespace orvane {
namespace {

using google::protobuf::RepeatedPtrField;
using kelvoPBuffer::LayerEdit;
using kelvoPBuffer::LayerHeader;
using PbfFeatures = RepeatedPtrField<kelvoPBuffer::KelvoTypes_Feature>;

// Null for none, and for one that cannot be read: that is refused with the first shape in it.
ComPtr<ISpatialReference> ReferenceOf(const LayerHeader& header) {
  try {
    return ReadReference(header.spatial_reference());
  } catch (const HResultError&) {
    return nullptr;
  }
}

// Of shapes whose header names none.
ISpatialReference* DefaultReference(const ApplyEditsCall& call) {
  return call.parameters.inSR ? call.parameters.inSR : call.service.info.spatialReference;
}

// Gives the rows of one repeated field of a message. It holds references to the features and the
// answers, so it must not outlive the message or the call.
class PbfSource final : public EditSource {
 public:
  PbfSource(PbfFeatureReader reader, const PbfFeatures& features, const LayerHeader* header, const ApplyEditsCall& call)
      : m_reader(std::move(reader)), m_features(features), m_answers(call.answers) {
    if (header) spatialReference = ReferenceOf(*header);
    // This may stay null: the service's own reference, which DefaultReference would give for
    // decoding, is not reported as one that the input named.
    if (!spatialReference) spatialReference = call.parameters.inSR;
  }

  bool Next(DataObject* row) override { return ReadNext(&PbfFeatureReader::Read, row); }
  bool NextKeys(DataObject* row) override { return ReadNext(&PbfFeatureReader::ReadAttributes, row); }
  void Rewind() override { m_next = 0; }

 private:
  // Both reader methods must have the same signature, as one pointer type carries either of them.
  bool ReadNext(decltype(&PbfFeatureReader::Read) read, DataObject* row) {
    if (m_next == m_features.size()) return false;
    // m_next moves on before the reader runs. If the feature at index 0 fails, PlaceText then
    // counts it as 1, and a further call goes on with index 1.
    m_answers.Answering([&] { (m_reader.*read)(m_features[m_next++], row); }, [&] { return PlaceText(m_next); });
    return true;
  }

  PbfFeatureReader m_reader;
  const PbfFeatures& m_features;
  const EditAnswers& m_answers;
  int m_next = 0;
};

std::vector<SplitEdit> ReadSplits(const ApplyEditsCall& call, const LayerEdit& edit, const LayerHeader* header) {
  // Cutters cannot be decoded without the header, but an edit without splits may lack one.
  if (edit.splits_size() > 0 && !header) {
    call.answers.RefuseWithText(
        400, "Missing layer header information for parsing splits geometry in PBF applyEdits request.");
  }
  std::vector<SplitEdit> splits;
  for (const kelvoPBuffer::Split& sent : edit.splits()) {
    Shape shape;
    if (!DecodeShape(header, sent.cutter(), DefaultReference(call), &shape)) Fail(E_FAIL, "A split needs a geometry.");
    // A split without an object id goes on as -1; a cutter that cannot be decoded has already
    // ended the request.
    splits.push_back({sent.has_object_id() ? sent.object_id() : -1, MakeGeometry(std::move(shape))});
  }
  return splits;
}

template <class File>
void AddFiles(const char* key, const RepeatedPtrField<File>& files, IJSONObject* edits) {
  const ComPtr<IJSONArray> array = edits->AddArray(key);
  for (const File& file : files) array->Put(ToJSON(file));
}

// These two give the edits in the form that a request in JSON has them, and null for none.
ComPtr<IJSONObject> ReadAttachmentEdits(const LayerEdit& edit) {
  // Null stands for no attachment edits at all, which ReadChanges relies on when it checks
  // useGlobalIds.
  if (edit.added_attachments_size() + edit.updated_attachments_size() + edit.deleted_attachments_size() == 0) {
    return nullptr;
  }
  ComPtr<IJSONObject> edits = MakeJSONObject();
  // Once there is any edit, all three arrays are written, even when empty. A single deleted
  // attachment gives empty adds and updates and one entry in deletes.
  AddFiles(c_adds, edit.added_attachments(), edits);
  AddFiles(c_updates, edit.updated_attachments(), edits);
  const ComPtr<IJSONArray> deletes = edits->AddArray(c_deletes);
  for (const String& globalId : edit.deleted_attachments()) deletes->Put(globalId);
  return edits;
}

ComPtr<IJSONObject> ReadAssetMapEdits(const LayerEdit& edit) {
  if (edit.added_asset_maps_size() + edit.updated_asset_maps_size() == 0) return nullptr;
  ComPtr<IJSONObject> edits = MakeJSONObject();
  AddFiles(c_adds, edit.added_asset_maps(), edits);
  AddFiles(c_updates, edit.updated_asset_maps(), edits);
  return edits;
}

// The layer comes first because the reader is made for it. The reader is then copied into each
// source, so it may end with this method, while `edit` and `header` must stay.
TableChanges ReadChanges(const ApplyEditsCall& call, const LayerEdit& edit, const LayerHeader* header) {
  TableChanges changes;
  changes.layer = FindEditedLayer(call, edit.has_layer_id() ? edit.layer_id() : -1);
  const PbfFeatureReader reader(*changes.layer, edit, header, DefaultReference(call));
  // A list without features leaves a null source, as in the JSON form.
  if (edit.adds_size() > 0) changes.adds = std::make_unique<PbfSource>(reader, edit.adds(), header, call);
  if (edit.updates_size() > 0) changes.updates = std::make_unique<PbfSource>(reader, edit.updates(), header, call);
  changes.deletes.assign(edit.deleted_object_ids().begin(), edit.deleted_object_ids().end());
  changes.deletesGlobalIds.assign(edit.deleted_global_ids().begin(), edit.deleted_global_ids().end());
  CheckDeletes(call, changes);
  changes.splits = ReadSplits(call, edit, header);
  changes.assetMaps = ReadAssetMapEdits(edit);
  changes.attachments = ReadAttachmentEdits(edit);
  // A null test is enough here, since ReadAttachmentEdits returns an object only if there is at
  // least one edit.
  if (changes.attachments && !call.parameters.useGlobalIds) Fail(RefuseParameter(E_INVALIDARG, "attachments"));
  return changes;
}

// What the first reading of an upload finds worth a line in the log.
struct Oddities {
  int passedOver = 0;
  std::vector<int32_t> layersWithSeveralReferences;
};

// At the level of a layer only the first edit counts. One without a header has the first of its layer in the message.
void ReadMessage(const ApplyEditsCall& call, const kelvoPBuffer::LayerEditCollection& message,
                 const ChangeVisitor& visit, Oddities* oddities) {
  // For a layer request, a message with three edits gives a count of 1 and adds 2 to passedOver.
  // At the level of the service all three are visited.
  const int count = call.layer ? std::min(message.layer_edits_size(), 1) : message.layer_edits_size();
  if (oddities) oddities->passedOver += message.layer_edits_size() - count;
  // The map holds pointers into this message and ends with it, so a header is not carried over to
  // the next message.
  std::map<int32_t, const LayerHeader*> firstHeaders;
  for (int i = 0; i < count; ++i) {
    const LayerEdit& edit = message.layer_edits(i);
    // A new layer id gets a null entry. If the edits of layer 4 come with header A, with none, and
    // with header B, they use A, A and B, and A remains the first for the comparison. An edit that
    // precedes the first header of its layer gets null.
    const LayerHeader*& first = firstHeaders[edit.layer_id()];
    const LayerHeader* const header = edit.has_header() ? &edit.header() : first;
    if (!first) first = header;
    // Neither pointer is null once they differ, because a header that is present has filled an
    // empty `first`. WillLog comes before the comparison to spare reading both references when
    // nothing would be logged.
    if (oddities && header != first && WillLog(kLogStep) && !SameReference(ReferenceOf(*first), ReferenceOf(*header))) {
      oddities->layersWithSeveralReferences.push_back(edit.layer_id());
    }
    visit(ReadChanges(call, edit, header));
  }
}

// One message at a time is in memory.
void ReadUpload(const ApplyEditsCall& call, IStream* stream, const ChangeVisitor& visit, Oddities* oddities) {
  // The earlier reading leaves the stream at its end, so each run must go back to the start.
  ThrowIfFailed(stream->Seek(0, SeekFrom::start));
  kelvoPBuffer::LayerEditCollection message;
  const auto readNext = [&] {
    bool isRead = false;
    // Success with isRead false is the end of the upload; a failure is logged and answered.
    // ReadMessage runs outside this guard, so a refusal by the checks or the visitor is not
    // reported as a failed deserialization.
    if (Succeeded(Guarded([&] { isRead = ReadDelimited(stream, &message); }))) return isRead;
    const String text =
        Format("ApplyEdits Request PBF Deserialization Failed. UploadID: {%s}", call.parameters.editsUploadId);
    LogError(call.answers.Method(), text);
    call.answers.RefuseWithText(500, text);
  };
  while (readNext()) ReadMessage(call, message, visit, oddities);
}

}  // namespace

// The file is read twice: the engine must know all layers, and all refusals be made, before the first row is written.
GatheredEdits GatherPbfEdits(const ApplyEditsCall& call) {
  GatheredEdits edits;
  const String& id = call.parameters.editsUploadId;
  ComPtr<IStream> stream;
  if (Failed(GuardedOut(&stream, [&] { return OpenUpload(id, &edits.uploadSize); }))) {
    call.answers.RefuseWithText(400, "Failed to load PBF uploadID: %s", id);
  }
  Oddities oddities;
  // The changes are built and checked in full, but only the layer id is kept, one for each visit
  // and so in the order of the feed. A layer with two edits is listed twice.
  ReadUpload(
      call, stream, [&](const TableChanges& changes) { edits.layerIds.push_back(changes.layer->id); }, &oddities);
  for (const int32_t layerId : oddities.layersWithSeveralReferences) {
    LogStep(call.answers.Method(), "More than one Spatial Reference detected for Layer : %ld", layerId);
  }
  if (oddities.passedOver > 0) {
    // This is logged but does not stop the request: the edits that count still go into the feed.
    LogError(call.answers.Method(),
             "%d layer edits of uploadID %s were passed over: a layer takes the first of each message.",
             oddities.passedOver, id);
  }
  // The stream is captured by value and stays open with the feed, but `call` is captured by
  // reference and must outlive it. Null oddities keep the second reading from counting again.
  edits.feed = [&call, stream](const ChangeVisitor& visit) { ReadUpload(call, stream, visit, nullptr); };
  return edits;
}

}  // namespace orvane
