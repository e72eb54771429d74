#pragma once

#include <optional>
#include <string_view>

#include "layer/query_preparation.h"
#include "map/query_parameters.h"
#include "module/log.h"
#include "rest/errors.h"
#include "rest/lookup.h"

// What the reads of the service have in common: their frame, whichever door they came through, and the first checks of
// the REST handlers.
namespace orvane {

class GraphicOrvane;

// How a read shows in the log.
struct ReadMethod {
  // "GraphicOrvane::GetCount_Internal" and "GetCount".
  const char *name, *operation;
  int32_t beginCode, endCode, level;
};

inline constexpr ReadMethod kGetCount{"GraphicOrvane::GetCount_Internal", "GetCount", LogCode::GetCountBegin,
                                      LogCode::GetCountEnd, kLogStep};
inline constexpr ReadMethod kQueryIDs{"GraphicOrvane::QueryIDs_Internal", "QueryIDs", LogCode::QueryIDsBegin,
                                      LogCode::QueryIDsEnd, kLogStep};
inline constexpr ReadMethod kQueryExtent{"GraphicOrvane::QueryExtent_Internal", "QueryExtent",
                                         LogCode::QueryExtentBegin, LogCode::QueryExtentEnd, kLogStep};
inline constexpr ReadMethod kQuery{"GraphicOrvane::Query_Internal", "Query", LogCode::QueryBegin, LogCode::QueryEnd,
                                   kLogStep};

// For the user who asks on this thread.
LayerRequest RequestOfCaller(std::string_view gdbVersion, Moment historicMoment = -1);

// Finds the version of a service with versioned data: E_NO_SUCH_VERSION with "Failed to find Version '%s'.". Nothing
// needs to be read anew, since rows are always the newest committed.
void RefreshVersion(const GraphicOrvane& service, std::string_view gdbVersion, Moment historicMoment);

// Runs `work`, whose failure is logged.
template <class Work>
auto LoggingFailure(std::string_view method, Work&& work) {
  try {
    return work();
  } catch (const HResultError&) {
    Fail(LogFailure(ResultOfException(), method));
  }
}

// Times `read`, finds its layer (message 7019), which it is given, and the version, and logs its failure.
template <class Read>
auto RunLayerRead(const GraphicOrvane& service, const ReadMethod& method, int32_t layerId, const LayerRequest& request,
                  Read&& read) {
  const OperationTimeLogger timer(method.name, method.operation, method.beginCode, method.endCode, method.level);
  const GraphicFeatureLayer& layer = GetDataTable(service, layerId, method.name);
  RefreshVersion(service, request.gdbVersion, request.historicMoment);
  return LoggingFailure(method.name, [&] { return read(layer); });
}

// Times a query for features: the whole of it, the search, and then the writing of the answer.
class QueryTimer {
 public:
  void StartSearch() { m_phase.emplace(kLogStep, kQuery.name, LogCode::Detail, "Time to query the layer"); }
  void StartAnswer() { m_phase.emplace(kLogStep, kQuery.name, LogCode::Detail, "Time to prepare response"); }

 private:
  const TimedLine m_whole{kLogEverything, kQuery.name, LogCode::Trace, ""};
  std::optional<TimedLine> m_phase;
};

// How many features one answer may hold: the filter's page, else the map service's limit for that kind of result.
int32_t GetRecordLimit(const GraphicFeatureLayer& layer, const QueryFilter& filter, int32_t resultType,
                       double factor = 1);

// For a query of several layers: the reference wanted, which may be null, if it is a known one, else the map's.
ComPtr<ISpatialReference> ChooseOutputReference(const GraphicOrvane& service, ISpatialReference* wanted,
                                                std::string_view method);
// Whether the layers before the next have used up the limit that all share; the log tells it.
bool IsBudgetSpent(int32_t budget, std::string_view method);

// The rest is for REST. Each answers what it refuses.

// With words of its own for what is no JSON.
ComPtr<IJSONObject> ParseQueryInput(const ServiceCall& call, const ServerAndRestLogReporter& reporter);
void RefuseAmf(const ServiceCall& call, const ServerAndRestLogReporter& reporter);
// A client must know when the layer's dates go out in database time.
void RequireKnownTimeReference(const ServerAndRestLogReporter& reporter, const GraphicFeatureLayer& layer,
                               bool timeReferenceUnknownClient);

// 400 with `text` and the failure's words as a detail; a missing version speaks for itself.
HRESULT RefuseFailedRead(const ServerAndRestLogReporter& reporter, HRESULT failure, std::string_view text);
// Runs `read`, whose failure is answered so.
template <class Read>
auto AnsweringFailure(const ServerAndRestLogReporter& reporter, std::string_view text, Read&& read) {
  try {
    return read();
  } catch (const HResultError&) {
    Fail(RefuseFailedRead(reporter, ResultOfException(), text));
  }
}

}  // namespace orvane
