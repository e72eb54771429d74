#pragma once

#include "layer/graphic_feature_layer.h"

// What a layer is to the datasets that control its class: an interface for each type of them.
namespace orvane {

// False also for a layer without data.
bool IsMemberOf(const GraphicFeatureLayer& layer, DatasetType controller);
// The number of the layer's role there. 0 for a class without a role of its own.
int32_t KindIn(const GraphicFeatureLayer& layer, DatasetType controller);
// The layer then is what one of that kind is, whatever its data say. E_INVALIDARG for a kind without a role.
void PutKind(GraphicFeatureLayer& layer, DatasetType controller, int32_t kind);

template <DatasetType controller>
struct ControllerTable : IUnknown {
  virtual HRESULT get_IsMember(bool* isMember) noexcept {
    return GuardedOut(isMember, [&] { return IsMemberOf(Layer(), controller); });
  }
  virtual HRESULT get_Kind(int32_t* kind) noexcept {
    return GuardedOut(kind, [&] { return KindIn(Layer(), controller); });
  }
  virtual HRESULT put_Kind(int32_t kind) noexcept {
    return Guarded([&] { PutKind(Layer(), controller, kind); });
  }

 private:
  virtual GraphicFeatureLayer& Layer() noexcept = 0;
};

struct IUtilityNetworkTableImpl : ControllerTable<DatasetType::UtilityNetwork> {
  static constexpr Guid kIids[] = {"6FAC51AF-453D-48BA-92DD-76E70A70F439"_guid};
};
struct IParcelDatasetTableImpl : ControllerTable<DatasetType::ParcelFabric> {
  static constexpr Guid kIids[] = {"94A98DC1-6DDE-44F2-8596-18F9A3DC0C8E"_guid};
};
struct ITopologyTableImpl : ControllerTable<DatasetType::Topology> {
  static constexpr Guid kIids[] = {"955C57F9-B5BC-4906-949E-D19FB2D6D3E7"_guid};
};
struct ITraceNetworkTableImpl : ControllerTable<DatasetType::TraceNetwork> {
  static constexpr Guid kIids[] = {"B22FFC11-565A-4EFD-A270-234086138D01"_guid};
};
struct INetworkDatasetTableImpl : ControllerTable<DatasetType::NetworkDataset> {
  static constexpr Guid kIids[] = {"E93FA9B8-E01E-4777-BD74-0659EFF876AF"_guid};
};

}  // namespace orvane
