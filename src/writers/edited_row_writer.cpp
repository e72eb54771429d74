/*
 * Writes single rows as JSON features, either as a plain list or as pairs of former and current
 * state. The serializer methods build one EditedRowWriter per list, so all its rows share one
 * format and one hook, and open the array before they write to it.
 */
#include "writers/edited_row_writer.h"

#include "layer/graphic_feature_layer.h"
#include "layer/output_encoding.h"
#include "writers/cursor_answers.h"
#include "writers/json_serializer.h"

namespace orvane {

namespace {

FeatureFormat FormatOf(const GraphicFeatureLayer& layer, ShapeParameters shapes, const EditedRowOptions& options) {
  // Of the ways to simplify a multipatch, edits know only its box.
  if (shapes.Multipatch() != MultipatchOption::BoundingBoxMultipatch)
    shapes.multipatchOption = MultipatchOption::EmbedMaterials;
  ISpatialReference* const target = options.spatialReference;
  FeatureFormat format;
  // Without a target the shapes stay in the layer's reference, and that is the one named.
  format.shape = ShapeOutputFor(layer, shapes, target ? target : layer.geometry.spatialReference.Get());
  format.writeBlobs = true;
  format.applyScale = options.applyScale;
  return format;
}

}  // namespace

EditedRowWriter::EditedRowWriter(JSONWriter& writer, const GraphicFeatureLayer& layer, const ShapeParameters& shapes,
                                 const EditedRowOptions& options)
    : m_target(options.spatialReference),
      m_features(writer, layer.fields.published, FormatOf(layer, shapes, options),
                 MakeOutputHook(layer, layer.fields.published)) {}

void EditedRowWriter::Write(IRow* row) {
  if (!row) Fail(E_POINTER);
  // Projects the row itself, so a caller that goes on using it sees the new shape. It must come
  // first, as the format already names the target.
  if (m_target) row->ProjectShape(m_target);
  m_features.Write({}, row);
}

void JSONSerializerZRN::WriteEditedRows(std::string_view key, std::span<const ComPtr<IRow>> rows,
                                        const EditedRowOptions& options) {
  // An empty list is an error here, whereas WriteUpdatedRows leaves the key out.
  if (rows.empty()) Fail(E_FAIL);
  EditedRowWriter features(m_writer, m_layer, m_options.shapes, options);
  m_writer.StartArray(key);
  for (const ComPtr<IRow>& row : rows) features.Write(row);
  m_writer.EndArray();
}

void JSONSerializerZRN::WriteUpdatedRows(std::string_view key, std::span<const RowPair> pairs,
                                         const EditedRowOptions& options) {
  if (pairs.empty()) return;
  EditedRowWriter features(m_writer, m_layer, m_options.shapes, options);
  m_writer.StartArray(key);
  for (const auto& [former, current] : pairs) {
    m_writer.StartArray();
    // Each pair is an inner array with the former state first.
    features.Write(former);
    features.Write(current);
    m_writer.EndArray();
  }
  m_writer.EndArray();
}

}  // namespace orvane
