#include "layer/asset_mappings.h"

#include <algorithm>

#include "host/environment.h"
#include "layer/graphic_feature_layer.h"

namespace orvane {
namespace {

using Mappings = std::vector<AssetMapping>;

constexpr std::string_view kOneFileFormats[] = {"3D_fbx", "3D_glb", "3D_usdz"};
// A model that comes with a texture of this name is not served in place of what was made of it.
constexpr std::string_view kMarkingTexture = "0000021F358B0540.png";

// The later pieces of a file follow its first. Materials and textures are nothing without a model of the format.
void KeepFilesOf(std::string_view format, Mappings& files) {
  std::set<String> accepted;
  bool hasModel = format == kAnyFormat;
  for (const AssetMapping& file : files) {
    if (file.seqNo != 0 || !BelongsTo(format, file.assetName)) continue;
    accepted.insert(file.assetName);
    hasModel |= Is3DAssetType(AssetTypeOf(file.assetName));
  }
  if (!hasModel) accepted.clear();
  std::erase_if(files, [&](const AssetMapping& file) { return !accepted.contains(file.assetName); });
}

void PreferSupplied(std::string_view format, Mappings& files) {
  const bool isSupplied =
      std::ranges::any_of(files, [&](const auto& file) { return file.assetType == format && !file.IsGenerated(); });
  if (isSupplied && std::ranges::count(files, kMarkingTexture, &AssetMapping::assetName) == 0) {
    std::erase_if(files, [](const auto& file) { return file.IsGenerated() && !IsNormalizedAssetName(file.assetName); });
  } else if (std::ranges::count(kOneFileFormats, format) > 0) {
    std::erase_if(files,
                  [](const auto& file) { return !file.IsGenerated() || !Is3DAssetType(AssetTypeOf(file.assetName)); });
  }
}

void SortAssetEntries(Mappings& files) {
  // The row of a generated file may be older than that of the model.
  std::ranges::stable_sort(files, {}, &AssetMapping::IsGenerated);
  const auto model = std::ranges::find_if(files, Is3DAssetType, &AssetMapping::assetType);
  const String primary = model == files.end() ? "" : model->assetName;
  std::ranges::sort(files, {}, [&](const AssetMapping& file) {
    return std::tuple(file.assetName != primary, std::string_view(file.assetName), file.seqNo);
  });
}

}  // namespace

String GetAssetsBaseUrl(const GraphicFeatureLayer& layer) {
  const String service = ServiceUrl("Orvane");
  return service.empty() ? "" : Format("%s/%d/assets/", service, layer.id);
}

bool IsNormalizedAssetName(std::string_view name) { return name.starts_with("KELVO3DO_NORM."); }

Mappings CollectAssetsForFeatures(const GraphicFeatureLayer& layer, const Objects3D& objects, std::string_view format,
                                  std::span<const String> globalIds) {
  Mappings found = objects.GetAssetMaps(globalIds);
  const String baseUrl = GetAssetsBaseUrl(layer);
  std::map<String, Mappings> groups;
  for (AssetMapping& mapping : found) {
    mapping.url = baseUrl + mapping.assetHash;
    Mappings& files = groups[mapping.parentGlobalId];
    files.push_back(std::move(mapping));
  }
  Mappings wanted;
  for (auto& [globalId, files] : groups) {
    KeepFilesOf(format, files);
    PreferSupplied(format, files);
    SortAssetEntries(files);
    std::ranges::move(files, std::back_inserter(wanted));
  }
  return wanted;
}

}  // namespace orvane
