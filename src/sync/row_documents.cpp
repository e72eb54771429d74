#include "sync/row_documents.h"

#include "geodatabase/each_row.h"
#include "layer/graphic_feature_layer.h"
#include "module/log.h"
#include "sync/result_files.h"
#include "writers/row_layout.h"

namespace orvane {

HRESULT WriteFeatures(const GraphicFeatureLayer& layer, ICursor* rows, QueryFilter filter, JSONWriter& writer,
                      const std::function<void(int64_t id)>& beforeRow) {
  RowLayout layout;
  RETURN_IF_FAILED(CreateTimeReference("UTC", filter.timeReference.Out()));
  RETURN_IF_FAILED(LayOutRows(layer, rows, filter, {.returnZ = true, .returnM = true}, &layout));
  FeatureJSON features(writer, *layout.format.presentedFields, layout.format, std::move(layout.hook));
  RETURN_IF_FAILED(ForEachRow(rows, [&](const Cell* row, int64_t id) {
    if (beforeRow) beforeRow(id);
    return features.Write(row);
  }));
  return writer.Result();
}

void TraceSerializeRow() {
  LogTrace("ReplicationJSONSerializer::SerializeRow", "Begin ReplicationJSONSerializer.SerializeRow method.");
}

HRESULT WriteAttachment(const GraphicFeatureLayer& layer, const Attachment& attachment, ResultFiles* files,
                        JSONWriter& writer) {
  if (!files) return layer.attachments.manager->WriteJSON(attachment, {}, {}, writer);
  const path file = files->NewCompanion("_opx_qvRep_attach", ExtensionOf(attachment.contentType));
  return layer.attachments.manager->WriteJSON(attachment, file.native(), files->UrlOf(file.filename().native()),
                                              writer);
}

HRESULT ResultDocument::Open(ResultFiles& files, bool asFile, std::string_view prefix) {
  if (!asFile) {
    m_writer.emplace();
    return S_OK;
  }
  m_file = files.NewFile(prefix, "json");
  if (const HRESULT created = CreateFile(m_file.native(), m_stream.Out()); Failed(created)) {
    return Logged(created, "ResultDocument::Open", "Failed to open file (%s) to write.", m_file.native());
  }
  m_writer.emplace(m_stream);
  return S_OK;
}

HRESULT ResultDocument::Finish() {
  RETURN_IF_FAILED(m_writer->Finish());
  return m_stream ? m_stream->Commit() : S_OK;
}

}  // namespace orvane
