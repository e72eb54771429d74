/*
 * Fills each batch by asking the source for rows through ReadRow until it holds kBatchSize of them
 * or the source ends.
 */
#include "edit/append/appender.h"

namespace orvane {

void Appender::Rewind() {
  m_rowsRead = 0;
  Start();
}

bool Appender::GetNextBatch(DataObjects* batch) {
  batch->objects.resize(kBatchSize);
  size_t count = 0;
  for (DataObject& row : batch->objects) {
    row.state = Target().IsTable() ? ObjectState::DataObject : ObjectState::Feature;
    row.geometry.Reset();
    if (!row.properties) ThrowIfFailed(CreatePropertySet(row.properties.Out()));
    row.properties->RemoveAll();
    if (!ReadRow(&row)) break;
    if (!batch->spatialReference && row.geometry) batch->spatialReference = row.geometry->Get().reference;
    ++count;
  }
  // Cuts off the slot of the failed read and the unused ones behind it.
  batch->objects.resize(count);
  m_rowsRead += count;
  return count > 0;
}

}  // namespace orvane
