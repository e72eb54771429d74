#pragma once

#include "controllers/controller_layer.h"

// Which topologies and fabrics may stay in a service. Nothing is removed here.
namespace orvane {

struct LayerRefusal {
  int32_t logCode = 0;
  String text;
};
// By the id of the layer that is to go.
using ControllerLayerErrorList = std::map<int32_t, std::vector<LayerRefusal>>;

struct TopologyPolicy {
  bool include = false, several = false;
  // A refused one goes alone, and the service starts.
  bool leaveOutRefused = false;
  bool isFederated = true;
};

// Both give false when something is refused, and add it to the list.

// A topology stays when clients can see all of it: its four sublayers, and every class whole and once. One that goes
// because the service wants none does not count as refused, nor one that it leaves out.
bool AdmitTopologies(const ControllerLayers& controllers, const DataLayers& layers, const TopologyPolicy& policy,
                     ControllerLayerErrorList& refused);

// Finds the layer of the fabric's own topology.
bool AdmitFabric(OrvaneControllerLayer& fabric, const ControllerLayers& controllers, const TopologyPolicy& policy,
                 ControllerLayerErrorList& refused);

}  // namespace orvane
