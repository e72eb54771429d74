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

// Upper-case digits are refused, and so is text of any length other than 64, including empty text.
bool IsHash(std::string_view text) {
  return text.size() == kHashLength && text.find_first_not_of("0123456789abcdef") == text.npos;
}

// Without the quotes round it.
String EntityTagOf(const RestCall& call) { return Replace(RequestETag(call), "\"", ""); }

// The bare address of an asset is what viewers load, so it gives the file itself.
bool WantsBase64(const RestRequest& request) {
  // JSON counts only when the client asked for it. If `defaultFormat` is true, the format was
  // filled in, and the file itself is sent. An absent property compares unequal to true and so
  // counts as asked for.
  return EqualNoCase(request.format, "json") && Member<bool>(request.properties, "defaultFormat") != true;
}

void AnswerAsBase64(const AssetRequest& request, const Asset& asset) {
  JSONWriter writer;
  writer.StartObject();
  writer.Write(c_assetHash, asset.hash);
  writer.Write(c_contentType, AssetContentTypeOf(asset.type));
  writer.Write(c_assetData, EncodeBase64(*asset.data));
  writer.EndObject();
  AnswerDocument(request.call.response, writer);
  ApplyETag(EntityTagOf(request.call), request.call.response);
}

void AnswerWithBytes(RestResponse& response, const Asset& asset) {
  AnswerBytes(response, *asset.data, AssetContentTypeOf(asset.type));
  response.Properties()->Put("Content-Disposition: attachment;filename=",
                             Format("\"%s%s\"", asset.hash, AssetExtensionOf(asset.type)));
}

// Uses only the hash and the type, because the handler does not load the bytes of a large asset.
// The body is a short JSON document that names the file, and the "returnType" property marks it as
// such.
void AnswerThroughFile(const AssetRequest& request, const Asset& asset) {
  const String& folder = request.call.server.map.outputDirectory;
  if (folder.empty()) Fail(E_FAIL, "The service has no output folder.");
  const String file = request.objects.GetAssetFile(asset.hash, folder + "/KELVO3DO");
  JSONWriter writer;
  writer.StartObject();
  writer.Write("outputPath", file);
  writer.Write(c_name, asset.hash + AssetExtensionOf(asset.type));
  writer.Write(c_contentType, AssetContentTypeOf(asset.type));
  writer.EndObject();
  RestResponse& response = request.call.response;
  response.body = Variant::FromBytes(writer.TakeText());
  response.Properties()->Put("returnType", "file");
}

}  // namespace

// Chooses between four answers: Base64 in JSON, the bytes, a file, or only the entity tag when the
// client has the asset already. The choice is made before the assets are fetched, so that bytes
// are read only for the first two.
void HandleREST_AssetResource(ServiceCall& call) {
  const AssetRequest request(call, "GraphicOrvane::HandleREST_AssetResource", kAssetItemParameters, E_FAIL);
  const String hash(ResourceId(call, c_assets)), tag = EntityTagOf(call);
  const bool wantsBase64 = WantsBase64(call.request);
  // The hash is the digest of the bytes, so a client that has them is told so without reading them.
  const bool isKnown = EqualNoCase(tag, hash);
  // A hash without a size counts as 0 and so as not large; the empty result below then refuses it.
  // An asset of exactly 16777216 bytes still goes inline, since the comparison is strict.
  const bool isLarge = request.objects.GetAssetSize(hash).value_or(0) > kLargestInlineAsset;
  // With Base64 the bytes are needed whatever the size, and even if the tag matches.
  const AssetList found = request.objects.GetAssets({&hash, 1}, wantsBase64 || !(isLarge || isKnown));
  if (found.empty()) Fail(RefuseRequest(E_FAIL, ErrorOf(EditErrorKind::AssetMissing).text));

  const Asset& asset = found.front();
  if (wantsBase64) return AnswerAsBase64(request, asset);
  // For a known asset the bytes were not loaded, so neither function may run; the tag alone makes
  // the answer.
  if (!isKnown) isLarge ? AnswerThroughFile(request, asset) : AnswerWithBytes(call.response, asset);
  ApplyETag(tag, hash, call.response);
}

void HandleREST_HasAssetsOperation(ServiceCall& call) {
  const AssetRequest request(call, "GraphicOrvane::HandleREST_HasAssetsOperation", kHashesParameters, E_FAIL);
  request.RequireList(c_assetHashes);
  // The entries start out empty, and one that stays empty fails IsHash. A single bad element ends
  // the whole request, with that element in the details.
  std::vector<String> hashes(request.parameters.assets->Count());
  for (int32_t i = 0; i < std::ssize(hashes); ++i) {
    request.parameters.assets->Get(i, &hashes[i]);
    if (!IsHash(hashes[i])) request.ReportAssetsError(EditErrorKind::AssetMissing, ErrorList(hashes[i]));
  }
  // No bytes are requested, since the answer only repeats the hashes that are stored. A client
  // finds the missing ones by comparing it with its own list.
  const AssetList stored = request.objects.GetAssets(hashes, false);

  JSONWriter writer;
  writer.StartObject();
  writer.StartArray(c_assetHashes);
  for (const Asset& asset : stored) writer.Write({}, asset.hash);
  writer.EndArray();
  writer.EndObject();
  AnswerDocument(call.response, writer);
}

void HandleREST_QueryAssetsOperation(ServiceCall& call) {
  const AssetRequest request(call, "GraphicOrvane::HandleREST_QueryAssetsOperation", kQueryAssetsParameters);
  // Must precede ListedTexts, which uses the list without testing it.
  request.RequireList(c_assetHashes);
  JSONWriter writer;
  writer.StartObject();
  request.GenerateAssetsResponse(writer, request.ListedTexts());
}

}  // namespace orvane
