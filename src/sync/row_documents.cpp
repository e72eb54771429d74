/*
 * Writes rows and attachments as JSON and holds the writer that they go to. A ResultDocument is
 * opened first, its Writer is passed to the functions that add elements, and Finish closes it.
 * Attachment files made on the way become companions in ResultFiles.
 */
#include "sync/row_documents.h"

#include "geodatabase/each_row.h"
#include "layer/graphic_feature_layer.h"
#include "module/logged_step.h"
#include "sync/result_files.h"
#include "writers/cursor_answers.h"

namespace orvane {

void WriteFeatures(const GraphicFeatureLayer& layer, ICursor& rows, QueryFilter filter, JSONWriter& writer,
                   const Work<void(int64_t id)>& beforeRow) {
  const ShapeParameters shapes{.returnZ = true, .returnM = true, .multipatchOption = MultipatchOption::EmbedMaterials};
  RowLayout layout = LayOutRows(layer, &rows, filter, {.shapes = shapes});
  FeatureJSON features(writer, *layout.format.presentedFields, layout.format, std::move(layout.hook));
  ForEachRow(rows, [&](const Cell* row, int64_t id) {
    // The callback is optional and runs before anything of this row's feature is written.
    if (beforeRow) beforeRow(id);
    features.Write(row);
  });
}

void TraceSerializeRow() {
  LogTrace("ReplicationJSONSerializer::SerializeRow", "Begin ReplicationJSONSerializer.SerializeRow method.");
}

void WriteAttachment(const GraphicFeatureLayer& layer, const Attachment& attachment, ResultFiles* files,
                     JSONWriter& writer) {
  IAttachments& manager = *layer.attachments.manager;
  if (!files) return manager.WriteJSON(attachment, {}, {}, writer);
  const path file = files->NewCompanion("_opx_qvRep_attach", ExtensionOf(attachment.contentType));
  // The entry gets the address before the file is delivered. Both come from the same file name, so
  // they agree.
  manager.WriteJSON(attachment, file.native(), files->UrlOf(file.filename().native()), writer);
}

void ResultDocument::Open(ResultFiles& files, bool asFile, std::string_view prefix) {
  if (!asFile) {
    m_writer.emplace();
    return;
  }
  m_file = files.NewFile(prefix, "json");
  m_stream = Logged([&] { return CreateFile(m_file.native()); }, "ResultDocument::Open",
                    "Failed to open file (%s) to write.", m_file.native());
  m_writer.emplace(m_stream);
}

void ResultDocument::Finish() {
  // The writer ends before the commit, so that its last text is in the stream by then. A document
  // in the answer has no stream to commit.
  m_writer->Finish();
  if (m_stream) ThrowIfFailed(m_stream->Commit());
}

}  // namespace orvane
