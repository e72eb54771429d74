#include "edit/append/appender.h"

namespace orvane {

HRESULT Appender::Rewind() {
  m_rowsRead = 0;
  return Start();
}

HRESULT Appender::GetNextBatch(DataObjects* batch) {
  batch->timeReference = m_context.timeReference;
  batch->objects.resize(kBatchSize);
  size_t count = 0;
  for (DataObject& row : batch->objects) {
    row.state = Target().IsTable() ? ObjectState::DataObject : ObjectState::Feature;
    row.geometry.Reset();
    if (!row.properties) RETURN_IF_FAILED(CreatePropertySet(row.properties.Out()));
    row.properties->RemoveAll();
    const HRESULT read = ReadRow(&row);
    RETURN_IF_FAILED(read);
    if (read == S_FALSE) break;
    if (!batch->spatialReference && row.geometry) batch->spatialReference = row.geometry->Get().reference;
    ++count;
  }
  batch->objects.resize(count);
  m_rowsRead += count;
  return count > 0 ? S_OK : S_FALSE;
}

}  // namespace orvane
