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

constexpr char kMethod[] = "GraphicOrvane::ValidateAndAddQuantizationProperties";

HRESULT ReadViewExtent(const GraphicFeatureLayer& layer, IJSONObject* parameters, const QueryFilter& filter,
                       Envelope* extent) {
  const JSONKind kind = parameters->Kind(c_extent);
  if (kind == JSONKind::absent || kind == JSONKind::null) {
    LogTrace(kMethod,
             "extent parameter missing in quantizationParamter JSON input. Defaulting from layer spatial extent.");
    return EstimateRows(layer, CurrentCaller().user, nullptr, extent);
  }
  const auto given = Member<ComPtr<IJSONObject>>(parameters, c_extent);
  if (!given || Failed(ReadEnvelope(*given, extent)) || extent->IsEmpty()) {
    constexpr char kInvalid[] = "extent parameter in quantizationParameter JSON input is invalid.";
    LogTrace(kMethod, kInvalid);
    return Refuse(E_FAIL, kInvalid);
  }
  if (!extent->reference) {
    extent->reference = filter.geometry ? filter.geometry->reference : layer.geometry.spatialReference;
  }
  return S_OK;
}

}  // namespace

HRESULT ReadQuantization(const GraphicFeatureLayer& layer, IJSONObject* parameters, const QueryFilter& filter,
                         Grid* grid) {
  if (!SupportsCoordinatesQuantization(layer)) {
    return LogAndRefuse(E_QUANTIZATION_NOT_SUPPORTED, kMethod, Msg::QuantizationNotSupported);
  }
  if (EqualNoCase(Member<String>(parameters, "mode").value_or(""), "edit")) {
    return ReadGrid(parameters, filter.outputReference, grid);
  }

  Envelope extent;
  RETURN_IF_FAILED(ReadViewExtent(layer, parameters, filter, &extent));
  if (extent.reference && filter.outputReference && !EqualObjects(extent.reference, filter.outputReference)) {
    LogTrace(kMethod, "Input SR is different from output SR. Projecting Quantization Extent to outSR.");
  }
  if (parameters->Kind("originPosition") == JSONKind::absent) {
    LogTrace(kMethod, "originPosition missing in quantizationParameter JSON input. Defaulting it to upperLeft.");
  }
  // A layer with one point or none has no extent that could be divided; a tolerance alone still makes a grid.
  const bool isOfLayer = !Member<ComPtr<IJSONObject>>(parameters, c_extent);
  if (!isOfLayer || extent.Width() > 0 || extent.Height() > 0) {
    RETURN_IF_FAILED(AddJSONExtent(extent, c_extent, parameters));
  }
  return ReadGrid(parameters, filter.outputReference, grid);
}

}  // namespace orvane
