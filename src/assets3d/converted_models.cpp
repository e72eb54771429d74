#include "assets3d/converted_models.h"

#include "assets3d/asset_request.h"

namespace orvane {
namespace {

constexpr size_t kMostKeptBytes = 256 << 20;

std::vector<String> KeyOf(const AssetList& input) {
  std::vector<String> key;
  for (const Asset& asset : input) key.insert(key.end(), {asset.name, asset.hash});
  return key;
}

// Those that can be read.
std::map<String, std::vector<AssetMapping>> GroupByFeature(IJSONArray* assetMaps) {
  std::map<String, std::vector<AssetMapping>> groups;
  for (int32_t i = 0; i < assetMaps->Count(); ++i) {
    ComPtr<IJSONObject> edit;
    AssetMapping mapping;
    String failedKey;
    if (assetMaps->Get(i, edit.Out()) != S_OK || Failed(ReadJSON(edit, &mapping, &failedKey))) continue;
    groups[mapping.parentGlobalId].push_back(mapping);
  }
  return groups;
}

}  // namespace

bool ConvertedModels::HasRoom() const { return m_keptBytes < kMostKeptBytes; }

HRESULT ConvertedModels::ConvertEach(ITable* features, IJSONArray* assetMaps) {
  Objects3D objects;
  if (const HRESULT opened = objects.Init(features); opened != S_OK) return opened;
  for (const auto& [feature, mappings] : GroupByFeature(assetMaps)) {
    if (!HasRoom()) break;
    AssetLoader loader(objects);
    AssetList input;
    for (const AssetMapping& mapping : mappings) {
      Asset asset;
      const HRESULT loaded = loader.Load(mapping.assetHash, mapping.assetName, &asset);
      RETURN_IF_FAILED(loaded);
      if (loaded == S_OK) input.push_back(std::move(asset));
    }
    ConvertedObject object;
    if (const HRESULT converted = Convert(input, &object); Failed(converted) && !object.errors) return converted;
  }
  return S_OK;
}

void ConvertedModels::ConvertAhead(ITable* features, IJSONArray* assetMaps) {
  // The edit meets a failure again, and reports it in its place among the results.
  Ignore(ConvertEach(features, assetMaps));
  ClearErrorInfo();
}

HRESULT ConvertedModels::Convert(const AssetList& input, ConvertedObject* object) {
  std::vector<String> key = KeyOf(input);
  if (const auto found = m_kept.find(key); found != m_kept.end()) {
    *object = found->second;
    if (object->errors) return E_FAIL;
    object->outputs.insert(object->outputs.begin(), input.begin(), input.end());
    return S_OK;
  }
  const HRESULT converted = ConvertObject(input, ConversionFormats(), object);
  if (!HasRoom() || (Failed(converted) && !object->errors)) return converted;
  AssetList& outputs = m_kept.emplace(std::move(key), *object).first->second.outputs;
  std::erase_if(outputs, std::not_fn(&Asset::isGenerated));
  for (const Asset& asset : outputs) m_keptBytes += asset.data->size();
  return converted;
}

}  // namespace orvane
