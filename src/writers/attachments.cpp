/*
 * Writes the answer of an attachment query as JSON: the layer's key fields, then the attachments
 * grouped by parent row. It goes through the attachments once and opens or closes a group as the
 * parent changes, so rows of one parent must be neighbours to share a group. AttachmentInfoWriter
 * writes the single entries and lets the columns of the attachment table decide which members
 * appear.
 */
#include "writers/attachments.h"

#include <set>

#include "host/environment.h"
#include "json/document.h"
#include "json/vocabulary.h"
#include "layer/graphic_feature_layer.h"
#include "writers/feature_set_members.h"

namespace orvane {

namespace {

// Describes the object id and global id fields. A name that is empty or not found in the table is
// passed over, so the array can have fewer than two entries.
void WriteKeyFields(JSONWriter& writer, const GraphicFeatureLayer& layer) {
  const TableInfoPtr table = layer.source.table->Info();
  writer.StartArray("fields");
  for (const String& name : {layer.fields.oidPropName, layer.fields.globalIdPropName}) {
    const int position = name.empty() ? -1 : table->fields.Find(name);
    if (position < 0) continue;
    const Field& field = table->fields[position];
    writer.StartObject();
    writer.Write(c_name, field.name);
    writer.Write(c_type, GetFieldTypeName(field.type));
    writer.Write("alias", field.alias.empty() ? field.name : field.alias);
    writer.Write("domain", field.domain ? Variant(field.domain->name) : Variant::Null());
    writer.Write("defaultValue", field.defaultValue);
    writer.EndObject();
  }
  writer.EndArray();
}

class AttachmentInfoWriter {
 public:
  // The table's description and the layer's address are the same for each attachment, so they are
  // fetched once here. Writer and options are held by reference and must outlive this object.
  AttachmentInfoWriter(JSONWriter& writer, const GraphicFeatureLayer& layer, const AttachmentAnswerOptions& options,
                       std::string_view serviceUrl)
      : m_writer(writer),
        m_options(options),
        m_table(layer.attachments.table->Info()),
        m_layerUrl(Format("%s/%d", serviceUrl, layer.id)) {}

  void Write(const Attachment& info) {
    m_writer.StartObject();
    WriteProperty("id", AttachmentRole::AttachmentId, info.id);
    WriteProperty("globalId", AttachmentRole::GlobalId, info.globalId);
    WriteProperty("name", AttachmentRole::Name, info.name);
    WriteProperty("contentType", AttachmentRole::ContentType, info.contentType);
    WriteProperty("size", AttachmentRole::Size, info.size);
    WriteProperty("keywords", AttachmentRole::Keywords, info.keywords);
    if (m_options.returnMetadata) WriteExif(info.exifInfo);
    // The parent's id comes before the attachment's own. For layer 3, parent 17 and attachment 4
    // the address ends in /3/17/attachments/4.
    if (m_options.returnUrl) m_writer.Write("url", Format("%s/%d/attachments/%d", m_layerUrl, info.parentId, info.id));
    m_writer.EndObject();
  }

 private:
  // Under the standard key and under the name of its column; not at all where the table has no such column.
  void WriteProperty(std::string_view key, AttachmentRole role, const auto& value) {
    const int position = RoleOf(m_table->fields, role);
    if (position < 0) return;
    m_writer.Write(key, value);
    // If the column is called like the key, the value is written once, since a second member of
    // that name would be a duplicate.
    if (const String& column = m_table->fields[position].name; column != key) m_writer.Write(column, value);
  }

  void WriteExif(std::string_view text) {
    if (text.empty()) return;
    // Text that does not parse as a JSON array is left out without failing the answer; the other
    // members of the attachment are still written.
    if (const ComPtr<IJSONArray> exif = TryParseJSON<IJSONArray>(text))
      WriteProperty("exifInfo", AttachmentRole::ExifInfo, exif);
  }

  JSONWriter& m_writer;
  const AttachmentAnswerOptions& m_options;
  const TableInfoPtr m_table;
  const String m_layerUrl;
};

// Parent id and global id are taken from the first attachment written to the group. EndGroup must
// follow to close the array and object opened here.
void StartGroup(JSONWriter& writer, const Attachment& first) {
  writer.StartObject();
  writer.Write("parentObjectId", first.parentId);
  writer.Write(c_parentGlobalId, first.parentGlobalId);
  writer.StartArray("attachmentInfos");
}

void EndGroup(JSONWriter& writer) {
  writer.EndArray();
  writer.EndObject();
}

}  // namespace

void WriteQueryAttachmentsResult(const GraphicFeatureLayer& layer, std::span<const Attachment> infos,
                                 const AttachmentAnswerOptions& options, JSONWriter& writer) {
  // Tested first, because the constructor of AttachmentInfoWriter uses this table.
  if (!layer.attachments.table) Fail(E_FAIL);
  const String serviceUrl = ServiceUrl("Orvane");
  // The address is needed for attachments only, so an empty result is answered even without one.
  // Both failures come before StartObject, while nothing has been written.
  if (!infos.empty() && serviceUrl.empty()) Fail(E_FAIL);
  AttachmentInfoWriter infoWriter(writer, layer, options, serviceUrl);

  writer.StartObject();
  WriteKeyFields(writer, layer);
  writer.StartArray("attachmentGroups");
  // The views point into the caller's attachments, which stay in place during the call. The set
  // covers the whole answer, not one group.
  std::set<std::string_view> keywords;
  std::optional<int64_t> openParent;
  for (const Attachment& info : infos) {
    // Parents 5, 5, 9 give two groups, while 5, 9, 5 give three, because a closed group is not
    // opened again.
    if (openParent && *openParent != info.parentId) {
      EndGroup(writer);
      openParent.reset();
    }
    // Stands between closing the old group and opening the next. If all attachments of a parent
    // repeat keywords already seen, no empty group is written for it.
    if (options.returnDistinctKeywords && !keywords.insert(info.keywords).second) continue;
    if (!openParent) StartGroup(writer, info);
    openParent = info.parentId;
    infoWriter.Write(info);
  }
  // The loop closes a group when the next parent arrives, so the last one is still open here,
  // unless nothing was written after the last close.
  if (openParent) EndGroup(writer);
  writer.EndArray();
  if (options.exceededTransferLimit) writer.Write(c_exceededTransferLimit, true);
  writer.EndObject();
}

}  // namespace orvane
