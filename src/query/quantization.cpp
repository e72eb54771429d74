/*
 * Settles the parameters of a quantization grid and has ReadGrid make the grid in the filter's
 * output reference. For any mode but "edit", the extent is first read from the request or
 * estimated from the layer, and then written back into the same parameter object that ReadGrid
 * gets. The caller's parameters are thus changed in place, and the extent must be settled before
 * the grid is read.
 */
#include "query/quantization.h"

#include "json/document.h"
#include "json/vocabulary.h"
#include "layer/abilities.h"
#include "layer/queries.h"
#include "map/describe.h"
#include "module/log.h"
#include "module/results.h"

namespace orvane {
namespace {

constexpr char kValidateAndAddQuantizationProperties[] = "GraphicOrvane::ValidateAndAddQuantizationProperties";

// An absent or null extent falls back to the layer's estimated one. A given extent that is no
// object, cannot be read or is empty fails with E_FAIL and is not replaced by the layer's.
Envelope ReadViewExtent(const GraphicFeatureLayer& layer, IJSONObject* parameters, const QueryFilter& filter) {
  Envelope extent;
  const JSONKind kind = parameters->Kind(c_extent);
  if (kind == JSONKind::absent || kind == JSONKind::null) {
    LogTrace(kValidateAndAddQuantizationProperties,
             "extent parameter missing in quantizationParamter JSON input. Defaulting from layer spatial extent.");
    EstimateRows(layer, CurrentCaller().user, nullptr, &extent);
    return extent;
  }
  const auto given = Member<ComPtr<IJSONObject>>(parameters, c_extent);
  if (!given || Failed(GuardedOut(&extent, [&] { return ReadEnvelope(*given); })) || extent.IsEmpty()) {
    constexpr char kInvalid[] = "extent parameter in quantizationParameter JSON input is invalid.";
    LogTrace(kValidateAndAddQuantizationProperties, kInvalid);
    Fail(E_FAIL, kInvalid);
  }
  // Coordinates given without a reference are taken to be in that of the filter's geometry, or in
  // the layer's own when the filter has no geometry.
  if (!extent.reference) {
    extent.reference = filter.geometry ? filter.geometry->reference : layer.geometry.spatialReference;
  }
  return extent;
}

// Puts the extent over which a grid for viewing lies into the parameters.
void SettleViewExtent(const GraphicFeatureLayer& layer, IJSONObject* parameters, const QueryFilter& filter) {
  const Envelope extent = ReadViewExtent(layer, parameters, filter);
  if (extent.reference && filter.outputReference && !EqualObjects(extent.reference, filter.outputReference)) {
    LogTrace(kValidateAndAddQuantizationProperties,
             "Input SR is different from output SR. Projecting Quantization Extent to outSR.");
  }
  if (parameters->Kind("originPosition") == JSONKind::absent) {
    LogTrace(kValidateAndAddQuantizationProperties,
             "originPosition missing in quantizationParameter JSON input. Defaulting it to upperLeft.");
  }
  // A layer with one point or none has no extent that could be divided; a tolerance alone still makes a grid.
  const bool isOfLayer = !Member<ComPtr<IJSONObject>>(parameters, c_extent);
  // The client's own extent is written back whatever its size. The layer's needs one side above 0:
  // a single point, 0 by 0, adds nothing, while a level line, 10 by 0, is added.
  if (!isOfLayer || extent.Width() > 0 || extent.Height() > 0) {
    AddJSONExtent(extent, c_extent, parameters);
  }
}

}  // namespace

Grid ReadQuantization(const GraphicFeatureLayer& layer, IJSONObject* parameters, const QueryFilter& filter) {
  if (!SupportsCoordinatesQuantization(layer)) {
    Fail(LogAndRefuse(E_QUANTIZATION_NOT_SUPPORTED, kValidateAndAddQuantizationProperties,
                      Msg::QuantizationNotSupported));
  }
  // A missing mode counts as viewing.
  const bool isForEditing = EqualNoCase(Member<String>(parameters, "mode").value_or(""), "edit");
  if (!isForEditing) SettleViewExtent(layer, parameters, filter);
  return ReadGrid(parameters, filter.outputReference);
}

}  // namespace orvane
