#pragma once

#include "module/platform.h"

namespace kelvo {
struct Envelope;
struct ITimeReference;
}  // namespace kelvo

namespace orvane {

// Texts for the log.

// "Timezone [Windows Id]: UTC, ..."; empty for null.
String TimeZoneToString(ITimeReference* reference);
// "E_FAIL. <its sentence>", or "HRESULT = <number>. <its sentence>".
String HResultToString(HRESULT code);
// "[xMin: 1.000000, yMin=...]"
String ExtentToString(const Envelope& extent);

}  // namespace orvane
