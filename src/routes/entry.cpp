#include "routes/entry.h"

#include "base/files.h"
#include "json/vocabulary.h"
#include "layer/versioning.h"
#include "module/log.h"
#include "request/output_files.h"
#include "request/request_values.h"
#include "rest/authorization.h"
#include "rest/lookup.h"
#include "service/graphic_orvane.h"

namespace orvane {
namespace {

constexpr char kMethod[] = "GraphicOrvane::HandleRESTRequest";
constexpr char kOutStatistics[] = "outStatistics";
constexpr char kReturnDistinctValues[] = "returnDistinctValues";
constexpr char kReturnUpdates[] = "returnUpdates";

struct Forwarding {
  // What the map service is told that it may do.
  const char* capabilities;
  // Null: the category stays.
  const char* category;
  // Without it the map service answers only where the service has the Query capability.
  bool checked;
};

constexpr Forwarding kRenderer = {"map", "generateRenderer", true};
constexpr Forwarding kStatistics = {"data", "query", true};
constexpr Forwarding kAnalytic = {"data", "queryAnalytic", true};
constexpr Forwarding kDynamicLayer = {"map", nullptr, false};
constexpr Forwarding kUpdates = {"map", kReturnUpdates, false};

void LogRequest(const RestRequest& request) {
  if (!WillLog(kLogSummary)) return;
  LogTrace(kMethod, "Starting of the method.");
  if (request.input.size() <= std::string_view("{}").size()) return;
  const String path =
      request.operation.empty() ? String(request.resource) : Format("%s/%s", request.resource, request.operation);
  ComPtr<IJSONObject> input;
  if (Failed(ParseJSON(request.input, input.Out()))) ClearErrorInfo();
  LogDetail(path, "%s ## inputJSON = %s", kMethod, input ? RedactedText(input) : "(not JSON)");
  LogDetail(path, "%s ## requestProperties = %s", kMethod, RedactedText(request.properties));
}

bool IsQueryOfMapService(IJSONObject* input) {
  if (IsGiven(input, kOutStatistics) || Member<int32_t>(input, "lod")) return true;
  return Member<bool>(input, kReturnDistinctValues) == true && IsGiven(input, c_geometry) &&
         !IsGiven(input, c_objectIds);
}

// Spares the ordinary query and the large edit a parse, which their handlers would only repeat.
bool MayBeForwarded(const RestRequest& request) {
  if (request.input.empty()) return false;
  if (EqualNoCase(request.operation, "queryAnalytic") || EqualNoCase(request.resource, "dynamicLayer")) return true;
  const auto mentions = [&](std::string_view key) { return request.input.find(key) != std::string_view::npos; };
  return (request.operation.empty() && mentions(kReturnUpdates)) ||
         (EqualNoCase(request.operation, "query") &&
          (mentions(kOutStatistics) || mentions(kReturnDistinctValues) || mentions("\"lod\"")));
}

bool IsOneLayer(std::string_view resource) {
  const std::vector<String> parts = Split(resource, "/");
  return parts.size() >= 2 && EqualNoCase(parts[parts.size() - 2], "layers");
}

// Null for a request that the service answers itself.
const Forwarding* ChooseForwarding(const GraphicOrvane& service, const RestRequest& request, IJSONObject* input) {
  if (EqualNoCase(request.operation, "query") && IsQueryOfMapService(input)) return &kStatistics;
  if (EqualNoCase(request.operation, "queryAnalytic")) {
    return Member<bool>(input, c_async) == true && !service.inProcess ? nullptr : &kAnalytic;
  }
  if (EqualNoCase(request.resource, "dynamicLayer")) return &kDynamicLayer;
  const bool describesLayer = request.operation.empty() && IsOneLayer(request.resource);
  return describesLayer && Member<bool>(input, kReturnUpdates) == true ? &kUpdates : nullptr;
}

ComPtr<IJSONObject> FindLimitStatistic(IJSONObject* input) {
  const auto statistics = Member<ComPtr<IJSONArray>>(input, kOutStatistics).value_or(nullptr);
  for (int32_t i = 0; statistics && i < statistics->Count(); ++i) {
    ComPtr<IJSONObject> statistic;
    Ignore(statistics->Get(i, statistic.Out()));
    if (EqualNoCase(Member<String>(statistic, "statisticType").value_or(""), "exceedslimit")) return statistic;
  }
  return nullptr;
}

// A map service may use it to tell whether a layer exceeds a limit. False when the input has not changed.
bool AddEstimatedRowCount(const GraphicOrvane& service, std::string_view resource, IJSONObject* input) {
  const std::vector<String> parts = Split(resource, "/");
  const ComPtr<IJSONObject> statistic = FindLimitStatistic(input);
  if (!statistic || parts.size() < 2 || !EqualNoCase(parts[0], "layers")) return false;
  const GraphicFeatureLayer* layer = service.layers.GetLayer(StringToLong(parts[1]).value_or(-1));
  int64_t count = -1;
  if (layer && Failed(GetEstimatedRowCount(*layer, &count))) ClearErrorInfo();
  return count >= 0 && Succeeded(statistic->Add("qv_estimatedRowCount", count));
}

// Nobody waits for the answer of a job: it goes into a file, whose address is the job's result.
HRESULT MoveAnswerToFile(const GraphicOrvane& service, RestResponse& response) {
  OutputFile file;
  RETURN_IF_FAILED(NameOutputFile(service.map.outputDirectory, service.map.virtualOutputDirectory,
                                  "_opx_queryAnalytic_", ".json", &file));
  RETURN_IF_FAILED(WriteWholeFile(file.path, response.body.Bytes()));
  const auto answer = MakeJSONObject();
  answer->Put(c_status, c_completed);
  answer->Put("resultUrl", file.url);
  String text;
  RETURN_IF_FAILED(answer->ToText(&text));
  response.body = Variant::FromBytes(std::move(text));
  return S_OK;
}

HRESULT Forward(GraphicOrvane& service, const Forwarding& forwarding, RestRequest request, IJSONObject* input,
                RestResponse& response) {
  const auto mapService = query<IRESTRequestHandler>(service.map.server);
  if (!mapService) return E_POINTER;
  if (forwarding.checked) {
    RETURN_IF_FAILED(
        CheckOperationCapability(service, request.capabilities, request.operation, RequestOrigin::Message));
  }
  if (forwarding.category) service.Meter().category = forwarding.category;

  String rewritten;
  if (&forwarding == &kStatistics && AddEstimatedRowCount(service, request.resource, input)) {
    RETURN_IF_FAILED(input->ToText(&rewritten));
    request.input = rewritten;
  }
  request.capabilities = forwarding.capabilities;
  const HRESULT result = mapService->HandleRESTRequest(request, &response);

  if (&forwarding == &kAnalytic && service.inProcess && Succeeded(result) && response.body.IsBytes()) {
    // Without its file the answer stays as it came.
    if (const HRESULT moved = MoveAnswerToFile(service, response); Failed(moved)) Ignore(LogFailure(moved, kMethod));
  }
  return result;
}

}  // namespace

HRESULT EnterRESTRequest(GraphicOrvane& service, const RestRequest& request, RestResponse& response) {
  LogRequest(request);
  if (EqualNoCase(request.operation, "generateRenderer"))
    return Forward(service, kRenderer, request, nullptr, response);
  if (MayBeForwarded(request)) {
    ComPtr<IJSONObject> input;
    RETURN_IF_FAILED(ParseJSON(request.input, input.Out()));
    if (const Forwarding* forwarding = ChooseForwarding(service, request, input)) {
      return Forward(service, *forwarding, request, input, response);
    }
  }
  return service.ServerObjectBase::HandleRESTRequest(request, &response);
}

}  // namespace orvane
