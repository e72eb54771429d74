/*
 * Hands the time settings of a layer to callers outside the library and decides which interfaces a
 * table denies. The getters copy members of `time`, except that the full extent is read from the
 * map on demand and then kept there. They are noexcept, so an exception that got past GuardedOut
 * would end the process.
 */
#include "layer/graphic_feature_layer.h"

#include <algorithm>

#include "map/row_access.h"

namespace orvane {

// A feature layer says yes to whatever id it is asked for; a table says no to those in kIids.
bool GraphicFeatureLayer::Answers(const Guid& iid) {
  return !IsTable() || std::ranges::count(IGraphicFeatureLayer::kIids, iid) == 0;
}

HRESULT GraphicFeatureLayer::get_SupportsTime(bool* supports) noexcept {
  return GuardedOut(supports, [&] { return time.supportsTime; });
}

HRESULT GraphicFeatureLayer::get_StartTimeFieldName(String* field) noexcept {
  return GuardedOut(field, [&] { return time.startTimeFieldName; });
}

HRESULT GraphicFeatureLayer::get_EndTimeFieldName(String* field) noexcept {
  return GuardedOut(field, [&] { return time.endTimeFieldName; });
}

HRESULT GraphicFeatureLayer::get_TimeValueFormat(String* format) noexcept {
  return GuardedOut(format, [&] { return time.timeValueFormat; });
}

HRESULT GraphicFeatureLayer::get_TrackIDFieldName(String* field) noexcept {
  return GuardedOut(field, [&] { return time.trackIdFieldName; });
}

HRESULT GraphicFeatureLayer::get_TimeReference(ITimeReference** reference) noexcept {
  return GuardedOut(reference, [&] { return time.timeReference; });
}

HRESULT GraphicFeatureLayer::get_FullTimeExtent(ITimeValue** extent) noexcept {
  return GuardedOut(extent, [&] {
    // If the map layer has no time interface or there is no table, the kept value is returned as
    // it is, possibly null. Otherwise the first call reads it, and later calls read again just
    // where rows depend on the caller.
    const auto ofMap = query<IMapTableTimeInfo>(source.mapLayer);
    // What one user's rows span is not to be told to the next.
    if (ofMap && source.table && (!time.fullTimeExtent || DependsOnCaller(source.mapLayer)))
      ThrowIfFailed(ofMap->get_FullTimeExtent(time.fullTimeExtent.Out()));
    return time.fullTimeExtent;
  });
}

HRESULT GraphicFeatureLayer::get_TimeInterval(double* interval) noexcept {
  return GuardedOut(interval, [&] { return time.timeInterval; });
}

HRESULT GraphicFeatureLayer::get_TimeIntervalUnits(int32_t* units) noexcept {
  return GuardedOut(units, [&] { return time.timeIntervalUnits; });
}

}  // namespace orvane
