#pragma once

#include <map>

#include "geodatabase/objects3d.h"
#include "json/parameters.h"
#include "module/edit_result.h"
#include "module/service_data.h"
#include "request/refusals.h"
#include "service/service_call.h"

// What the handlers of assets share.
namespace orvane {

class GraphicFeatureLayer;

struct AssetParameters : RequestParameters {
  // Of the key "assets" or "assetHashes".
  ComPtr<IJSONArray> assets;
  TransportType transportType = TransportType::Url;
  String targetFormat;
  int32_t retentionPeriod = 0;
  // 0 when none are given.
  int32_t secondsPerUnit = 0;
};

// One request to the assets of a layer; it writes the begin and end lines of the trace.
struct AssetRequest {
  // Reads the parameters and finds the layer and its assets. Where it has none, the request is answered with
  // NoObjects3D, or fails with `withoutObjects` when that is given.
  AssetRequest(ServiceCall& call, std::string_view method, const ParameterTable<AssetParameters>& keys,
               std::optional<HRESULT> withoutObjects = {});

  // E_FAIL when there is no list of assets or hashes.
  void RequireList(std::string_view key) const;
  // The elements of that list that are texts.
  std::vector<String> ListedTexts() const;

  // Answers with the code and the words of the kind. `details` may be null.
  [[noreturn]] void ReportAssetsError(EditErrorKind kind, IJSONArray* details = nullptr) const;
  // Adds "assets" to the open root object, closes it and answers. Of the hashes, those that are stored are listed, each
  // with its bytes or its address, and with its name where `names` has one.
  void GenerateAssetsResponse(JSONWriter& writer, std::span<const String> hashes,
                              const std::map<String, String>& names = {}) const;

  ServiceCall& call;
  const std::string_view method;
  const ServerAndRestLogReporter reporter;
  AssetParameters parameters;
  GraphicFeatureLayer* layer = nullptr;
  Objects3D objects;
};

// Loads the files of one model. Bytes that several of them share are in memory once, however often a client names them.
class AssetLoader {
 public:
  explicit AssetLoader(const Objects3D& objects) : m_objects(objects) {}

  // The stored bytes under the name that a client gives them, which decides about their type.
  std::optional<Asset> Load(const String& hash, const String& name);

 private:
  const Objects3D& m_objects;
  std::map<String, std::shared_ptr<const String>> m_loaded;
};

}  // namespace orvane
