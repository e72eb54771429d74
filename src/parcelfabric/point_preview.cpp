#include "parcelfabric/point_preview.h"

#include "geodatabase/features.pb.h"
#include "geometry/encoding.h"
#include "json/vocabulary.h"
#include "sibling/visible_rows.h"

namespace orvane::parcelfabric {
namespace {

// The first layer that shows the caller this row.
std::optional<int32_t> FindLayerOf(const SiblingServer& server, const parcels::ChangedShape& changed) {
  for (const int32_t layerId : server.Tables().LayerIdsOf(changed.table->Name())) {
    QueryFilter filter = VisibleRows(server.Map(), layerId, nullptr).IdFilter();
    filter.ids = IdSet{changed.objectId};
    if (changed.table->Count(std::move(filter)) > 0) return layerId;
  }
  return std::nullopt;
}

void Encode(const parcels::ChangedShape& changed, int32_t layerId, kelvoPBuffer::LayerEdit* edit) {
  edit->set_layer_id(layerId);
  kelvoPBuffer::LayerHeader* header = edit->mutable_header();
  header->set_has_z(false);
  header->set_has_m(false);
  WriteReference(changed.shape.reference, header->mutable_spatial_reference());
  const TableInfoPtr info = changed.table->Info();
  edit->add_fields(info->fields[info->objectId].name);
  kelvoPBuffer::KelvoTypes_Feature* feature = edit->add_adds();
  feature->add_values()->set_integer(changed.objectId);
  ShapeEncoder encoder({.format = ShapeFormat::Compact, .curves = true, .reference = changed.shape.reference});
  encoder.Append(changed.shape, feature->mutable_compact_shape());
}

}  // namespace

void AddPreview(const SiblingServer& server, const parcels::MergedPoints& merged, IJSONObject* answer) {
  kelvoPBuffer::LayerEditCollection edits;
  for (const parcels::ChangedShape& changed : merged.shapes) {
    if (const std::optional<int32_t> layerId = FindLayerOf(server, changed))
      Encode(changed, *layerId, edits.add_layer_edits());
  }
  answer->Put("featuresCollapsed", merged.collapsed);
  answer->Put("geometriesCorrupted", merged.corrupted);
  answer->Put("pbfResponse", Variant::FromBytes(edits.SerializeAsString()));
}

}  // namespace orvane::parcelfabric
