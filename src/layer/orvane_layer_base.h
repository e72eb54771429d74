#pragma once

#include <cstdint>

#include "module/platform.h"

// What every kind of layer of the service has.
namespace orvane {

enum class OrvaneLayerType : int32_t {
  Table = 0,
  FeatureLayer = 1,
  ParcelFabric = 2,
  UtilityNetwork = 3,
  Topology = 4,
  TraceNetwork = 5,
  NetworkDataset = 6,
};

// What every entry of the service's layer registry has.
struct OrvaneLayerBase {
  virtual ~OrvaneLayerBase() = default;

  int32_t id = -1;
  String name;
  OrvaneLayerType type = OrvaneLayerType::FeatureLayer;
};

}  // namespace orvane
