/*
 * Reads delimited messages from a PBF stream and hands out the rows of those edits that name the
 * source layer. ReadRow takes the next row of the current edit, FindNextEdit goes on to the next
 * edit when that one is used up, and ReadMessage replaces the message when it has no edits left.
 * m_edit and m_header point into m_message, so they hold only until it is cleared.
 */
#include "com/stream.h"
#include "edit/append/appender.h"
#include "edit/pbf_features.h"
#include "geodatabase/features.pb.h"
#include "layer/query_preparation.h"

namespace orvane {
namespace {

using kelvoPBuffer::LayerEdit;

// Holds one message at a time. Of each edit of the source layer come the updates, if wanted, then the adds.
class PBFAppender final : public Appender {
 public:
  PBFAppender(const AppendContext& context, IStream* stream)
      : Appender(context),
        m_stream(stream),
        m_sourceId(context.sourceId < 0 ? context.targetLayerId : context.sourceId),
        m_fieldMap(BuildFieldMap(context)),
        m_mapReference(MapReferenceOf(Target())) {}

  bool HasPassedOverEdits() const override { return m_hasPassedOverEdits; }

 private:
  void Start() override {
    m_message.Clear();
    m_hasPassedOverEdits = false;
    // Equal feature counters and an empty message make the next ReadRow start with a new message.
    m_nextEdit = m_nextFeature = m_featureCount = 0;
    ThrowIfFailed(m_stream->Seek(0, SeekFrom::start));
  }

  bool ReadRow(DataObject* row) override {
    // A loop, since an edit of the source layer may have no wanted rows, such as one of updates
    // only while these are not wanted.
    while (m_nextFeature == m_featureCount) {
      if (!FindNextEdit()) return false;
    }
    const int position = m_nextFeature++;
    // With 2 updates and 3 adds the count is 5 and firstAdd 2, so position 3 is add 1; without
    // updates the count is 3 and firstAdd 0.
    const int firstAdd = m_featureCount - m_edit->adds_size();
    m_reader->Read(position < firstAdd ? m_edit->updates(position) : m_edit->adds(position - firstAdd), row);
    return true;
  }

  bool FindNextEdit() {
    do {
      while (m_nextEdit >= m_message.layer_edits_size()) {
        if (!ReadMessage()) return false;
      }
      m_edit = &m_message.layer_edits(m_nextEdit++);
    } while (IsPassedOver(*m_edit));
    if (m_edit->has_header()) m_header = &m_edit->header();
    m_reader.emplace(Target(), *m_edit, m_header, m_mapReference, &m_fieldMap);
    m_nextFeature = 0;
    m_featureCount = m_edit->adds_size() + (m_context.includeUpdates ? m_edit->updates_size() : 0);
    return true;
  }

  bool IsPassedOver(const LayerEdit& edit) {
    // An edit without an id must not match by the default value of the field.
    const bool isForeign = !edit.has_layer_id() || edit.layer_id() != m_sourceId;
    const bool hasRows = edit.adds_size() > 0 || edit.updates_size() > 0;
    // An own edit that has only updates counts as passed over when updates are not wanted.
    const bool isRead = !isForeign && (edit.adds_size() > 0 || m_context.includeUpdates);
    m_hasPassedOverEdits = m_hasPassedOverEdits || (hasRows && !isRead);
    return isForeign;
  }

  bool ReadMessage() {
    m_message.Clear();
    m_header = nullptr;
    m_nextEdit = 0;
    bool isRead = false;
    const HRESULT result = Guarded([&] { isRead = ReadDelimited(m_stream, &m_message); });
    if (Failed(result)) Fail(result, "A message of the PBF source is cut off or malformed.");
    // Another kind of message leaves nothing but unknown fields.
    if (m_message.layer_edits_size() == 0 && m_message.ByteSizeLong() > 0) m_hasPassedOverEdits = true;
    return isRead;
  }

  const ComPtr<IStream> m_stream;
  const int32_t m_sourceId;
  const FieldMap m_fieldMap;
  const ComPtr<ISpatialReference> m_mapReference;

  kelvoPBuffer::LayerEditCollection m_message;
  // It holds for the later edits of its message too.
  const kelvoPBuffer::LayerHeader* m_header = nullptr;
  const LayerEdit* m_edit = nullptr;
  std::optional<PbfFeatureReader> m_reader;
  int m_nextEdit = 0, m_nextFeature = 0, m_featureCount = 0;
  bool m_hasPassedOverEdits = false;
};

}  // namespace

AppenderPtr OpenPbfAppender(const AppendContext& context, const path& file) {
  const ComPtr<IStream> stream = OpenFile(file.native());
  return std::make_unique<PBFAppender>(context, stream);
}

}  // namespace orvane
