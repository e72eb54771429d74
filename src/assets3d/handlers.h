#pragma once

#include "json/parameters.h"
#include "service/service_call.h"

// The addresses of a layer's assets.
namespace orvane {

inline constexpr char kNoAssets[] = "Resource: assets is not supported. Resource: asset is supported.";

HRESULT HandleREST_AssetResource(ServiceCall& call);
HRESULT HandleREST_HasAssetsOperation(ServiceCall& call);
HRESULT HandleREST_QueryAssetsOperation(ServiceCall& call);
HRESULT HandleREST_Convert3DOperation(ServiceCall& call);
HRESULT HandleREST_UploadAssetsOperation(ServiceCall& call);
HRESULT HandleREST_CleanupAssetsOperation(ServiceCall& call);

struct AssetParameters;
extern const ParameterTable<AssetParameters> kAssetItemParameters, kHashesParameters, kQueryAssetsParameters,
    kConvertParameters, kUploadParameters, kCleanupParameters;

}  // namespace orvane
