#pragma once

#include <map>
#include <span>

#include "layer/graphic_feature_layer.h"
#include "module/log.h"
#include "networks/controller.h"

// The layers of a service that stand for a network, a topology or a parcel fabric. They serve no rows: they tell
// clients which other layers play which role. The five kinds differ in one table.
namespace orvane {

// A member of a description that holds the id of the layer in that role.
struct RoleKey {
  const char* key;
  ClassRole role;
  bool isOptional = false;  // left out, not -1, when there is none
};

struct ControllerKind {
  DatasetType type;
  OrvaneLayerType layerType;
  // For the log: its name in the steps of the start, the methods that make and complete it, the facts they collect.
  const char *word, *makeMethod, *completeMethod, *infoName;
  // Null where a service may have several.
  const char* onlyOne;
  LogText notAdded;
  std::span<const RoleKey> systemLayers;
  // Without a layer in each of these roles, where the dataset has such a class, the service does not start.
  std::span<const ClassRole> required;
};

// In the order in which they are completed.
std::span<const ControllerKind> ControllerKinds();
// Null for a type that controls nothing.
const ControllerKind* FindControllerKind(DatasetType type);

struct OrvaneControllerLayer : OrvaneLayerBase {
  // The layer that shows the class, or the dataset's first of that role; -1 when the service has none.
  int32_t LayerOfClass(int32_t classId) const;
  int32_t LayerOf(ClassRole role) const;
  // "[9]Land", as messages name a layer.
  String Label() const { return Format("[%ld]%s", id, name); }

  const ControllerKind* kind = nullptr;
  ComPtr<IMapLayer> mapLayer;
  ComPtr<IControllerDataset> dataset;
  std::vector<ControllerClass> classes;
  // By class id, the lowest.
  std::map<int32_t, int32_t> layerIds;
  // Of a fabric: the layer of its own topology.
  int32_t topologyLayerId = -1;
};

// Both by ascending id.
using ControllerLayers = std::map<int32_t, OrvaneControllerLayer>;
using DataLayers = std::map<int32_t, ComPtr<GraphicFeatureLayer>>;

// For a map layer that answers IControllerLayer. Its layer ids stay open.
OrvaneControllerLayer OpenControllerLayer(IMapLayer* mapLayer);
// Finds the layers of its classes. E_FAIL, with the reason, when a required one is missing.
void FindMemberLayers(OrvaneControllerLayer& controller, const DataLayers& layers);

}  // namespace orvane
