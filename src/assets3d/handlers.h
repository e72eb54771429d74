/*
 * Declares the handlers of a layer's assets, which take the call and answer through its response,
 * and the parameter tables that they pass to AssetRequest.
 */
#pragma once

#include "json/parameters.h"
#include "service/service_call.h"

// The addresses of a layer's assets.
namespace orvane {

inline constexpr char kNoAssets[] = "Resource: assets is not supported. Resource: asset is supported.";

void HandleREST_AssetResource(ServiceCall& call);
void HandleREST_HasAssetsOperation(ServiceCall& call);
void HandleREST_QueryAssetsOperation(ServiceCall& call);
void HandleREST_Convert3DOperation(ServiceCall& call);
void HandleREST_UploadAssetsOperation(ServiceCall& call);
void HandleREST_CleanupAssetsOperation(ServiceCall& call);

// An extern declaration does not need the complete type, so this header can do without
// asset_request.h.
struct AssetParameters;
extern const ParameterTable<AssetParameters> kAssetItemParameters, kHashesParameters, kQueryAssetsParameters,
    kConvertParameters, kUploadParameters, kCleanupParameters;

}  // namespace orvane
