#include "writers/edited_row_writer.h"

#include "layer/graphic_feature_layer.h"
#include "layer/output_encoding.h"
#include "map/query_parameters.h"
#include "writers/row_layout.h"

namespace orvane {

HRESULT EditedRowWriter::Init(JSONWriter& writer, const GraphicFeatureLayer& layer,
                              const FeatureOptions& featureOptions, const EditedRowOptions& options) {
  m_target = options.spatialReference;
  FeatureFormat format;
  format.shape = ShapeOutputFor(layer, featureOptions, m_target ? m_target : layer.geometry.spatialReference);
  // Of the ways to simplify a multipatch, edits know only its box.
  if (MultipatchOption{format.shape.multipatchOption} != MultipatchOption::BoundingBoxMultipatch)
    format.shape.multipatchOption = static_cast<int32_t>(MultipatchOption::EmbedMaterials);
  format.writeBlobs = true;
  format.applyScale = options.applyScale;
  RowHook hook;
  RETURN_IF_FAILED(MakeOutputHook(layer, layer.fields.published, options.timeReference, &hook));
  m_features.emplace(writer, layer.fields.published, format, std::move(hook));
  return S_OK;
}

HRESULT EditedRowWriter::Write(IRow* row) {
  if (!row) return E_POINTER;
  if (m_target) RETURN_IF_FAILED(row->ProjectShape(m_target));
  return m_features->Write({}, row);
}

}  // namespace orvane
