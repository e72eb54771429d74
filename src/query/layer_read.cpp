/*
 * Holds the steps that reads of layers share. Some prepare a read, with the caller's user, the
 * version, the record limit and the output reference; the others are REST checks that throw their
 * refusal. RefuseFailedRead differs in that it returns the result, which AnsweringFailure then
 * throws.
 */
#include "query/layer_read.h"

#include "base/caller.h"
#include "geodatabase/versions.h"
#include "json/in_place.h"
#include "service/graphic_orvane.h"
#include "writers/feature_options.h"

namespace orvane {

LayerRequest RequestOfCaller(std::string_view gdbVersion, Moment historicMoment) {
  return {String(gdbVersion), historicMoment, CurrentCaller().user};
}

void RefreshVersion(const GraphicOrvane& service, std::string_view gdbVersion, Moment historicMoment) {
  if (!service.data.hasVersionedData) return;
  constexpr char kRefreshVersion[] = "GraphicOrvane::RefreshVersion";
  const TimedLine timer(kLogSummary, kRefreshVersion, LogCode::Detail,
                        "Call to %s, versionName='%s', historicMoment=%I64d", kRefreshVersion, gdbVersion,
                        historicMoment);
  const auto published = query<IVersion>(service.data.workspace);
  // A query at a moment skips the lookup even if it names a version, as does one that names none.
  if (gdbVersion.empty() || historicMoment >= 0 || !published) return;
  // The version found is not kept; the call serves to fail here, with the name in the message,
  // before any rows are read.
  const HRESULT found = Guarded([&] { published->FindVersion(gdbVersion); });
  if (Failed(found)) Fail(found, Format("Failed to find Version '%s'.", gdbVersion));
}

int32_t GetRecordLimit(const GraphicFeatureLayer& layer, const QueryFilter& filter, int32_t resultType, double factor) {
  // Clipped before the cast, so a count of 3000000000 gives 2147483647 and not a negative limit.
  if (filter.count > 0) return static_cast<int32_t>(std::min<int64_t>(filter.count, INT32_MAX));
  return layer.source.mapServer->GetMaxRecordCount(resultType, factor);
}

ComPtr<ISpatialReference> ChooseOutputReference(const GraphicOrvane& service, ISpatialReference* wanted,
                                                std::string_view method) {
  if (IsUsable(wanted)) return wanted;
  LogStep(method, "Invalid Spatial Reference; will use Map's Spatial Reference for the query on layers.");
  return service.info.spatialReference;
}

bool IsBudgetSpent(int32_t budget, std::string_view method) {
  // Exactly 0 counts as spent: a limit of 10 after layers with 10 rows leaves nothing for the
  // next.
  if (budget > 0) return false;
  LogWarning(method, "MaxRecordCount limit reached; ignoring any remaining  objects in the query result.");
  return true;
}

ComPtr<IJSONObject> ParseQueryInput(const ServiceCall& call, const ServerAndRestLogReporter& reporter) {
  if (ComPtr<IJSONObject> input = TryParseJSONInPlace(call.request.input)) return input;
  Fail(reporter.RefuseWithStatus(400, "Parser error: Some parameters could not be recognized."));
}

void RefuseAmf(const ServiceCall& call, const ServerAndRestLogReporter& reporter) {
  if (EqualNoCase(call.request.format, "amf")) Fail(reporter.RefuseWithStatus(400, Msg::AmfDeprecated));
}

void RequireKnownTimeReference(const ServerAndRestLogReporter& reporter, const GraphicFeatureLayer& layer,
                               bool timeReferenceUnknownClient) {
  // Passes if the client has declared that it knows, or if no date field of the layer has an
  // unknown time reference.
  if (timeReferenceUnknownClient || !HasDateFieldsWithUnknownTimeReference(layer)) return;
  Fail(reporter.RefuseWithStatus(400, Msg::DatabaseTimeExpected, "timeReferenceUnknownClient", "false", "true"));
}

HRESULT RefuseFailedRead(const ServerAndRestLogReporter& reporter, HRESULT failure, std::string_view text) {
  // A missing version is answered with its stored error text alone; if none was stored, it falls
  // through to the general answer with 400.
  if (failure == E_NO_SUCH_VERSION) {
    if (const std::optional<ErrorInfo> info = TakeErrorInfo())
      return reporter.RefuseWithText(400, ErrorInfoText(*info));
  }
  // Locked data gets 503, as a later try may succeed; other failures count as the request's own
  // and get 400.
  return reporter.RefuseWithCause(text, failure == E_DATA_LOCKED ? 503 : 400);
}

}  // namespace orvane
