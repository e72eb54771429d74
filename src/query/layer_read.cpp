#include "query/layer_read.h"

#include "base/caller.h"
#include "geodatabase/versions.h"
#include "module/log.h"
#include "rest/errors.h"
#include "rest/lookup.h"
#include "service/graphic_orvane.h"

namespace orvane {

HRESULT RefreshVersion(const GraphicOrvane& service, std::string_view gdbVersion, Moment historicMoment) {
  if (!service.data.hasVersionedData) return S_OK;
  constexpr char kMethod[] = "GraphicOrvane::RefreshVersion";
  const TimedLine timer(kLogSummary, kMethod, LogCode::Detail, "Call to %s, versionName='%s', historicMoment=%I64d",
                        kMethod, gdbVersion, historicMoment);
  const auto published = query<IVersion>(service.data.workspace);
  if (gdbVersion.empty() || historicMoment >= 0 || !published) return S_OK;
  ComPtr<IVersion> version;
  const HRESULT found = published->FindVersion(gdbVersion, version.Out());
  return Failed(found) ? Refuse(found, Format("Failed to find Version '%s'.", gdbVersion)) : S_OK;
}

LayerRequest RequestOfCaller(std::string_view gdbVersion, Moment historicMoment) {
  return {String(gdbVersion), historicMoment, CurrentCaller().user};
}

HRESULT RunLayerRead(const GraphicOrvane& service, const ReadMethod& method, int32_t layerId,
                     const LayerRequest& request, const std::function<HRESULT(GraphicFeatureLayer&)>& read) {
  const OperationTimeLogger timer(method.name, method.operation, method.beginCode, method.endCode, method.level);
  GraphicFeatureLayer* layer = nullptr;
  RETURN_IF_FAILED(GetDataTable(service, layerId, method.name, &layer));
  RETURN_IF_FAILED(RefreshVersion(service, request.gdbVersion, request.historicMoment));
  const HRESULT result = read(*layer);
  return Failed(result) ? LogFailure(result, method.name) : S_OK;
}

HRESULT RefuseFailedRead(const ServerAndRestLogReporter& reporter, HRESULT failure, std::string_view text) {
  if (failure == E_NO_SUCH_VERSION) {
    if (const std::optional<ErrorInfo> info = TakeErrorInfo())
      return reporter.RefuseWithText(400, ErrorInfoText(*info));
  }
  return reporter.RefuseWithCause(text);
}

HRESULT RequireKnownTimeReference(const ServerAndRestLogReporter& reporter, const GraphicFeatureLayer& layer,
                                  bool timeReferenceUnknownClient) {
  if (timeReferenceUnknownClient || !HasDateFieldsWithUnknownTimeReference(layer)) return S_OK;
  return reporter.RefuseWithStatus(400, Msg::DatabaseTimeExpected, "timeReferenceUnknownClient", "false", "true");
}

}  // namespace orvane
