// Testing for assets, listing them and handing them out.
#include "assets3d/asset_request.h"
#include "assets3d/handlers.h"
#include "json/writer.h"
#include "request/answers.h"
#include "service/graphic_orvane.h"

namespace orvane {
namespace {

// A larger asset goes to the host as a file.
constexpr int32_t kLargestInlineAsset = 16 << 20;
constexpr size_t kHashLength = 64;

bool IsHash(std::string_view text) {
  return text.size() == kHashLength && text.find_first_not_of("0123456789abcdef") == text.npos;
}

// Without the quotes round it.
String EntityTagOf(const RestCall& call) { return Replace(RequestETag(call), "\"", ""); }

// The bare address of an asset is what viewers load, so it gives the file itself.
bool WantsBase64(const RestRequest& request) {
  return EqualNoCase(request.format, gJson) && Member<bool>(request.properties, "defaultFormat") != true;
}

HRESULT AnswerAsBase64(const AssetRequest& request, const Asset& asset) {
  JSONWriter writer;
  writer.StartObject();
  writer.Write(gAssetHash, asset.hash);
  writer.Write(gContentType, AssetContentTypeOf(asset.type));
  writer.Write(gAssetData, EncodeBase64(*asset.data));
  writer.EndObject();
  RETURN_IF_FAILED(AnswerDocument(request.call.response, writer));
  return ApplyETag(EntityTagOf(request.call), request.call.response);
}

HRESULT AnswerWithBytes(RestResponse& response, const Asset& asset) {
  RETURN_IF_FAILED(AnswerBytes(response, *asset.data, AssetContentTypeOf(asset.type)));
  return response.Properties()->Add("Content-Disposition: attachment;filename=",
                                    Format("\"%s%s\"", asset.hash, AssetExtensionOf(asset.type)));
}

HRESULT AnswerThroughFile(const AssetRequest& request, const Asset& asset) {
  const String& folder = request.call.server.map.outputDirectory;
  if (folder.empty()) return Refuse(E_FAIL, "The service has no output folder.");
  String file;
  RETURN_IF_FAILED(request.objects.GetAssetFile(asset.hash, folder + "/KELVO3DO", &file));
  JSONWriter writer;
  writer.StartObject();
  writer.Write("outputPath", file);
  writer.Write(c_name, asset.hash + AssetExtensionOf(asset.type));
  writer.Write(gContentType, AssetContentTypeOf(asset.type));
  writer.EndObject();
  RestResponse& response = request.call.response;
  response.body = Variant::FromBytes(writer.TakeText());
  return response.Properties()->Add("returnType", "file");
}

}  // namespace

HRESULT HandleREST_AssetResource(ServiceCall& call) {
  AssetRequest request(call, "GraphicOrvane::HandleREST_AssetResource");
  RETURN_IF_FAILED(request.Begin(kAssetItemParameters, E_FAIL));
  const String hash(ResourceId(call, gAssets)), tag = EntityTagOf(call);
  const bool wantsBase64 = WantsBase64(call.request);
  // The hash is the digest of the bytes, so a client that has them is told so without reading them.
  const bool isKnown = EqualNoCase(tag, hash);
  int32_t size = 0;
  RETURN_IF_FAILED(request.objects.GetAssetSize(hash, &size));
  const bool isLarge = size > kLargestInlineAsset;
  AssetList found;
  RETURN_IF_FAILED(request.objects.GetAssets({&hash, 1}, wantsBase64 || !(isLarge || isKnown), &found));
  if (found.empty()) return RefuseRequest(E_FAIL, ErrorOf(EditErrorKind::AssetMissing).text);

  const Asset& asset = found.front();
  if (wantsBase64) return AnswerAsBase64(request, asset);
  if (!isKnown) RETURN_IF_FAILED(isLarge ? AnswerThroughFile(request, asset) : AnswerWithBytes(call.response, asset));
  return ApplyETag(tag, hash, call.response);
}

HRESULT HandleREST_HasAssetsOperation(ServiceCall& call) {
  AssetRequest request(call, "GraphicOrvane::HandleREST_HasAssetsOperation");
  RETURN_IF_FAILED(request.Begin(kHashesParameters, E_FAIL));
  RETURN_IF_FAILED(request.RequireList(gAssetHashes));
  std::vector<String> hashes(request.parameters.assets->Count());
  for (int32_t i = 0; i < std::ssize(hashes); ++i) {
    RETURN_IF_FAILED(request.parameters.assets->Get(i, &hashes[i]));
    if (!IsHash(hashes[i])) return request.ReportAssetsError(EditErrorKind::AssetMissing, ErrorList(hashes[i]));
  }
  AssetList stored;
  RETURN_IF_FAILED(request.objects.GetAssets(hashes, false, &stored));

  JSONWriter writer;
  writer.StartObject();
  writer.StartArray(gAssetHashes);
  for (const Asset& asset : stored) writer.Write({}, asset.hash);
  writer.EndArray();
  writer.EndObject();
  return AnswerDocument(call.response, writer);
}

HRESULT HandleREST_QueryAssetsOperation(ServiceCall& call) {
  AssetRequest request(call, "GraphicOrvane::HandleREST_QueryAssetsOperation");
  RETURN_IF_FAILED(request.Begin(kQueryAssetsParameters));
  RETURN_IF_FAILED(request.RequireList(gAssetHashes));
  JSONWriter writer;
  writer.StartObject();
  return request.GenerateAssetsResponse(writer, request.ListedTexts());
}

}  // namespace orvane
