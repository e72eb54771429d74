/*
 * Enters the layer and info classes in the object map during static initialisation; layers and
 * tables share one C++ class.
 */
#include "layer/graphic_feature_layer.h"
#include "layer/orvane_info.h"
#include "module/object_map.h"

namespace orvane {
namespace {

constexpr ObjectMapEntry kClasses[] = {
    EntryOf<GraphicFeatureLayer>(kGraphicFeatureLayerClass),
    EntryOf<GraphicFeatureLayer, OrvaneLayerType::Table>(kDataObjectTableClass),
    EntryOf<OrvaneInfo>(kOrvaneInfoClass),
};
const ObjectMapRegistration kRegistration(kClasses);

}  // namespace
}  // namespace orvane
