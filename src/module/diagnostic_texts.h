#pragma once

#include "module/platform.h"

namespace kelvo {
struct ITimeReference;
}  // namespace kelvo

namespace orvane {

// Texts for the log.

// "Timezone [Windows Id]: UTC, ..."; empty for null.
String TimeZoneToString(ITimeReference* reference);
// "E_FAIL. <its sentence>", or "HRESULT = <number>. <its sentence>".
String HResultToString(HRESULT code);

}  // namespace orvane
