#include "layer/graphic_feature_layer.h"
#include "layer/output_encoding.h"
#include "request/request_codes.h"
#include "writers/json_serializer.h"
#include "writers/row_layout.h"

namespace orvane {

namespace {

// Fields are found by name, so rows of a history come out with the layer's own.
class EditedRowWriter {
 public:
  HRESULT Init(JSONWriter& writer, const GraphicFeatureLayer& layer, const FeatureOptions& featureOptions,
               const EditedRowOptions& options) {
    m_target = options.spatialReference;
    FeatureFormat format;
    format.shape = ShapeOutputFor(layer, featureOptions, m_target ? m_target : layer.geometry.spatialReference);
    // Of the ways to simplify a multipatch, edits know only its box.
    if (MultipatchOption{format.shape.multipatchOption} != MultipatchOption::BoundingBoxMultipatch)
      format.shape.multipatchOption = 0;
    format.writeBlobs = true;
    format.applyScale = options.applyScale;
    RowHook hook;
    RETURN_IF_FAILED(MakeOutputHook(layer, layer.fields.published, options.timeReference, &hook));
    m_features.emplace(writer, layer.fields.published, format, std::move(hook));
    return S_OK;
  }

  HRESULT Write(IRow* row) {
    if (!row) return E_POINTER;
    if (m_target) RETURN_IF_FAILED(row->ProjectShape(m_target));
    return m_features->Write({}, row);
  }

 private:
  ComPtr<ISpatialReference> m_target;
  std::optional<FeatureJSON> m_features;
};

}  // namespace

HRESULT JSONSerializerZRN::WriteEditedRows(std::string_view key, std::span<const ComPtr<IRow>> rows,
                                           const EditedRowOptions& options) {
  if (rows.empty()) return E_FAIL;
  EditedRowWriter features;
  RETURN_IF_FAILED(features.Init(m_writer, m_layer, m_options, options));
  m_writer.StartArray(key);
  for (const ComPtr<IRow>& row : rows) RETURN_IF_FAILED(features.Write(row));
  m_writer.EndArray();
  return m_writer.Result();
}

HRESULT JSONSerializerZRN::WriteUpdatedRows(std::string_view key, std::span<const RowPair> pairs,
                                            const EditedRowOptions& options) {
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
