/*
 * Turns the parts of a client's filter that depend on the layer into what a search can use: the
 * order, the sub-field names and the datum transformation. An order is read as written and, if
 * that fails, with its names in quotes. Of two references in a filter, the one that counts gets
 * its transformation first and the other then takes it over.
 */
#include "layer/query_filter.h"

#include <algorithm>

#include "base/quoting.h"
#include "layer/graphic_feature_layer.h"
#include "map/client_filter.h"
#include "request/request_values.h"
#include "sql/expression.h"

namespace orvane {
namespace {

// Clients name a field as the layer's description spells it, be it with blanks or as a word of SQL.
String QuoteOrderNames(std::string_view order, const Fields& fields) {
  std::vector<String> items = Split(order, ",", false, false);
  for (String& item : items) {
    std::string_view name = Trim(item), direction;
    // "Road Type desc" splits into the name "Road Type" and the direction " DESC". Without such a
    // word the direction stays empty and the whole item is the name.
    for (const std::string_view word : {" ASC", " DESC"}) {
      if (EndsWithNoCase(name, word)) direction = word;
    }
    name = Trim(name.substr(0, name.size() - direction.size()));
    const auto isNamed = [&](const Field& field) { return EqualNoCase(field.name, name); };
    // A name that is not published stays as it was, for CleanOrderBy to judge.
    if (std::any_of(fields.begin(), fields.end(), isNamed)) item = QuoteName(name).append(direction);
  }
  return Join(items, ",");
}

}  // namespace

String PrepareOrderBy(const GraphicFeatureLayer& layer, std::string_view orderByFields) {
  const Fields& fields = layer.fields.published;
  // The client's own spelling goes first, so an order that can be read already is not quoted
  // again.
  for (const String& text : {String(orderByFields), QuoteOrderNames(orderByFields, fields)}) {
    try {
      return CleanOrderBy(text, fields);
    } catch (const SqlError&) {
      // With its names in quotes it may be read.
    }
  }
  Fail(RefuseParameter(E_INVALIDARG, "orderByFields"));
}

bool IsInSubFields(std::string_view subFields, std::string_view name) {
  const std::vector<String> items = SplitFieldList(subFields);
  return std::any_of(items.begin(), items.end(), [&](const String& item) { return EqualNoCase(item, name); });
}

void SetupGeoTransformation(const GraphicFeatureLayer& layer, PreferReference prefer, IGeoTransformation* given,
                            QueryFilter& filter) {
  ComPtr<ISpatialReference>* first = &filter.outputReference;
  ComPtr<ISpatialReference>* second = filter.geometry ? &filter.geometry->reference : nullptr;
  // Without an output reference the geometry's leads, whichever is preferred.
  if (second && (prefer == PreferReference::OfGeometry || !*first)) std::swap(first, second);
  SetupGeoTransformation(layer, given, *first);
  // Comes last because it copies from what the first reference has just been given.
  if (second) *second = WithTransformationsOf(*first, *second);
}

void SetupGeoTransformation(const GraphicFeatureLayer& layer, IGeoTransformation* given,
                            ComPtr<ISpatialReference>& reference) {
  ISpatialReference* const data = layer.geometry.spatialReference;
  // Equal references need no transformation of the map's, but one that was given is still added.
  if (!IsUsable(data) || !IsUsable(reference) || (!given && data->IsEqual(reference))) return;
  AddTransformation(layer.source.mapServer->GetMap()->Transformations(), data, given, &reference);
}

}  // namespace orvane
