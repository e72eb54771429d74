/*
 * Translates between dataset types and the names of the layer types that show them. Both
 * directions read one table, so a new kind needs a single row.
 */
#include "map/controller_types.h"

#include "json/vocabulary.h"

namespace kelvo {
namespace {

constexpr CodeText kLayerTypes[] = {
    {static_cast<int32_t>(DatasetType::UtilityNetwork), c_UNLayerTypeName},
    {static_cast<int32_t>(DatasetType::TraceNetwork), c_TNLayerTypeName},
    {static_cast<int32_t>(DatasetType::ParcelFabric), c_PDLayerTypeName},
    {static_cast<int32_t>(DatasetType::Topology), c_TopologyLayerTypeName},
    {static_cast<int32_t>(DatasetType::NetworkDataset), c_NetworkDatasetLayerTypeName},
};

}  // namespace

DatasetType ControllerShownBy(std::string_view layerType) {
  // A text that is in no row yields no code, which is why AnyDataset needs no row of its own.
  const std::optional<int32_t> code = CodeOf(kLayerTypes, layerType);
  return code ? static_cast<DatasetType>(*code) : DatasetType::AnyDataset;
}

std::string_view LayerTypeFor(DatasetType controller) { return TextOf(kLayerTypes, static_cast<int32_t>(controller)); }

}  // namespace kelvo
