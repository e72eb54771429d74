#pragma once

#include "module/platform.h"

namespace kelvo {
struct Envelope;
struct ITimeReference;
}  // namespace kelvo

// Values as texts for the log.
namespace orvane {

// Texts for the log.

// "Timezone [Windows Id]: UTC, ..."; empty for null.
String TimeZoneToString(ITimeReference* reference);
// "[xMin: 0.000000, yMin=..., fCode: 4326, name: WGS 84]".
String ExtentToString(const Envelope& extent);
// "E_FAIL. <its sentence>", or "HRESULT = <number>. <its sentence>".
String HResultToString(HRESULT code);

}  // namespace orvane
