#pragma once

#include <memory>
#include <string_view>
#include <vector>

#include "geodatabase/history.h"
#include "geodatabase/replicas.h"
#include "geodatabase/workspace.h"

// A delta is a GeoPackage of changes, the same for uploads, downloads and result files: for each class the tables
// T_<NAME>_Inserts, _Updates and _Deletes, and the rows that were refused. Rows are known by their global ids alone.
namespace kelvo {

inline constexpr std::string_view kDeltaExtension = ".geodatabase";
// A column of uploaded rows: a JSON array of the fields that the client set; null or absent for all.
inline constexpr std::string_view kChangedFields = "kelvo_changed";
// The column of the tables of deletes.
inline constexpr std::string_view kDeletedGlobalId = "GlobalID";

struct DeltaHeader {
  String replica;
  Moment serverGen = -1, siblingGen = -1;
  SyncDirection direction = SyncDirection::Download;
  SyncTarget target = SyncTarget::Client;
};

struct DeltaTable {
  int32_t id = 0;       // given by the writer
  String name, parent;  // stored in upper case; the parent is that of an attachment table
  DatasetType datasetType = DatasetType::Table;
  int32_t layerId = -1;
  bool isAttachment = false;
  Moment serverGen = -1, siblingGen = -1;
  int64_t lastChange = 0;  // how far the upload of a replica file reaches in its log
  // Another program had saved the replica file's table over itself: its inserts are all that it has. `lacked` are the
  // fields that were missing.
  bool isWhole = false;
  std::vector<String> lacked = {};
};

// What came of one uploaded row. Code 0 with an object id: it was added.
struct DeltaResult {
  String globalId;
  int64_t objectId = -1;
  int32_t code = 0;
  String description;
  Change kind = Change::Insert;

  bool IsRefusal() const { return objectId < 0; }
};

// Takes the rows of one table of a delta as they are: nothing is checked or filled in.
class DeltaRows {
 public:
  // A cell for each field. A shape is stored bytes in the table's reference, or in the one `projector` starts from.
  virtual void Add(const Cell* cells, const Projector* projector = nullptr) = 0;

 protected:
  ~DeltaRows() = default;
};

// The file is complete after Close; a writer that is destroyed before removes it.
class DeltaWriter {
 public:
  // E_FAIL when the file exists.
  DeltaWriter(std::string_view path, const DeltaHeader& header);
  ~DeltaWriter();

  // Lists the table; a name that is listed already keeps its record.
  void AddTable(const DeltaTable& table);
  // Lists it and makes the table of that kind, at the first call; the rows live as long as the writer. Deletes take no
  // `fields`: their cells are object id and global id. A null object id gets the next free one.
  DeltaRows& AddRows(const DeltaTable& table, Change kind, const Fields* fields, ISpatialReference* reference);
  void AddResult(const DeltaTable& table, const DeltaResult& result);
  // `script` applies the delta to a replica file.
  void Close(std::string_view script = {});

 private:
  struct File;
  std::unique_ptr<File> m_file;
};

class DeltaReader {
 public:
  // A file or a geodatabase folder, read as OpenUntrustedWorkspace does. E_INVALIDARG: it is no delta, or a replica
  // file in place of its delta.
  void Open(std::string_view path);

  const DeltaHeader& Header() const { return m_header; }
  // In order of id.
  const std::vector<DeltaTable>& Tables() const { return m_tables; }
  // Null when it is not listed.
  const DeltaTable* Find(std::string_view table) const;
  // Null: none of that kind.
  ComPtr<ITable> GetRows(std::string_view table, Change kind) const;
  std::vector<DeltaResult> GetResults(std::string_view table) const;

 private:
  void ReadWholeTables();

  ComPtr<IWorkspace> m_workspace;
  DeltaHeader m_header;
  std::vector<DeltaTable> m_tables;
};

}  // namespace kelvo
