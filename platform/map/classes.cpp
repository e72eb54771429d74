/*
 * Makes maps, map layers and three value types known to the class table, so that each can be
 * created from its class id.
 */
#include "com/class_table.h"
#include "map/map_server.h"

namespace kelvo {
namespace {

constexpr ClassInfo kClasses[] = {
    {IMapServer::kClass, "MapServer", nullptr, nullptr, true, CreateInstanceOf<IMapServer>},
    {IFeatureLayer::kClass, "MapLayer", nullptr, nullptr, true, CreateInstanceOf<IMapLayer>},
    {ValueTraits<Renderer>::kClass, "LayerDrawing", nullptr, "FeatureLayerDrawingDescription", true,
     CreateValueObject<Renderer>},
    {ValueTraits<RelateInfo>::kClass, "RelateInfo", nullptr, "RelateInfo", true, CreateValueObject<RelateInfo>},
    {ValueTraits<RelateInfos>::kClass, "RelateInfos", nullptr, "ArrayOfRelateInfo", true,
     CreateValueObject<RelateInfos>},
};
// Its constructor takes the table during static initialization, so no function has to be called
// for it.
const ClassRegistration kRegistration(kClasses);

}  // namespace
}  // namespace kelvo
