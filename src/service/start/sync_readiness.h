#pragma once

#include "service/graphic_orvane.h"

namespace orvane {

// Decides from the history that the tables keep whether, and in which model, they could be synchronised, and says so
// in `service.info`.
void InitializeSyncAndDataFlags(GraphicOrvane& service);

}  // namespace orvane
