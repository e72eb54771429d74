// uploadAssets and cleanupAssets.
#include <set>
#include <variant>

#include "assets3d/asset_request.h"
#include "assets3d/handlers.h"
#include "base/caller.h"
#include "base/deadline.h"
#include "json/writer.h"
#include "request/answers.h"
#include "request/uploads.h"

namespace orvane {
namespace {

using Upload = std::variant<Asset, EditErrorKind>;

// The bytes come in Base64, or else as an upload.
Upload ReadUpload(IJSONObject* input, std::string_view method) {
  // An element of the list that is not an object arrives here as null.
  if (!input) return EditErrorKind::AssetNoObject;
  String name = "asset";
  const std::optional<String> data = TextMember(input, c_assetData);
  std::optional<String> bytes = data ? DecodeBase64(*data) : std::nullopt;
  // Base64 that cannot be decoded ends up here just like absent data. The upload id is then tried,
  // and without one the error is AssetDataMissing.
  if (!bytes) {
    const std::optional<String> id = TextMember(input, "assetUploadId");
    if (!id) return EditErrorKind::AssetDataMissing;
    UploadedItemData item;
    // Fetching and reading are guarded apart because they give different error kinds, and only a
    // failed read is logged.
    if (Failed(Guarded([&] { item = FetchUpload(*id); }))) return EditErrorKind::AssetNotFetched;
    const HRESULT read = GuardedOut(&bytes, [&] { return ReadWholeFile(item.localPath); });
    if (Failed(read)) {
      Ignore(LogFailure(read, method));
      return EditErrorKind::NotConverted;
    }
    name = item.fileName;
  }
  const std::optional<String> type = TextMember(input, c_assetType);
  if (!type) return EditErrorKind::AssetTypeMissing;
  const String extension = AssetExtensionOf(*type);
  // The name has to end in the extension of the stated type. With the extension ".glb", "asset"
  // becomes "asset.glb", while "Tree.GLB" stays as it is because case is ignored.
  return MakeAsset(EndsWithNoCase(name, extension) ? name : name + extension, std::move(*bytes));
}

// The variant holds either an asset or an error kind, so once get_if gives null, std::get for the
// kind cannot throw.
void WriteUploadResult(JSONWriter& writer, const Upload& upload) {
  const Asset* asset = std::get_if<Asset>(&upload);
  writer.StartObject();
  writer.Write(c_success, asset != nullptr);
  if (asset) {
    writer.Write(c_assetHash, asset->hash);
  } else {
    const EditError error = ErrorOf(std::get<EditErrorKind>(upload));
    writer.StartObject(c_error);
    writer.Write(c_code, error.code);
    writer.Write(c_description, error.text);
    writer.EndObject();
  }
  writer.EndObject();
}

}  // namespace

// Works in two phases. First every element is read and its result written, so one bad element does
// not stop the others. Then the good ones are stored together, and only after that is the answer
// sent, so no client is told of success for assets that were not stored.
void HandleREST_UploadAssetsOperation(ServiceCall& call) {
  const AssetRequest request(call, "GraphicOrvane::HandleREST_UploadAssetsOperation", kUploadParameters);
  IJSONArray* inputs = request.parameters.assets;
  if (!inputs) Fail(RefuseParameter(E_POINTER, c_assets));

  AssetList assets;
  // One upload may be named any number of times.
  std::set<String> hashes;
  JSONWriter writer;
  writer.StartObject();
  writer.StartArray("uploadResults");
  for (int32_t i = 0; i < inputs->Count(); ++i) {
    // Tested in each round, because a single element may mean fetching and reading a whole file.
    CheckDeadline();
    ComPtr<IJSONObject> input;
    inputs->Get(i, &input);
    const Upload upload = ReadUpload(input, request.method);
    // What a failed element left behind must not be attributed to the next one.
    ClearErrorInfo();
    WriteUploadResult(writer, upload);
    const Asset* asset = std::get_if<Asset>(&upload);
    // Assets with equal bytes have the same hash. The second insert then gives false, so they are
    // stored once, though each element still gets its own result.
    if (asset && hashes.insert(asset->hash).second) assets.push_back(*asset);
  }
  writer.EndArray();
  writer.EndObject();

  if (const HRESULT stored = Guarded([&] { request.objects.StoreAssets(assets); }); Failed(stored)) {
    Ignore(LogFailure(stored, request.method));
    // Replaces the results collected so far: the request fails as a whole.
    request.ReportAssetsError(EditErrorKind::Object3DNotStored);
  }
  AnswerDocument(call.response, writer);
}

void HandleREST_CleanupAssetsOperation(ServiceCall& call) {
  constexpr char kCleanupAssetsOperation[] = "GraphicOrvane::HandleREST_CleanupAssetsOperation";
  if (!CurrentCaller().isOwner) {
    // The caller is tested before an AssetRequest exists, so the refusal needs a reporter of its
    // own.
    const ServerAndRestLogReporter reporter(call, kCleanupAssetsOperation);
    Fail(reporter.RefuseWithStatus(400, "cleanupAssets is not supported for non-admin user."));
  }
  const AssetRequest request(call, kCleanupAssetsOperation, kCleanupParameters, E_FAIL);
  // A product that wrapped round would delete what is to be kept.
  const int64_t seconds = int64_t{request.parameters.retentionPeriod} * request.parameters.secondsPerUnit;
  // The product is formed in 64 bits, which hold any product of two 32-bit values. With 86400
  // seconds per unit, 30 gives 2592000 and passes. 50000 gives 4320000000, which 32 bits would
  // wrap to 25032704, under 290 days; here it is refused. Zero, from a missing period or unit, is
  // refused as well.
  if (seconds <= 0 || !std::in_range<int32_t>(seconds)) Fail(RefuseParameter(E_INVALIDARG, c_retentionPeriod));
  request.objects.CleanupAssets(static_cast<int32_t>(seconds));

  const ComPtr<IJSONObject> answer = MakeJSONObject();
  answer->Put(c_success, true);
  AnswerDocument(call.response, answer);
}

}  // namespace orvane
