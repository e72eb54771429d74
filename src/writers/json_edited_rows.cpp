/*
 * Writes lists of edited rows as JSON features and reports failure through HRESULT. Each list
 * prepares one EditedRowWriter, whose Init must succeed before the array is opened, and ends with
 * the writer's own result.
 */
#include "writers/edited_row_writer.h"
#include "writers/json_serializer.h"

namespace orvane {

HRESULT JSONSerializerZRN::WriteEditedRows(std::string_view key, std::span<const ComPtr<IRow>> rows,
                                           const EditedRowOptions& options) {
  if (rows.empty()) return E_FAIL;
  EditedRowWriter features;
  RETURN_IF_FAILED(features.Init(m_writer, m_layer, m_options, options));
  m_writer.StartArray(key);
  // A failed row returns at once, with the array still open.
  for (const ComPtr<IRow>& row : rows) RETURN_IF_FAILED(features.Write(row));
  m_writer.EndArray();
  return m_writer.Result();
}

HRESULT JSONSerializerZRN::WriteUpdatedRows(std::string_view key, std::span<const RowPair> pairs,
                                            const EditedRowOptions& options) {
  // S_FALSE is a success code: nothing was written, not even the key.
  if (pairs.empty()) return S_FALSE;
  EditedRowWriter features;
  RETURN_IF_FAILED(features.Init(m_writer, m_layer, m_options, options));
  m_writer.StartArray(key);
  for (const auto& [former, current] : pairs) {
    m_writer.StartArray();
    RETURN_IF_FAILED(features.Write(former));
    RETURN_IF_FAILED(features.Write(current));
    m_writer.EndArray();
  }
  m_writer.EndArray();
  return m_writer.Result();
}

}  // namespace orvane
