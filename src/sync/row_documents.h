#pragma once

// Rows and attachments of a layer as elements of a JSON array, for the documents of replicas and of changes. They come
// out as a query gives them: published fields only, and script made harmless.

#include <optional>

#include "base/files.h"
#include "com/work.h"
#include "geodatabase/attachments.h"
#include "geodatabase/cursor.h"
#include "geodatabase/filter.h"
#include "json/writer.h"
#include "module/platform.h"

namespace orvane {

class GraphicFeatureLayer;
class ResultFiles;

// Each row of the cursor as a feature, with Z and M values. Of the filter that made the cursor it reads the sub-fields
// and the output reference.
void WriteFeatures(const GraphicFeatureLayer& layer, ICursor& rows, QueryFilter filter, JSONWriter& writer,
                   const Work<void(int64_t id)>& beforeRow = {});

// The trace has a line for each changed row that goes out.
void TraceSerializeRow();

// With `files`, the bytes go into a file of their own that is delivered with the document, and the entry has its
// address; else they stand in the entry.
void WriteAttachment(const GraphicFeatureLayer& layer, const Attachment& attachment, ResultFiles* files,
                     JSONWriter& writer);

// Where a document is written: into a file that the answer points to, or into the answer itself.
class ResultDocument {
 public:
  void Open(ResultFiles& files, bool asFile, std::string_view prefix = "_opx_qv");
  JSONWriter& Writer() { return *m_writer; }
  // Makes it whole. After a failure of the writer there is no document.
  void Finish();

  // Empty for a document in the answer, which Writer().TakeText() gives.
  const path& File() const { return m_file; }

 private:
  path m_file;
  ComPtr<IStream> m_stream;
  std::optional<JSONWriter> m_writer;
};

}  // namespace orvane
