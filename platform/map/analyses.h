#pragma once

#include "map/layer_view.h"
#include "map/result_sets.h"

// The queries that are answered with computed rows: statistics, different values, analytics, renderers.
namespace kelvo {

inline constexpr std::string_view kAnalyticTypes[] = {"rowNumber", "rank", "denseRank", "count",
                                                      "sum",       "min",  "max",       "avg"};

// These write feature sets without geometry. A name that the view does not show is E_INVALID_SQL.
// The statistics of the rows, their different values, or the rows themselves.
String WriteRows(const ChosenRows& rows, const QueryParameters& parameters, ResultFormat format);
String WriteAnalytics(const ChosenRows& rows, const AnalyticParameters& parameters, ResultFormat format);

Renderer GenerateRenderer(const ChosenRows& rows, IJSONObject* definition);

// The box round the shapes of the filter's rows, as they are stored, and their number, unless `shapes` is null. A
// malformed shape fails the measure "extent"; "readableExtent" passes over it.
Envelope MeasureExtent(ITable* table, QueryFilter filter, int64_t* shapes = nullptr, const char* measure = "extent");

// The published field of that name; E_INVALID_SQL when there is none.
const Field& FindPublishedField(const LayerView& view, std::string_view name);

}  // namespace kelvo
