/*
 * Defines the object a host creates and registers its class. REST requests are logged and passed
 * to the base class, SOAP messages go to DispatchMessage, and questions about edited data go to
 * free functions that take the service as their first argument. The methods here mainly check out
 * pointers, turn exceptions into results through Guarded, and translate "nothing found" into
 * S_FALSE.
 */
#include "faces/interfaces.h"
#include "faces/layer_object.h"
#include "faces/packages/replication_interface.h"
#include "faces/soap.h"
#include "module/log.h"
#include "query/service_edits.h"
#include "rest/authorization.h"
#include "routes/routes.h"
#include "service/graphic_orvane.h"

namespace orvane {
namespace {

using Text = std::string_view;

constexpr char kRestMethod[] = "GraphicOrvane::HandleRESTRequest";

void LogRequest(const RestRequest& request) {
  // Comes first so that without summary logging no request pays for parsing and formatting.
  if (!WillLog(kLogSummary)) return;
  LogTrace(kRestMethod, "Starting of the method.");
  // Two characters hold no more than an empty object, so a body of "{}" ends here, and its
  // properties aren't logged either.
  if (request.input.size() <= std::string_view("{}").size()) return;
  const String path =
      request.operation.empty() ? String(request.resource) : Format("%s/%s", request.resource, request.operation);
  const ComPtr<IJSONObject> input = TryParseJSON(request.input);
  // Input that doesn't parse gives no object for RedactedText, so a fixed phrase is logged and not
  // the raw text.
  LogDetail(path, "%s ## inputJSON = %s", kRestMethod, input ? RedactedText(input) : "(not JSON)");
  LogDetail(path, "%s ## requestProperties = %s", kRestMethod, RedactedText(request.properties));
}

// What a host creates: the service's state with all its doors. No method here does more than call one function.
class FeatureService final
    : public ComObject<GraphicOrvane, IGraphicOrvane, IGraphicOrvane2, IGraphicOrvane3, IGraphicOrvaneImpl,
                       IGraphicOrvaneReplication, IOrvaneReturnServiceEdits> {
 public:
  FeatureService() : ComObject(Routes(), AuthorizeRoute) {}

  const ClassIdentity& Identity() const noexcept override { return kGraphicOrvaneClass; }
  ComPtr<GraphicFeatureLayer> MakeLayer(OrvaneLayerType type) override { return Make<LayerObject>(type); }

  HRESULT HandleRESTRequest(const RestRequest& request, RestResponse* response) noexcept override {
    return Guarded([&] {
      // Inside Guarded because building the log lines may throw too.
      LogRequest(request);
      return ServerObjectBase::HandleRESTRequest(request, response);
    });
  }
  HRESULT HandleMessage(Text capabilities, const SoapMessage& request, SoapMessage* response) override {
    return response ? Guarded([&] { DispatchMessage(*this, capabilities, request, *response); }) : E_POINTER;
  }

  // IOrvaneReturnServiceEdits.
  HRESULT GetMaxRecordCount(int32_t* count) noexcept override {
    return GuardedOut(count, [&] { return orvane::GetMaxRecordCount(*this); });
  }
  HRESULT FilterEditedDatasets(std::span<const ComPtr<IDataset>> edited,
                               std::vector<ComPtr<IDataset>>* published) noexcept override {
    if (!published) return E_POINTER;
    // Emptied first, so that after S_FALSE or a failure the caller finds no entries from before. A
    // result that is there but empty still gives S_OK.
    published->clear();
    return Guarded([&] {
      auto found = orvane::FilterEditedDatasets(*this, edited);
      if (found) *published = std::move(*found);
      return found ? S_OK : S_FALSE;
    });
  }
  HRESULT GetLayerIdOfDataset(IDataset* dataset, int32_t* id) noexcept override {
    if (!dataset || !id) return E_POINTER;
    *id = orvane::GetLayerIdOfDataset(*this, dataset);
    // 0 is a layer id like others and gives S_OK. A negative id means no layer; it is written to
    // `id` all the same.
    return *id < 0 ? S_FALSE : S_OK;
  }
  HRESULT GetEditedFeatures(IDataset* dataset, ISpatialReference* reference, int32_t* budget, bool* exceeded,
                            IJSONObject** features) noexcept override {
    return GetEditedFeatures2(dataset, reference, budget, exceeded, 0, features);
  }
  HRESULT GetEditedFeatures2(IDataset* dataset, ISpatialReference* reference, int32_t* budget, bool* exceeded,
                             int32_t multipatchOption, IJSONObject** features) noexcept override {
    // `budget` and `exceeded` are passed on as references, so null must be refused before they are
    // dereferenced. A null `reference` isn't refused but handed on as it is.
    if (!dataset || !budget || !exceeded || !features) return E_POINTER;
    return GuardedOut(features, [&] {
      return orvane::GetEditedFeatures(*this, dataset, reference, *budget, *exceeded, multipatchOption);
    });
  }

 private:
  GraphicOrvane& Service() noexcept override { return *this; }
  IGraphicOrvane2& Second() noexcept override { return *this; }
};

constexpr ObjectMapEntry kServiceClasses[] = {EntryOf<FeatureService>(kGraphicOrvaneClass)};
const ObjectMapRegistration kServiceRegistration(kServiceClasses);

}  // namespace
}  // namespace orvane
