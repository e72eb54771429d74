/*
 * Defines the service's failure codes as inline constants, so that all files that include them
 * share one definition. Each has the high bit set, which makes it a failure, and facility 4,
 * FACILITY_ITF, whose codes have a meaning only together with the interface that returns them.
 */
#pragma once

#include "module/platform.h"

// The service's own failures; ErrorText gives their sentences. The platform's stand in com/hresult.h.
namespace orvane {

// 0x80040065 splits into failure bit 1, facility 4 and code 0x65. Callers see only the number, so
// no two failures here may share one.
inline constexpr HRESULT E_MESSAGE_PARAMETER_MISSING = ResultOf(0x80040065);
inline constexpr HRESULT E_NOTHING_INITIALIZED = ResultOf(0x80040067);
inline constexpr HRESULT E_LAYER_NOT_EDITABLE = ResultOf(0x80040068);
inline constexpr HRESULT E_TRACKING_ZONES_DIFFER = ResultOf(0x8004006B);
inline constexpr HRESULT E_MAP_TIME_ZONE_MISSING = ResultOf(0x8004006C);
inline constexpr HRESULT E_DATE_FIELDS_ZONE_MISSING = ResultOf(0x8004006E);
inline constexpr HRESULT E_TRACKING_ZONES_MIXED = ResultOf(0x8004006F);
inline constexpr HRESULT E_CAPABILITY_NOT_SUPPORTED = ResultOf(0x80040070);
inline constexpr HRESULT E_USER_PRIVILEGES = ResultOf(0x80040071);
inline constexpr HRESULT E_SYNC_DIRECTION_POLICY = ResultOf(0x80040072);
inline constexpr HRESULT E_LAYER_STOPS_START = ResultOf(0x80040073);
inline constexpr HRESULT E_QUANTIZATION_NOT_SUPPORTED = ResultOf(0x80040074);
inline constexpr HRESULT E_CENTROID_NOT_SUPPORTED = ResultOf(0x80040075);
inline constexpr HRESULT E_OPERATION_NOT_SUPPORTED = ResultOf(0x80040076);
inline constexpr HRESULT E_PARENT_NOT_ACCESSIBLE = ResultOf(0x8004007C);
inline constexpr HRESULT E_ATTACHMENT_MISSING = ResultOf(0x8004007E);
inline constexpr HRESULT E_ATTACHMENT_NOT_ACCESSIBLE = ResultOf(0x8004007F);
inline constexpr HRESULT E_INVALID_RESOURCE_ID = ResultOf(0x80040501);
// Still facility 4, with the code 0x3110.
inline constexpr HRESULT E_ASSOCIATION_NOT_NAMED = ResultOf(0x80043110);

}  // namespace orvane
