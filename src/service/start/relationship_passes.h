#pragma once

#include "service/graphic_orvane.h"

namespace orvane {

// Takes from every layer and table the relations that lead out of the service, and enters the others into the
// service's relationships, each once.
void ScrutinizeRelations(GraphicOrvane& service);

}  // namespace orvane
