#pragma once

#include "module/data_object.h"

namespace orvane {

// The rows of an add or update, one at a time, so that nobody has to hold them all.
class EditSource {
 public:
  virtual ~EditSource() = default;

  // False at the end; a failure fails the whole edit. `row` still holds the row before, whose objects the source may
  // fill again: the operations neither keep nor change them. A row without geometry leaves the stored shape alone.
  virtual bool Next(DataObject* row) = 0;
  // The same where only the object id and the global id are looked at, so a source may spare itself the rest.
  virtual bool NextKeys(DataObject* row) { return Next(row); }
  // Back to the first row. An update reads the keys of all rows first, then the rows.
  virtual void Rewind() = 0;

  // Of shapes that name none; null or unknown: the map's.
  ComPtr<ISpatialReference> spatialReference;
  // Of the dates; null: UTC, as all that comes over REST.
  ComPtr<ITimeReference> timeReference;
};

// Over rows in memory, which must outlive it.
class DataObjectsSource final : public EditSource {
 public:
  explicit DataObjectsSource(const DataObjects& rows) : m_rows(rows.objects) {
    spatialReference = rows.spatialReference;
    timeReference = rows.timeReference;
  }

  bool Next(DataObject* row) override {
    if (m_next == m_rows.size()) return false;
    *row = m_rows[m_next++];
    return true;
  }
  void Rewind() override { m_next = 0; }

 private:
  const DataObjectArray& m_rows;
  size_t m_next = 0;
};

}  // namespace orvane
