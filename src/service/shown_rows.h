#pragma once

#include <map>

#include "com/date.h"
#include "module/platform.h"

namespace orvane {

class GraphicOrvane;

// Since when the service has shown of each layer what it shows now. Ask before you tell a client a generation, and
// refuse the earlier ones.
std::map<int32_t, Moment> NoteShownRows(const GraphicOrvane& service);

}  // namespace orvane
