#pragma once

#include <array>
#include <memory>
#include <optional>
#include <span>
#include <string_view>
#include <vector>

#include "geodatabase/asset_mapping.h"
#include "geodatabase/table.h"
#include "json/document.h"

// Features that are 3D models. The files of a model are assets, stored once under their hash; asset maps tie them to a
// feature, whose own shape is the box round the model.
namespace kelvo {

// Types of assets: "3D_glb" and its like for models, else the file's extension in small letters.
String AssetTypeOf(std::string_view fileName);
// With its dot.
String AssetExtensionOf(std::string_view type);
String AssetContentTypeOf(std::string_view type);
inline bool Is3DAssetType(std::string_view type) { return type.starts_with("3D_"); }
// The format to which every file belongs.
inline constexpr char kAnyFormat[] = "any";
// Its own model, and for a format of several files all that is no model.
bool BelongsTo(std::string_view format, std::string_view fileName);
// Those that are read and written.
std::vector<String> ConvertibleFormats();
// What every new object is converted to.
std::vector<String> ConversionFormats();

struct Asset {
  bool IsMain() const { return Is3DAssetType(type); }

  String name, type;
  // SHA-256 of the bytes, in small letters.
  String hash;
  // Of its asset map.
  String globalId;
  int32_t flags = 0;
  // Null where the bytes were not asked for.
  std::shared_ptr<const String> data;
  bool isGenerated = false;
};
using AssetList = std::vector<Asset>;

// The type follows from the name; the bytes are not looked into.
Asset MakeAsset(std::string_view name, String data);

// East, north and up.
using Vector3D = std::array<double, 3>;

// In metres from the model's own origin.
struct Bounds3D {
  Vector3D low{}, high{};
};

// Where a model stands: it is scaled, turned counter-clockwise about the axis, moved, and set on the origin.
struct Placement {
  // In the reference of the class; the rest is in metres and degrees.
  Vector3D origin{};
  Vector3D translation{}, scale{1, 1, 1}, axis{0, 0, 1};
  double angle = 0;
};

struct ConvertedObject {
  // The type of the main asset.
  String referenceFormat;
  // The input, then the files of each format that is not the main asset's own, named after it.
  AssetList outputs;
  Bounds3D bounds;
  // [{"error": text}] when the model is at fault.
  ComPtr<IJSONArray> errors;
};

// With `errors` unless there is exactly one main asset, which can be read, has a vertex and can be written in these
// formats. The work is done by a process of its own, which sees the input and nothing else.
ConvertedObject ConvertObject(const AssetList& input, std::span<const String> formats);
// A list in the form of those errors.
ComPtr<IJSONArray> ErrorList(std::string_view text);

// Gives a multipatch class the columns of the placement and its two tables; false when it has them.
bool Make3DObjectClass(ITable* features);
// False for null.
bool Is3DObjectClass(ITable* table);
// Whether it is one of the two tables of such a class.
bool IsAssetTable(ITable* table);

// The assets and asset maps of one class. Asset maps have its history, and are those of the state in which it was
// opened; assets are the same in all states.
class Objects3D {
 public:
  // S_FALSE for a class of another kind.
  HRESULT Init(ITable* features);

  // Those that are stored, each once and in the order asked, without names.
  AssetList GetAssets(std::span<const String> hashes, bool data) const;
  // Nothing for one that is not stored.
  std::optional<int32_t> GetAssetSize(std::string_view hash) const;
  // A copy in that folder, made piece by piece and only once, under a name that nobody can guess.
  String GetAssetFile(std::string_view hash, std::string_view folder) const;
  // All or none. A hash that is stored keeps its row, and counts as stored now.
  void StoreAssets(const AssetList& assets) const;
  // Removes what was stored longer ago and is named by no asset map of any version or past moment.
  void CleanupAssets(int32_t seconds) const;

  // The columns of an asset map that are members of AssetMapping.
  Fields AssetMapFields() const;
  // Of these features, by global id; without addresses.
  std::vector<AssetMapping> GetAssetMaps(std::span<const String> owners) const;
  // Stores what was generated and replaces the feature's asset maps. An asset without global id gets one.
  void WriteObject(const String& owner, AssetList* assets) const;

 private:
  // An expression over the row of an asset, or nothing.
  std::optional<int64_t> Find(std::string_view what, std::string_view hash) const;

  ComPtr<ITable> m_assets, m_maps;
};

// Stores the feature with its placement and, as its shape, the box round the placed bounds. Empty columns are neutral
// and an empty origin is the middle of the bottom of its shape, so the same model again moves nothing. With neither
// origin nor shape it stays without shape. E_INVALID_GEOMETRY, and nothing is stored, when the box has no place.
void Place3DObject(IRow* feature, const Bounds3D& bounds);
// Of lengths on the ground; for a geographic reference, of heights.
double GetMetersPerUnit(ISpatialReference* reference);

}  // namespace kelvo
