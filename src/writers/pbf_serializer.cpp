/*
 * Answers with protocol buffers by giving the base's encoder the layout that LayOutRows makes.
 */
#include "writers/pbf_serializer.h"

#include "writers/row_layout.h"

namespace orvane {

HRESULT PBFSerializerZRN::Encode(const GraphicFeatureLayer& layer, ICursor* cursor, const QueryFilter& filter,
                                 const FeatureOptions& options, String* bytes) {
  RowLayout layout;
  RETURN_IF_FAILED(LayOutRows(layer, cursor, filter, options, &layout));
  // Must follow LayOutRows, which replaces the whole shape output.
  layout.format.shape.format = options.compactShapes ? ShapeFormat::Compact : ShapeFormat::Pbf;
  return FeaturePBF::Encode(cursor, layout.format, std::move(layout.hook), bytes);
}

}  // namespace orvane
