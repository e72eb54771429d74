#pragma once

#include <string_view>

#include "geodatabase/table.h"
#include "geometry/projection.h"
#include "layer/graphic_feature_layer.h"
#include "map/row_access.h"

// The one way from what a client asks to what a layer's table is searched with. Every road that finds rows by a
// client's words (reads, deletes, calculate) passes here: a table searched in another way shows hidden rows and fields.
namespace orvane {

// Who asks, and for which state of the data.
struct LayerRequest {
  // Empty: the published version.
  String gdbVersion{};
  Moment historicMoment = -1;
  // Empty for an anonymous request.
  String userName{};
};

// All texts are the client's, unchecked.
struct LayerQuery : LayerRequest {
  // Holds beside the layer's own.
  String definitionExpression{};
  // "*" and empty sub-fields stand for the published fields with the shape.
  QueryFilter filter{};
  // May be null.
  ComPtr<IGeoTransformation> datumTransformation{};
};

struct QueryRules {
  Access access = Access::Query;
  // For edits of rows named by id: the layer's definition expression then holds only where the service enforces it.
  bool definitionOnlyIfEnforced = false;
  // Refuses with "Operation without query criteria is not allowed." what would otherwise mean all rows.
  bool needsCriteria = true;
  // The condition serves other moments too, so it cannot list the features that there are today: who may not see them
  // all gets no row that names any.
  bool isLasting = false;
  // The datum transformation is the one to the output reference, not to that of the filter's geometry.
  bool prefersOutputReference = false;
  // Under which the log tells the steps.
  std::string_view method = "GraphicFeatureLayer::PrepareQuery";
};

// The rules for edits of rows that are named by object id or global id.
constexpr QueryRules EditByIdRules(Access access, std::string_view method = QueryRules().method) {
  return {.access = access, .definitionOnlyIfEnforced = true, .needsCriteria = false, .method = method};
}

// Ready for Search, Count, Analyse, OpenForUpdate or DeleteRows.
struct PreparedQuery {
  // With a recycling cursor.
  ComPtr<ICursor> Search() const;

  // In the version and at the moment of the request.
  ComPtr<ITable> table;
  ComPtr<IQueryFilter> filter;
  // Whether ownership or a definition expression narrows the rows.
  bool isRestricted = false;
};

// Checks each text against the published fields (E_INVALID_SQL, "Invalid query", with what is wrong as a detail), binds
// the user, and adds ownership, definition expressions and time to the condition.
PreparedQuery PrepareQuery(const GraphicFeatureLayer& layer, const LayerQuery& query, const QueryRules& rules);

// A client's condition over `fields` with the user bound; refused as above.
Condition CheckCondition(const Condition& condition, const Fields& fields, std::string_view userName);
// The same for fields with ASC or DESC.
String CheckOrder(std::string_view order, const Fields& fields);

// What shapes are in where a client names no reference.
ComPtr<ISpatialReference> MapReferenceOf(const GraphicFeatureLayer& layer);

// Published fields, each with or without ASC or DESC, as QueryFilter::orderBy takes them. Anything else is
// E_INVALIDARG with "Invalid value for parameter: orderByFields."
String PrepareOrderBy(const GraphicFeatureLayer& layer, std::string_view orderByFields);

// Whether the list between commas names the field, case ignored. "*" names none.
bool IsInSubFields(std::string_view subFields, std::string_view name);

// Which reference of a filter counts when it has both.
enum class PreferReference { OfOutput, OfGeometry };
// Gives it, and then the other too, the datum transformation to the layer's: `given` (may be null), else the map's.
// Nothing happens for a table or a filter without a reference.
void SetupGeoTransformation(const GraphicFeatureLayer& layer, PreferReference prefer, IGeoTransformation* given,
                            QueryFilter& filter);
// The same for one reference; nothing happens when it is null or unknown.
void SetupGeoTransformation(const GraphicFeatureLayer& layer, IGeoTransformation* given,
                            ComPtr<ISpatialReference>& reference);

}  // namespace orvane
