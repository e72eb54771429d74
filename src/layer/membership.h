#pragma once

#include "layer/graphic_feature_layer.h"
#include "module/service_capabilities.h"

// What follows for a layer from its class being part of a network, a topology or a parcel fabric. It holds whether or
// not the service shows that dataset, and one table decides both what is offered and what is refused.
namespace orvane {

// The last step of a layer's start.
void InitMembership(GraphicFeatureLayer& layer);
// The layer follows it as if its data said so.
void PutMembership(GraphicFeatureLayer& layer, const Membership& membership);

// One that comes with a utility or trace network under a fixed id, and that the service's root does not list.
bool IsSystemLayer(const GraphicFeatureLayer& layer);
// Only the validation server writes its rows.
bool IsValidationErrorTable(const GraphicFeatureLayer& layer);
// Whether its rows are associations or subnetwork sources, which only the network writes.
bool IsWrittenByNetwork(const GraphicFeatureLayer& layer);

// What the layer's description offers of the service's capabilities.
ServiceCapabilities CapabilitiesOfMember(const GraphicFeatureLayer& layer, const ServiceCapabilities& ofService);

// False for the tables that a network keeps to itself: only their changes and copies are handed out.
bool AnswersQueries(const GraphicFeatureLayer& layer);

enum class EditKind { Create, Update, Delete, Calculate, Append };
// Whether the kind of layer takes such edits from a client, whatever the caller's rights.
bool TakesEdits(const GraphicFeatureLayer& layer, EditKind kind);

}  // namespace orvane
