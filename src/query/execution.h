#pragma once

#include <optional>

#include "module/log.h"
#include "query/layer_read.h"
#include "writers/feature_options.h"

// What the REST, SOAP and COM forms of a layer's query have in common.
namespace orvane {

inline constexpr ReadMethod kGetCount{"GraphicOrvane::GetCount_Internal", "GetCount", LogCode::GetCountBegin,
                                      LogCode::GetCountEnd, kLogStep};
inline constexpr ReadMethod kQueryIDs{"GraphicOrvane::QueryIDs_Internal", "QueryIDs", LogCode::QueryIDsBegin,
                                      LogCode::QueryIDsEnd, kLogStep};
inline constexpr ReadMethod kQueryExtent{"GraphicOrvane::QueryExtent_Internal", "QueryExtent",
                                         LogCode::QueryExtentBegin, LogCode::QueryExtentEnd, kLogStep};
inline constexpr ReadMethod kQuery{"GraphicOrvane::Query_Internal", "Query", LogCode::QueryBegin, LogCode::QueryEnd,
                                   kLogStep};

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
HRESULT GetRecordLimit(const GraphicFeatureLayer& layer, const QueryFilter& filter, int32_t* limit,
                       int32_t resultType = kPlainResult, bool returnGeometry = true);

// For a query of several layers: the reference wanted, which may be null, if it is a known one, else the map's.
ComPtr<ISpatialReference> ChooseOutputReference(const GraphicOrvane& service, ISpatialReference* wanted,
                                                std::string_view method);
// Whether the layers before the next have used up the limit that all share; the log tells it.
bool IsBudgetSpent(int32_t budget, std::string_view method);

}  // namespace orvane
