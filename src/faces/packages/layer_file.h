#pragma once

// A layer file keeps one map layer, with its symbols and the name of its data, for a client to open later.

#include <string_view>

#include "base/files.h"
#include "map/map.h"
#include "module/class_identity.h"

namespace orvane {

inline constexpr char kLayerFileExtension[] = ".lyr";

// The file appears whole or not at all, and replaces an older one.
void SaveLayerFile(const path& file, int32_t documentVersion, IMapLayer* layer);
// Opens no data. E_FAIL for a file that holds no layer.
ComPtr<IMapLayer> LoadLayerFile(const path& file);

// The two as an object. An empty path and a null layer are E_INVALIDARG.
struct ILayerIOImpl : IUnknown {
  static constexpr Guid kIids[] = {"B4A52C0D-D79B-463D-A161-C31D2DEECD2D"_guid};
  virtual HRESULT LoadLayer(std::string_view file, IMapLayer** layer) noexcept = 0;
  virtual HRESULT SaveLayer(std::string_view file, int32_t documentVersion, IMapLayer* layer) noexcept = 0;
};

inline constexpr ClassIdentity kLayerIOImplClass = {"EBDDE2C9-57F7-47BC-9592-A41D0242A6FE"_guid, "LayerIOImpl"};

}  // namespace orvane
