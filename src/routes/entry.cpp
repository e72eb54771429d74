/*
 * Logs an incoming REST request, if summaries are logged, and then passes it to the base class for
 * handling.
 */
#include "routes/entry.h"

#include "com/error_info.h"
#include "module/log.h"
#include "service/graphic_orvane.h"

namespace orvane {
namespace {

constexpr char kMethod[] = "GraphicOrvane::HandleRESTRequest";

void LogRequest(const RestRequest& request) {
  if (!WillLog(kLogSummary)) return;
  LogTrace(kMethod, "Starting of the method.");
  // An input no longer than "{}" has no members worth a detail line.
  if (request.input.size() <= std::string_view("{}").size()) return;
  const String path =
      request.operation.empty() ? String(request.resource) : Format("%s/%s", request.resource, request.operation);
  ComPtr<IJSONObject> input;
  // Input that is not JSON must not fail the request here, so the error information left by this
  // trial parse is cleared.
  if (Failed(ParseJSON(request.input, input.Out()))) ClearErrorInfo();
  LogDetail(path, "%s ## inputJSON = %s", kMethod, input ? RedactedText(input) : "(not JSON)");
  LogDetail(path, "%s ## requestProperties = %s", kMethod, RedactedText(request.properties));
}

}  // namespace

HRESULT EnterRESTRequest(GraphicOrvane& service, const RestRequest& request, RestResponse& response) {
  LogRequest(request);
  // The qualified name calls the base's version directly, even where GraphicOrvane overrides it.
  return service.ServerObjectBase::HandleRESTRequest(request, &response);
}

}  // namespace orvane
