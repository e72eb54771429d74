#pragma once

#include <map>
#include <vector>

#include "geodatabase/schema/catalogue.h"
#include "geodatabase/table.h"

namespace kelvo {

class Store;

// What edits do to a class as a whole: row count, last edit, extent. Gathered while a unit of work runs and written
// once, before it is saved.
class ClassEdits {
 public:
  explicit ClassEdits(Store& store) : m_store(store) {}

  // `rows` is the change of the default version's count, `box` has the shapes that were written, `gone` those that were
  // moved or deleted.
  void NoteChange(int32_t dataset, int64_t rows, const Envelope& box, const Envelope& gone = {});
  // For writes past InsertRow, UpdateRow and DeleteRow: the rows are counted anew.
  void NoteBulkChange(int32_t dataset);
  // A class whose rows have all gone begins anew.
  void ForgetExtentOfEmpty(const DatasetEntry& entry);

  // Savepoints of the store.
  void Mark();
  void EndMark(size_t depth, bool keep) noexcept;
  void Write();
  void Forget() noexcept;

  // All include what is not yet written. -1 and 0 for unknown.
  int64_t GetRowCount(const DatasetEntry& entry);
  Moment GetLastEdit(const DatasetEntry& entry);
  // As the file records it: empty where it does not.
  Envelope GetRecordedExtent(const DatasetEntry& entry);
  // Measures the shapes where the file records none.
  Envelope GetExtent(const DatasetEntry& entry);

 private:
  struct Change {
    void Add(const Change& other);

    int32_t dataset = 0;
    int64_t rows = 0;
    Envelope box, gone;
    bool recount = false;
    bool happened = true;
  };
  struct MeasuredExtent {
    int64_t dataVersion = -1;
    Envelope box;
  };

  Change Pending(int32_t dataset) const;
  Envelope ReadExtent(const DatasetEntry& entry);
  const Envelope& MeasureExtent(const DatasetEntry& entry);
  bool HasLostBorder(const DatasetEntry& entry, const Envelope& gone);
  void WriteContents(const DatasetEntry& entry, const Change& change, Moment moment);
  void WriteClassState(const DatasetEntry& entry, const Change& change, Moment moment);

  Store& m_store;
  std::vector<Change> m_changes;
  std::vector<size_t> m_marks;
  std::map<String, MeasuredExtent> m_measured;
};

}  // namespace kelvo
