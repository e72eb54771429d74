#include "parcelfabric/point_preview.h"

#include "geodatabase/features.pb.h"
#include "geometry/encoding.h"
#include "json/vocabulary.h"
#include "query/service_edits.h"
#include "sibling/visible_rows.h"

namespace orvane::parcelfabric {
namespace {

bool IsVisible(IMapServer* map, int32_t layerId, const parcels::ChangedShape& changed) {
  const VisibleRows rows(map, layerId, nullptr);
  QueryFilter filter = rows.IdFilter();
  filter.ids = IdSet{changed.objectId};
  return changed.table->Count(std::move(filter)) > 0;
}

void Encode(const parcels::ChangedShape& changed, int32_t layerId, kelvoPBuffer::LayerEdit* edit) {
  if (layerId >= 0) edit->set_layer_id(layerId);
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

void AddPreview(IMapServer* map, const parcels::MergedPoints& merged, IJSONObject* answer) {
  const auto service = query<IOrvaneReturnServiceEdits>(FindFeatureService(map));
  kelvoPBuffer::LayerEditCollection edits;
  for (const parcels::ChangedShape& changed : merged.shapes) {
    int32_t layerId = -1;
    if (service) ThrowIfFailed(service->GetLayerIdOfDataset(changed.table, &layerId));
    if (layerId < 0 || IsVisible(map, layerId, changed)) Encode(changed, layerId, edits.add_layer_edits());
  }
  answer->Put("featuresCollapsed", merged.collapsed);
  answer->Put("geometriesCorrupted", merged.corrupted);
  answer->Put("pbfResponse", Variant::FromBytes(edits.SerializeAsString()));
}

}  // namespace orvane::parcelfabric
