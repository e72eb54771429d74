#pragma once

#include <memory>

#include "base/files.h"
#include "edit/append/append_context.h"
#include "module/data_object.h"

// The sources of an append, one for each format.
namespace orvane {

// Reads the source of an append as rows of one target layer, a batch at a time.
class Appender {
 public:
  static constexpr size_t kBatchSize = 1000;

  explicit Appender(const AppendContext& context) : m_context(context) {}
  virtual ~Appender() = default;

  // Before the first batch, and again to start afresh.
  void Rewind();
  // False when nothing is left; a source that breaks off is a failure, never an end. The objects that `batch` holds
  // are filled again.
  bool GetNextBatch(DataObjects* batch);

  const GraphicFeatureLayer& Target() const { return *m_context.targetLayer; }
  int64_t RowsRead() const { return m_rowsRead; }
  // Whether the source, as far as it is read, holds edits that are not for the target: then it is not empty.
  virtual bool HasPassedOverEdits() const { return false; }
  // For a refusal; empty where the rows may differ.
  virtual String ColumnNames() const { return {}; }

 protected:
  virtual void Start() = 0;
  // `row` comes with empty properties and no geometry. False at the end, and from then on.
  virtual bool ReadRow(DataObject* row) = 0;

  const AppendContext m_context;

 private:
  int64_t m_rowsRead = 0;
};

using AppenderPtr = std::unique_ptr<Appender>;

// The file must stay while its reader lives. A geodatabase is a folder or a GeoPackage.
AppenderPtr OpenGeodatabaseAppender(const AppendContext& context, const path& geodatabase);
AppenderPtr OpenCsvAppender(const AppendContext& context, const path& file);
AppenderPtr OpenPbfAppender(const AppendContext& context, const path& file);

}  // namespace orvane
