// convert3D: stored assets in another format.
#include "assets3d/asset_request.h"
#include "assets3d/handlers.h"
#include "json/writer.h"
#include "layer/asset_mappings.h"
#include "layer/graphic_feature_layer.h"

namespace orvane {
namespace {

// All or nothing: the first entry that cannot be used ends the request with its own error kind.
// The list must have passed RequireList. The assets hold shared pointers to their bytes, so they
// outlive the loader.
AssetList LoadInputs(const AssetRequest& request) {
  AssetList inputs;
  IJSONArray* listed = request.parameters.assets;
  AssetLoader loader(request.objects);
  for (int32_t i = 0; i < listed->Count(); ++i) {
    ComPtr<IJSONObject> input;
    if (!listed->Get(i, &input)) request.ReportAssetsError(EditErrorKind::NoMainAsset);
    const std::optional<String> hash = TextMember(input, c_assetHash), name = TextMember(input, c_assetName);
    if (!hash) request.ReportAssetsError(EditErrorKind::AssetHashMissing);
    if (!name) request.ReportAssetsError(EditErrorKind::AssetNameMissing);
    std::optional<Asset> asset = loader.Load(*hash, *name);
    if (!asset) request.ReportAssetsError(EditErrorKind::AssetMissing);
    inputs.push_back(std::move(*asset));
  }
  return inputs;
}

// A conversion can fail in two ways: by an exception, which Guarded turns into an HRESULT, or by
// returning `errors`. Outputs are stored only when neither happened. Exceptions go to the log,
// while `errors` go to the client as details.
ConvertedObject ConvertAndStore(const AssetRequest& request, const AssetList& inputs) {
  ConvertedObject converted;
  const HRESULT result = Guarded([&] {
    // The converter takes a list of formats, and the single target is passed as a span of length
    // one.
    converted = ConvertObject(inputs, {&request.parameters.targetFormat, 1});
    if (!converted.errors) request.objects.StoreAssets(converted.outputs);
  });
  if (Succeeded(result) && !converted.errors) return converted;
  if (Failed(result)) Ignore(LogFailure(result, request.method));
  request.ReportAssetsError(EditErrorKind::NotConverted, converted.errors);
}

// A model does not know where it stands, so all that there is to tell is the way from its metres to the layer's units.
void WriteTransform(JSONWriter& writer, double unitsPerMetre) {
  if (unitsPerMetre == 1) return;
  // Only the scale differs from a default placement. For a layer in feet of 0.3048 metres it is 1
  // / 0.3048, about 3.28, on each axis.
  const Placement neutral{.scale = {unitsPerMetre, unitsPerMetre, unitsPerMetre}};
  const std::pair<const char*, const Vector3D&> vectors[] = {{"origin", neutral.origin},
                                                             {"translation", neutral.translation},
                                                             {"scale", neutral.scale},
                                                             {"rotation", neutral.axis}};
  writer.StartObject(c_transform);
  for (const auto& [name, vector] : vectors) {
    // Joins the name and the axis letter into keys such as "originX" and "scaleZ".
    for (size_t axis = 0; axis < vector.size(); ++axis) writer.Write(String(name) + "XYZ"[axis], vector[axis]);
  }
  writer.Write("rotationDeg", neutral.angle);
  writer.EndObject();
}

}  // namespace

// The elements of the list depend on the target format. Without one they are plain hashes, and the
// request is answered like a query. With one they are objects that carry a hash and a name.
void HandleREST_Convert3DOperation(ServiceCall& call) {
  const AssetRequest request(call, "GraphicOrvane::HandleREST_Convert3DOperation", kConvertParameters);
  request.RequireList(c_assets);
  JSONWriter writer;
  writer.StartObject();
  const String& target = request.parameters.targetFormat;
  if (target.empty()) return request.GenerateAssetsResponse(writer, request.ListedTexts());

  const ConvertedObject converted = ConvertAndStore(request, LoadInputs(request));

  // A model that has the format already is its own result.
  const bool hasFormat = EqualNoCase(converted.referenceFormat, target);
  std::vector<String> hashes;
  std::map<String, String> names;
  String normalized;
  for (const Asset& output : converted.outputs) {
    // A normalized file is listed in either case. Of the others, `hasFormat` false keeps the
    // generated outputs and skips the rest, and `hasFormat` true does the reverse: a generated
    // output then compares equal and is skipped.
    if (IsNormalizedAssetName(output.name)) {
      normalized = output.name;
    } else if (output.isGenerated == hasFormat) {
      continue;
    }
    hashes.push_back(output.hash);
    // Where two outputs have the same hash, emplace keeps the name of the first.
    names.emplace(output.hash, output.name);
  }
  // The reciprocal turns metres per unit into units per metre. This and the next member must be
  // written before GenerateAssetsResponse, which closes the root object.
  WriteTransform(writer, 1 / GetMetersPerUnit(request.layer->geometry.spatialReference));
  if (!normalized.empty()) writer.Write("normalized", normalized);
  request.GenerateAssetsResponse(writer, hashes, names);
}

}  // namespace orvane
