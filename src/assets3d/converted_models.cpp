/*
 * Converts the models of an edit and keeps the results in memory, so that a later request for the
 * same input is a lookup. ConvertAhead groups the asset maps by feature, loads the files of each
 * group and passes them to Convert, which fills the map. Kept results leave out the input files,
 * and a hit puts them back.
 */
#include "assets3d/converted_models.h"

#include "assets3d/asset_request.h"

namespace orvane {
namespace {

// The limit is tested before a model is added, not after, so the last one kept may exceed it.
constexpr size_t kMostKeptBytes = 256 << 20;

// Names and hashes alternate in input order, so the same files in another order make a different
// key.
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
    if (!assetMaps->Get(i, &edit) || Failed(ReadJSON(edit, &mapping, &failedKey))) continue;
    groups[mapping.parentGlobalId].push_back(mapping);
  }
  return groups;
}

}  // namespace

bool ConvertedModels::HasRoom() const { return m_keptBytes < kMostKeptBytes; }

void ConvertedModels::ConvertEach(ITable* features, IJSONArray* assetMaps) {
  Objects3D objects;
  const HRESULT opened = objects.Init(features);
  ThrowIfFailed(opened);
  if (opened != S_OK) return;
  for (const auto& [feature, mappings] : GroupByFeature(assetMaps)) {
    if (!HasRoom()) break;
    AssetLoader loader(objects);
    AssetList input;
    for (const AssetMapping& mapping : mappings) {
      std::optional<Asset> asset = loader.Load(mapping.assetHash, mapping.assetName);
      // Files that are not stored are left out, so the key covers only those found.
      if (asset) input.push_back(std::move(*asset));
    }
    Convert(input);
  }
}

void ConvertedModels::ConvertAhead(ITable* features, IJSONArray* assetMaps) {
  // The edit meets a failure again, and reports it in its place among the results.
  Ignore(Guarded([&] { ConvertEach(features, assetMaps); }));
  // A failure that was ignored must not leave its error text behind for a later one.
  ClearErrorInfo();
}

ConvertedObject ConvertedModels::Convert(const AssetList& input) {
  std::vector<String> key = KeyOf(input);
  if (const auto found = m_kept.find(key); found != m_kept.end()) {
    // Works on a copy, so the kept entry stays without the input files. Failed conversions are
    // kept too, and come back with their `errors` and nothing added.
    ConvertedObject object = found->second;
    if (!object.errors) object.outputs.insert(object.outputs.begin(), input.begin(), input.end());
    return object;
  }
  ConvertedObject object = ConvertObject(input, ConversionFormats());
  if (!HasRoom()) return object;
  // The map gets its own copy of the object, so removing the input files from it does not change
  // what is returned. Only the generated bytes count towards the limit.
  AssetList& outputs = m_kept.emplace(std::move(key), object).first->second.outputs;
  std::erase_if(outputs, std::not_fn(&Asset::isGenerated));
  for (const Asset& asset : outputs) m_keptBytes += asset.data->size();
  return object;
}

}  // namespace orvane
