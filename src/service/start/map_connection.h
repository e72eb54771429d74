#pragma once

#include "module/messages.h"
#include "service/graphic_orvane.h"

// The start of the service against its map.
namespace orvane {

// Makes a service of `service.map.server`, whose registries must be empty. On success it has at least one layer or
// table. `mapProperties` may be null.
void ConnectToMap(GraphicOrvane& service, IPropertySet* mapProperties);

// With the message as the error information of the start.
[[noreturn]] void FailStart(HRESULT failure, Msg message);

// Whether the host only wants the service described, in order to publish it.
bool IsInPublishingTools();

}  // namespace orvane
