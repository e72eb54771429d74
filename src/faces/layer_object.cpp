/*
 * Decides which interface ids a layer or table refuses, and gives COM callers its time settings.
 * The getters copy fields of the shared `time` member inside GuardedOut. The full extent is the
 * exception: it may ask the map layer first, and it stores the answer in that same member.
 */
#include "faces/layer_object.h"

#include <algorithm>

#include "map/row_access.h"

namespace orvane {

// This only filters: a table refuses the ids that IGraphicFeatureLayer declares itself, and any
// other id gives true, even one the object does not implement.
bool LayerObject::Answers(const Guid& iid) {
  return !IsTable() || std::ranges::count(IGraphicFeatureLayer::kIids, iid) == 0;
}

HRESULT LayerObject::get_SupportsTime(bool* supports) noexcept {
  return GuardedOut(supports, [&] { return time.supportsTime; });
}

HRESULT LayerObject::get_StartTimeFieldName(String* field) noexcept {
  return GuardedOut(field, [&] { return time.startTimeFieldName; });
}

HRESULT LayerObject::get_EndTimeFieldName(String* field) noexcept {
  return GuardedOut(field, [&] { return time.endTimeFieldName; });
}

HRESULT LayerObject::get_TimeValueFormat(String* format) noexcept {
  return GuardedOut(format, [&] { return time.timeValueFormat; });
}

HRESULT LayerObject::get_TrackIDFieldName(String* field) noexcept {
  return GuardedOut(field, [&] { return time.trackIdFieldName; });
}

HRESULT LayerObject::get_TimeReference(ITimeReference** reference) noexcept {
  return GuardedOut(reference, [&] { return time.timeReference; });
}

// A stored extent is reused unless the map layer's rows depend on the caller. Without a map layer
// or a table the stored one goes out as it is, null included.
HRESULT LayerObject::get_FullTimeExtent(ITimeValue** extent) noexcept {
  return GuardedOut(extent, [&] {
    // What one user's rows span is not to be told to the next.
    if (source.mapLayer && source.table && (!time.fullTimeExtent || DependsOnCaller(source.mapLayer)))
      time.fullTimeExtent = source.mapLayer->GetTimeExtent();
    return time.fullTimeExtent;
  });
}

HRESULT LayerObject::get_TimeInterval(double* interval) noexcept {
  return GuardedOut(interval, [&] { return time.timeInterval; });
}

HRESULT LayerObject::get_TimeIntervalUnits(int32_t* units) noexcept {
  return GuardedOut(units, [&] { return time.timeIntervalUnits; });
}

}  // namespace orvane
