/*
 * Knows the formats of models and derives from a file's name what the other code needs: its type,
 * extension, content type and the format it belongs to. Everything about models comes from one
 * table; any other file has its plain extension as type. MakeAsset joins the type with the hash of
 * the bytes.
 */
#include "geodatabase/objects3d/formats.h"

#include <algorithm>
#include <cctype>

#include "base/files.h"
#include "base/hash.h"
#include "base/text.h"
#include "geodatabase/objects3d.h"

namespace kelvo {

using namespace objects3d;

namespace {

// The last member tells whether a model is complete in one file. Where it is false, BelongsTo also
// accepts the files that come with the model.
constexpr ModelFormat kFormats[] = {
    {"3D_glb", ".glb", "model/gltf-binary", "glb2", true},
    {"3D_gltf", ".gltf", "model/gltf+json", "gltf2", false},
    {"3D_obj", ".obj", "model/obj", "obj", false},
    {"3D_dae", ".dae", "model/vnd.collada+xml", "collada", false},
    // As text: assimp cannot read its own binary FBX.
    {"3D_fbx", ".fbx", "application/octet-stream", "fbxa", true},
    {"3D_usdz", ".usdz", "model/vnd.usdz+zip", "", true},
};

constexpr size_t kLongestExtension = 16;

}  // namespace

const ModelFormat* objects3d::FindFormat(std::string_view type) {
  const auto found = std::ranges::find_if(kFormats, [&](const auto& format) { return EqualNoCase(format.type, type); });
  return found == std::end(kFormats) ? nullptr : found;
}

// A type goes into file names and headers, so it holds nothing but letters and digits.
String AssetTypeOf(std::string_view fileName) {
  for (const ModelFormat& format : kFormats) {
    if (EndsWithNoCase(fileName, format.extension)) return String(format.type);
  }
  const size_t dot = fileName.rfind('.');
  const std::string_view extension = dot == fileName.npos ? "" : fileName.substr(dot + 1);
  // isalnum is undefined for negative values, hence the unsigned letters. An empty extension
  // passes this test and is caught below. "wood.PNG" gives "png"; "readme" and "x.c++" give "dat".
  const bool isPlain = std::ranges::all_of(extension, [](unsigned char letter) { return std::isalnum(letter); });
  return isPlain && !extension.empty() && extension.size() <= kLongestExtension ? ToLower(extension) : "dat";
}

String AssetExtensionOf(std::string_view type) {
  const ModelFormat* format = FindFormat(type);
  // For all but models the type is the extension itself: "png" gives ".png".
  return format ? String(format->extension) : "." + String(type);
}

String AssetContentTypeOf(std::string_view type) {
  const ModelFormat* format = FindFormat(type);
  return format ? String(format->contentType) : ContentTypeOf(type);
}

bool BelongsTo(std::string_view format, std::string_view fileName) {
  const ModelFormat* wanted = FindFormat(format);
  if (!wanted) return format == kAnyFormat;
  const String type = AssetTypeOf(fileName);
  // house.mtl belongs to 3D_obj but not to 3D_glb, which is one file. Another model, such as
  // house.dae, belongs to neither.
  return Is3DAssetType(type) ? type == wanted->type : !wanted->isOneFile;
}

std::vector<String> ConvertibleFormats() {
  std::vector<String> types;
  for (const ModelFormat& format : kFormats) {
    if (!format.exporter.empty()) types.emplace_back(format.type);
  }
  return types;
}

std::vector<String> ConversionFormats() { return {"3D_glb"}; }

Asset MakeAsset(std::string_view name, String data) {
  // The hash is taken before the next statement moves the bytes away.
  Asset asset{.name = String(name), .type = AssetTypeOf(name), .hash = Sha256Hex(data)};
  asset.data = std::make_shared<const String>(std::move(data));
  return asset;
}

}  // namespace kelvo
