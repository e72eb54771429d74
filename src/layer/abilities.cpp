/*
 * Derives what a layer can do from its geometry type, its source and its registration. The answers
 * build on each other: calculating needs editing, and estimating an extent needs estimating a
 * count.
 */
#include "layer/abilities.h"

#include "geodatabase/work.h"
#include "layer/membership.h"
#include "layer/versioning.h"

namespace orvane {

namespace {

bool HasExtendedShapes(const GraphicFeatureLayer& layer) {
  // The table test comes first, so the geometry type counts only for layers with shapes.
  return !layer.IsTable() && layer.geometry.geometryType != GeometryType::Point;
}

}  // namespace

bool SupportsCoordinatesQuantization(const GraphicFeatureLayer& layer) {
  return !layer.IsTable() && layer.geometry.geometryType != GeometryType::MultiPatch;
}

bool SupportsReturningGeometryCentroid(const GraphicFeatureLayer& layer) { return HasExtendedShapes(layer); }

bool SupportsReturningGeometryEnvelope(const GraphicFeatureLayer& layer) { return HasExtendedShapes(layer); }

bool SupportsEditing(const GraphicFeatureLayer& layer) {
  // The editable flag is not enough: the workspace must also offer IUnitOfWork.
  return layer.source.isEditable && query<IUnitOfWork>(layer.source.workspace);
}

bool SupportsCalculate(const GraphicFeatureLayer& layer) {
  return SupportsEditing(layer) && TakesEdits(layer, EditKind::Calculate);
}

bool CanEstimateCount(const GraphicFeatureLayer& layer) { return IsNotVersionedRegistration(layer); }

bool CanEstimateExtent(const GraphicFeatureLayer& layer) { return !layer.IsTable() && CanEstimateCount(layer); }

}  // namespace orvane
