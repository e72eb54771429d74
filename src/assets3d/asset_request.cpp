/*
 * Reads the parameters of the asset operations and does the steps that their handlers share. A
 * handler constructs an AssetRequest with one of the tables below. The constructor reads the
 * input, finds the layer and opens the assets of its table, and the other methods rely on that.
 * Refusals leave through Fail, so a handler that goes on has a usable request. AssetLoader stands
 * apart: it turns hashes and names from a client into assets that share their bytes.
 */
#include "assets3d/asset_request.h"

#include "assets3d/handlers.h"
#include "json/writer.h"
#include "layer/asset_mappings.h"
#include "layer/graphic_feature_layer.h"
#include "request/answers.h"
#include "rest/lookup.h"

namespace orvane {
namespace {

using P = AssetParameters;

// One hash may come alone.
bool ReadHashes(P& parameters, std::string_view key) {
  // When Take yields no array, the text under the same key is tried, so "ab" is read as ["ab"]. An
  // absent or empty text gives false and leaves `assets` null, which RequireList refuses later.
  if (Take(parameters.input, key, &parameters.assets)) return true;
  const String hash = Member<String>(parameters.input, key).value_or("");
  if (hash.empty()) return false;
  parameters.assets = MakeJSONArray();
  parameters.assets->Put(hash);
  return true;
}

constexpr ParameterKey<P> kHashesKey = {c_assetHashes, ReadHashes};
constexpr ParameterName kAssetNames[] = {{c_assetHash},     {c_assetName}, {c_assetData},
                                         {"assetUploadId"}, {c_assetType}, {kAnyName}};
constexpr ParameterKey<P> kAssetsKey = {c_assets, Plain<&P::assets>, Need::Exact, kAssetNames};
constexpr ParameterKey<P> kTransportKey = {c_transportType,
                                           Code<&P::transportType, transportTypes, Case::Ignored, E_INVALIDARG>};

// A built-in array cannot have zero elements, so the empty list has to be a std::array.
constexpr std::array<ParameterKey<P>, 0> kNoKeys = {};
// Clients know the list of hashes by both names.
constexpr ParameterKey<P> kHashesKeys[] = {kHashesKey, kAssetsKey};
// Both list keys fill the same field, so the handlers test only `assets`, whichever name the
// client used.
constexpr ParameterKey<P> kQueryKeys[] = {kHashesKey, kAssetsKey, kTransportKey};
constexpr ParameterKey<P> kConvertKeys[] = {kAssetsKey, kTransportKey, {"targetFormat", Plain<&P::targetFormat>}};
constexpr ParameterKey<P> kUploadKeys[] = {kAssetsKey};
// The cleanup handler multiplies the two values. Without units the factor stays 0, and so does the
// product, which it refuses.
constexpr ParameterKey<P> kCleanupKeys[] = {
    {"retentionPeriodUnits", Code<&P::secondsPerUnit, retentionPeriodUnits, Case::Exact, E_INVALIDARG>},
    {c_retentionPeriod, Plain<&P::retentionPeriod>},
};

}  // namespace

// The extern declaration in handlers.h gives these constants external linkage; a const at
// namespace scope would otherwise be local to this file.
constinit const ParameterTable<AssetParameters> kAssetItemParameters = TableOf<kNoKeys>,
                                                kHashesParameters = TableOf<kHashesKeys>,
                                                kQueryAssetsParameters = TableOf<kQueryKeys>,
                                                kConvertParameters = TableOf<kConvertKeys>,
                                                kUploadParameters = TableOf<kUploadKeys>,
                                                kCleanupParameters = TableOf<kCleanupKeys>;

AssetRequest::AssetRequest(ServiceCall& call, std::string_view method, const ParameterTable<AssetParameters>& keys,
                           std::optional<HRESULT> withoutObjects)
    : call(call), method(method), reporter(call, method) {
  keys.Read(call.request.input, &parameters);
  // This has to follow Read, which provides `parameters.input`.
  if (call.route.rule.callers == Callers::Editors) CheckRequestNames(parameters.input, keys.names);
  layer = &GetDataTable(call);
  const HRESULT found = objects.Init(layer->source.table);
  ThrowIfFailed(found);
  // Init has three outcomes: a failure has thrown by now, S_OK means that the assets are open, and
  // another success code means that the table has none. A test for mere success would miss that
  // last case.
  if (found == S_OK) return;
  constexpr EditErrorKind kKind = EditErrorKind::NoObjects3D;
  if (withoutObjects) Fail(RefuseRequest(*withoutObjects, ErrorOf(kKind).text));
  ReportAssetsError(kKind);
}

void AssetRequest::RequireList(std::string_view key) const {
  if (!parameters.assets) Fail(RefuseParameter(E_FAIL, key));
}

// Reads the list without a null test, so RequireList has to come first. Skipped elements leave no
// gap: positions in the result need not match those in the list.
std::vector<String> AssetRequest::ListedTexts() const {
  std::vector<String> texts;
  for (int32_t i = 0; i < parameters.assets->Count(); ++i) {
    if (String text; parameters.assets->Get(i, &text)) texts.push_back(std::move(text));
  }
  return texts;
}

// The answer is written before Fail ends the call, so callers need no return after this.
void AssetRequest::ReportAssetsError(EditErrorKind kind, IJSONArray* details) const {
  const EditError error = ErrorOf(kind);
  Fail(AnswerError(call.response, error.code, error.text, {.detailObjects = details}));
}

void AssetRequest::GenerateAssetsResponse(JSONWriter& writer, std::span<const String> hashes,
                                          const std::map<String, String>& names) const {
  const bool isEmbedded = parameters.transportType == TransportType::Embedded;
  const String baseUrl = GetAssetsBaseUrl(*layer);
  writer.StartArray(c_assets);
  // Bytes are requested only for the embedded transport, and `asset.data` is dereferenced only in
  // that case. The order is that of GetAssets, so clients have to match entries by hash.
  for (const Asset& asset : objects.GetAssets(hashes, isEmbedded)) {
    writer.StartObject();
    writer.Write(c_assetHash, asset.hash);
    writer.Write(c_contentType, AssetContentTypeOf(asset.type));
    if (const auto name = names.find(asset.hash); name != names.end()) writer.Write(c_assetName, name->second);
    writer.Write(isEmbedded ? c_assetData : c_assetURL, isEmbedded ? EncodeBase64(*asset.data) : baseUrl + asset.hash);
    writer.EndObject();
  }
  writer.EndArray();
  writer.EndObject();
  AnswerDocument(call.response, writer);
}

std::optional<Asset> AssetLoader::Load(const String& hash, const String& name) {
  // A new hash gets a null entry here, filled below through the reference. If nothing is stored,
  // the entry stays null and the next call asks again. Two names with one hash cause one read and
  // give two assets that point to the same bytes.
  std::shared_ptr<const String>& data = m_loaded[hash];
  if (!data) {
    const AssetList found = m_objects.GetAssets({&hash, 1}, true);
    if (found.empty()) return std::nullopt;
    data = found.front().data;
  }
  return Asset{.name = name, .type = AssetTypeOf(name), .hash = hash, .data = data};
}

}  // namespace orvane
