#pragma once

#include "map/layer_view.h"

// The queries that the map service answers itself: rows, statistics, distinct values, analytics.
namespace kelvo {

inline constexpr std::string_view kAnalyticTypes[] = {"rowNumber", "rank", "denseRank", "count",
                                                      "sum",       "min",  "max",       "avg"};

// What a request asks of the rows that its filter has chosen.
struct ViewQuery {
  const LayerView& view;
  IQueryFilter* filter;
  IJSONObject* input;
  int32_t recordLimit;
};

// These answer feature sets without geometry. A name that the view does not show is E_INVALID_SQL.
HRESULT AnswerRows(const ViewQuery& query, String* answer);
HRESULT AnswerStatistics(const ViewQuery& query, String* answer);
HRESULT AnswerDistinctValues(const ViewQuery& query, String* answer);
HRESULT AnswerAnalytics(const ViewQuery& query, String* answer);

// From "classificationDef".
HRESULT GenerateRenderer(const ViewQuery& query, Renderer* renderer);

// The published field of that name; E_INVALID_SQL when there is none.
HRESULT FindPublishedField(const LayerView& view, std::string_view name, const Field** field);

}  // namespace kelvo
