#include "layer/query_filter.h"

#include <algorithm>

#include "base/quoting.h"
#include "layer/fields.h"
#include "layer/graphic_feature_layer.h"
#include "request/request_values.h"
#include "sql/expression.h"

namespace orvane {
namespace {

// Clients name a field as the layer's description spells it, be it with blanks or as a word of SQL.
String QuoteOrderNames(std::string_view order, const Fields& fields) {
  std::vector<String> items = Split(order, ",", false, false);
  for (String& item : items) {
    std::string_view name = Trim(item), direction;
    for (const std::string_view word : {" ASC", " DESC"}) {
      if (EndsWithNoCase(name, word)) direction = word;
    }
    name = Trim(name.substr(0, name.size() - direction.size()));
    const auto isNamed = [&](const Field& field) { return EqualNoCase(field.name, name); };
    if (std::any_of(fields.begin(), fields.end(), isNamed)) item = QuoteName(name).append(direction);
  }
  return Join(items, ",");
}

}  // namespace

HRESULT PrepareOrderBy(const GraphicFeatureLayer& layer, std::string_view orderByFields, String* order) {
  String clean;
  const Fields& fields = layer.fields.published;
  if (!Trim(orderByFields).empty() && Failed(ParseOrderBy(orderByFields, fields, &clean))) {
    ClearErrorInfo();
    if (Failed(ParseOrderBy(QuoteOrderNames(orderByFields, fields), fields, &clean))) {
      return RefuseParameter(E_INVALIDARG, "orderByFields");
    }
  }
  *order = std::move(clean);
  return S_OK;
}

bool IsInSubFields(std::string_view subFields, std::string_view name) {
  const std::vector<String> items = SplitFieldList(subFields);
  return std::any_of(items.begin(), items.end(), [&](const String& item) { return EqualNoCase(item, name); });
}

HRESULT SetupGeoTransformation(const GraphicFeatureLayer& layer, const QueryFilter& filter, PreferReference prefer,
                               IGeoTransformation* given, DatumScope* scope) {
  ISpatialReference* first = filter.outputReference;
  ISpatialReference* second = filter.geometry ? filter.geometry->reference.Get() : nullptr;
  if (prefer == PreferReference::OfGeometry) std::swap(first, second);
  return SetupGeoTransformation(layer, layer.geometry.spatialReference, first ? first : second, given, scope);
}

HRESULT SetupGeoTransformation(const GraphicFeatureLayer& layer, ISpatialReference* from, ISpatialReference* to,
                               IGeoTransformation* given, DatumScope* scope) {
  if (!IsUsable(from) || !IsUsable(to) || (!given && from->IsEqual(to))) return S_OK;
  ComPtr<IMap> map;
  RETURN_IF_FAILED(layer.source.mapServer->GetMap(map.Out()));
  std::vector<ComPtr<IGeoTransformation>> ofMap;
  RETURN_IF_FAILED(map->GetTransformations(&ofMap));
  return scope->Init(ofMap, from, to, given);
}

}  // namespace orvane
