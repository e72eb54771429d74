#pragma once

#include "map/layer_view.h"
#include "map/result_sets.h"

// The queries that are answered with computed rows: statistics, different values, analytics, renderers.
namespace kelvo {

inline constexpr std::string_view kAnalyticTypes[] = {"rowNumber", "rank", "denseRank", "count",
                                                      "sum",       "min",  "max",       "avg"};

// These write feature sets without geometry. A name that the view does not show is E_INVALID_SQL.
// The statistics of the rows, their different values, or the rows themselves.
HRESULT WriteRows(const ChosenRows& rows, const QueryParameters& parameters, ResultFormat format, String* answer);
HRESULT WriteAnalytics(const ChosenRows& rows, const AnalyticParameters& parameters, ResultFormat format,
                       String* answer);

HRESULT GenerateRenderer(const ChosenRows& rows, IJSONObject* definition, Renderer* renderer);

// Joins the box round the shapes of the filter's rows to `extent`, as they are stored; `shapes` may be null.
HRESULT MeasureExtent(ITable* table, IQueryFilter* filter, int64_t* shapes, Envelope* extent);

// The published field of that name; E_INVALID_SQL when there is none.
HRESULT FindPublishedField(const LayerView& view, std::string_view name, const Field** field);

}  // namespace kelvo
