#include "layer/graphic_feature_layer.h"

#include <algorithm>

#include "map/row_access.h"

namespace orvane {
namespace {

template <class T>
HRESULT HandOut(const T& value, T* out) noexcept {
  if (!out) return E_POINTER;
  return Guarded([&] {
    *out = value;
    return S_OK;
  });
}

template <class T>
HRESULT HandOut(const ComPtr<T>& object, T** out) noexcept {
  RETURN_IF_FAILED(object.CopyTo(out));
  return object ? S_OK : S_FALSE;
}

}  // namespace

bool GraphicFeatureLayer::Answers(const Guid& iid) {
  return !IsTable() || std::ranges::count(IGraphicFeatureLayer::kIids, iid) == 0;
}

HRESULT GraphicFeatureLayer::get_SupportsTime(bool* supports) noexcept { return HandOut(time.supportsTime, supports); }

HRESULT GraphicFeatureLayer::get_StartTimeFieldName(String* field) noexcept {
  return HandOut(time.startTimeFieldName, field);
}

HRESULT GraphicFeatureLayer::get_EndTimeFieldName(String* field) noexcept {
  return HandOut(time.endTimeFieldName, field);
}

HRESULT GraphicFeatureLayer::get_TimeValueFormat(String* format) noexcept {
  return HandOut(time.timeValueFormat, format);
}

HRESULT GraphicFeatureLayer::get_TrackIDFieldName(String* field) noexcept {
  return HandOut(time.trackIdFieldName, field);
}

HRESULT GraphicFeatureLayer::get_TimeReference(ITimeReference** reference) noexcept {
  return HandOut(time.timeReference, reference);
}

HRESULT GraphicFeatureLayer::get_FullTimeExtent(ITimeValue** extent) noexcept {
  const auto ofMap = query<IMapTableTimeInfo>(source.mapLayer);
  if (!ofMap || !source.table) return HandOut(time.fullTimeExtent, extent);
  return Guarded([&] {
    // What one user's rows span is not to be told to the next.
    if (!time.fullTimeExtent || DependsOnCaller(source.mapLayer))
      RETURN_IF_FAILED(ofMap->get_FullTimeExtent(time.fullTimeExtent.Out()));
    return HandOut(time.fullTimeExtent, extent);
  });
}

HRESULT GraphicFeatureLayer::get_TimeInterval(double* interval) noexcept {
  return HandOut(time.timeInterval, interval);
}

HRESULT GraphicFeatureLayer::get_TimeIntervalUnits(int32_t* units) noexcept {
  return HandOut(time.timeIntervalUnits, units);
}

}  // namespace orvane
